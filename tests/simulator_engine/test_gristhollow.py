import json
import subprocess
import sys
from collections import OrderedDict
from enum import Enum
from types import MappingProxyType, SimpleNamespace

import pytest

from quillmere.simulator_engine import gristhollow
from quillmere.simulator_engine.cost_engines import registry as cost_engines
from quillmere.simulator_engine.pnl_engines import registry as pnl_engines

BUILTINS = list(gristhollow._BUILTIN_ENGINE_ORDER)


def in_fresh_interpreter(code, *arguments):
    command = [sys.executable, "-c", code, *arguments]
    return json.loads(subprocess.run(command, check=True, capture_output=True, text=True).stdout)


@pytest.fixture
def catalog(monkeypatch):
    """The catalog and the registries, as copies that a test may change."""
    monkeypatch.setattr(
        gristhollow, "_GRISTHOLLOW_BY_NAME", OrderedDict(gristhollow._GRISTHOLLOW_BY_NAME)
    )
    for module, name in (
        (pnl_engines, "PNL_ENGINE_REGISTRY"),
        (cost_engines, "COST_ENGINE_REGISTRY"),
    ):
        monkeypatch.setattr(module, name, dict(getattr(module, name)))
    return gristhollow._GRISTHOLLOW_BY_NAME


def register(name="own", engine_type="pnl", /, _class=None, **options):
    engine = _class or type("Own", (), {"name": name})
    register_engine = gristhollow.register_engine(
        registered_name=name, display_label="Own", engine_type=engine_type, **options
    )
    assert register_engine(engine) is engine
    return gristhollow.get_engine_definition(name)


@pytest.mark.parametrize(
    "first",
    [
        "quillmere.simulator_engine",
        "quillmere.simulator_engine.gristhollow",
        *gristhollow._BUILTIN_ENGINE_MODULES,
    ],
)
def test_the_catalog_is_the_same_whoever_is_imported_first(first):
    names, registered_here = in_fresh_interpreter(
        """
import importlib, json, sys
importlib.import_module(sys.argv[1])
from quillmere.simulator_engine import gristhollow
gristhollow.validate_engine_registry_parity()
engine_modules = [sys.modules[name] for name in gristhollow._BUILTIN_ENGINE_MODULES]
catalog = sys.modules["quillmere.simulator_engine.gristhollow"]
print(json.dumps([
    [definition.registered_name for definition in gristhollow.gristhollow()],
    all(module.register_engine is catalog.register_engine for module in engine_modules),
]))
""",
        first,
    )
    assert names == BUILTINS
    assert registered_here


def test_the_catalog_is_whole_after_an_import_that_was_broken_off():
    names, kinds = in_fresh_interpreter("""
import json, sys

class Interrupt:
    def find_spec(name, *_):
        if name.endswith(".fee_rate"):
            sys.meta_path.remove(Interrupt)
            raise KeyboardInterrupt

sys.meta_path.insert(0, Interrupt)
try:
    from quillmere.simulator_engine import gristhollow
except KeyboardInterrupt:
    from quillmere.simulator_engine import gristhollow
    gristhollow.validate_engine_registry_parity()
    engines = gristhollow.gristhollow()
    kinds = {type(engine) is gristhollow.EngineDefinition for engine in engines}
    print(json.dumps([[engine.registered_name for engine in engines], list(kinds)]))
""")
    assert (names, kinds) == (BUILTINS, [True])


def test_the_package_can_be_loaded_anew_in_the_same_process():
    names = in_fresh_interpreter("""
import importlib, json, sys
for first in ("gristhollow", "cost_engines.fee_rate"):
    for name in [name for name in sys.modules if name.startswith("quillmere")]:
        del sys.modules[name]
    importlib.import_module(f"quillmere.simulator_engine.{first}")
    from quillmere.simulator_engine import gristhollow
    gristhollow.validate_engine_registry_parity()
print(json.dumps([definition.registered_name for definition in gristhollow.gristhollow()]))
""")
    assert names == BUILTINS


def test_an_engine_of_ones_own(tmp_path):
    (tmp_path / "own_engine.py").write_text("""
from quillmere.simulator_engine.gristhollow import register_engine

@register_engine(registered_name="own", display_label="Own", engine_type="pnl")
class Own:
    name = "own"
    column_labels = ("a", "b")
""")
    names, labels, drift = in_fresh_interpreter(
        """
import json, sys
sys.path.insert(0, sys.argv[1])
import own_engine
from quillmere.simulator_engine import gristhollow
from quillmere.simulator_engine.pnl_engines.registry import PNL_ENGINE_REGISTRY
gristhollow.validate_engine_registry_parity()
names = [definition.registered_name for definition in gristhollow.gristhollow()]
labels = gristhollow.compute_column_labels([{"name": "mine", "registered_name": "own"}], [])
del PNL_ENGINE_REGISTRY["own"]
try:
    gristhollow.validate_engine_registry_parity()
except ValueError as error:
    print(json.dumps([names, labels, str(error)]))
""",
        str(tmp_path),
    )
    assert names == [*BUILTINS, "own"]
    assert labels == ["mine.a", "mine.b"]
    assert drift.endswith("not registered in PNL_ENGINE_REGISTRY: ['own']")


def faults_in_order(function, arguments, mendings):
    """The messages of a call whose arguments are mended one by one."""
    for mended in mendings:
        with pytest.raises((TypeError, ValueError)) as error:
            function(**arguments)
        yield type(error.value), str(error.value)
        arguments = arguments | mended
    function(**arguments)


def test_arguments_are_checked_in_order():
    faulty = {"registered_name": "", "display_label": "", "engine_type": "PnL"}
    name, label = {"registered_name": "x"}, {"display_label": "X"}
    mendings = [{"engine_type": "pnl"}, name, label]
    assert list(faults_in_order(gristhollow.register_engine, faulty, mendings)) == [
        (ValueError, "engine_type must be one of ('pnl', 'cost'); got 'PnL'"),
        (ValueError, "registered_name must be a non-empty string"),
        (ValueError, "display_label must be a non-empty string"),
    ]

    faulty |= {"name": "", "factory": "f", "column_labels": ("a",), "breakdown_labels": ("b",)}
    mendings = [{"engine_type": "pnl"}, name, {"name": "n"}, label, {"factory": dict}]
    mendings += [{"engine_type": "cost"}, {"column_labels": ()}]
    assert list(faults_in_order(gristhollow.EngineDefinition, faulty, mendings)) == [
        (ValueError, "EngineDefinition engine_type must be one of ('pnl', 'cost'); got 'PnL'"),
        (ValueError, "EngineDefinition.registered_name must be non-empty"),
        (ValueError, "EngineDefinition.name must be non-empty"),
        (ValueError, "EngineDefinition for 'x' must declare a non-empty display_label"),
        (TypeError, "EngineDefinition.factory for 'x' must be callable"),
        (
            ValueError,
            "PnL engine 'x' must not declare breakdown_labels; use column_labels instead",
        ),
        (
            ValueError,
            "Cost engine 'x' must not declare column_labels; use breakdown_labels instead",
        ),
    ]


class Colour(str, Enum):
    RED = "red"


def test_a_registered_engine_is_described_in_plain_json(catalog):
    both = {"name": "own", "column_labels": ["a"], "breakdown_labels": ["b"]}
    own = type("Own", (), both)
    params = {"window": (1, 2)}
    definition = register(
        _class=own,
        default_params=params,
        required_liquidity_features=["volume"],
        warmup_metadata={Colour.RED: MappingProxyType({1: ("x", [()]), "1": ({2: None},)})},
    )
    params.clear()
    assert definition.factory is own
    assert list(definition.to_dict().items()) == [
        ("registered_name", "own"),
        ("name", "own"),
        ("display_label", "Own"),
        ("engine_type", "pnl"),
        ("default_params", {"window": (1, 2)}),
        ("required_liquidity_features", ["volume"]),
        ("column_labels", ["a"]),
        ("breakdown_labels", []),
        ("warmup_metadata", {"red": {"1": [{"2": None}]}}),
    ]
    defaults = gristhollow.register_engine.__kwdefaults__
    assert defaults["default_params"] is defaults["warmup_metadata"] == {}
    cost = register("fee", "cost", type("Fee", (), both | {"name": "fee"}))
    assert (cost.column_labels, cost.breakdown_labels) == ((), ("b",))


def test_what_a_failed_registration_leaves_behind(catalog, monkeypatch):
    def refuse(name, instance):
        raise LookupError(name)

    with pytest.raises(ValueError, match="^EngineDefinition 'fee_rate' is already registered$"):
        register("fee_rate", "cost", _class=refuse)  # which would fail if it were called
    with monkeypatch.context() as patch:
        patch.setattr(
            "quillmere.simulator_engine.pnl_engines.base.validate_pnl_engine_contract", refuse
        )
        with pytest.raises(LookupError):
            register()
    assert "own" not in pnl_engines.PNL_ENGINE_REGISTRY
    with pytest.raises(ValueError, match=r"^EngineDefinition\.name must be non-empty$"):
        register(_class=type("Nameless", (), {}))
    assert "own" in pnl_engines.PNL_ENGINE_REGISTRY
    assert list(catalog) == BUILTINS


def test_builtin_engines_are_listed_first(catalog):
    register("b", "cost")
    register("a")
    for name in ("a", "b", "trading_cost"):
        catalog.move_to_end(name, last=False)
    names = [definition.registered_name for definition in gristhollow.gristhollow()]
    assert names == [*BUILTINS, "b", "a"]
    costs = gristhollow.iter_gristhollow(engine_type="cost")
    register("late", "cost")
    assert [definition.registered_name for definition in costs] == [*BUILTINS[4:], "b"]
    assert len(list(gristhollow.iter_gristhollow())) == 9
    with pytest.raises(ValueError) as error:
        gristhollow.iter_gristhollow(engine_type="PNL")
    assert str(error.value) == "engine_type must be one of ('pnl', 'cost') or None; got 'PNL'"


NAME_TAGS = {
    "registered_name_present_shape": 1,
    "registered_name_text_shape": 1,
    "registered_name_length_shape": 8,
}
FOUND_TAGS = NAME_TAGS | {
    "definition_count_shape": 6,
    "result_present_shape": 1,
    "result_cost_engine_shape": 1,
    "result_pnl_engine_shape": 0,
    "default_param_count_shape": 0,
    "required_liquidity_feature_count_shape": 0,
    "column_label_count_shape": 0,
    "breakdown_label_count_shape": 2,
    "warmup_key_count_shape": 0,
    "status": "resolved",
}


@pytest.fixture
def observed(monkeypatch):
    log = []

    def record(observer, *, surface, behaviour, value, tags):
        assert (observer, surface) == ("me", "src/simulator_engine/gristhollow")
        log.append((behaviour, value, tags))

    monkeypatch.setattr(gristhollow, "_record_surface_observation", record)
    monkeypatch.setattr(gristhollow, "_flush_surface_observer_sync", log.append)
    return log


def test_a_lookup_is_observed(observed, monkeypatch):
    definition = gristhollow.get_engine_definition("fee_rate", "me")
    assert definition.registered_name == "fee_rate"
    assert observed == [
        ("entry", 1.0, NAME_TAGS),
        ("decision", 2.0, FOUND_TAGS),
        ("exit", 3.0, FOUND_TAGS),
        "me",
    ]

    observed.clear()
    with pytest.raises(KeyError) as error:
        gristhollow.get_engine_definition("fee rate", telemetry_observer="me")
    assert error.value.args[0] == (
        f"unknown_engine: 'fee rate'; available registered names: {sorted(BUILTINS)}"
    )
    assert error.value.__cause__.args == ("fee rate",)
    failed = NAME_TAGS | {"status": "error", "error_type_length_shape": 8}
    assert observed == [
        ("entry", 1.0, NAME_TAGS),
        ("decision", 2.0, failed),
        ("exit", 3.0, failed),
        "me",
    ]

    def interrupt(name):
        raise KeyboardInterrupt

    observed.clear()
    monkeypatch.setattr(gristhollow, "_get_engine_definition_impl", interrupt)
    with pytest.raises(KeyboardInterrupt):
        gristhollow.get_engine_definition("fee_rate", "me")
    assert observed == [("entry", 1.0, NAME_TAGS), ("exit", 3.0, NAME_TAGS), "me"]


def test_without_a_backend_observers_are_refused():
    with pytest.raises(RuntimeError, match="^internal telemetry observers are unavailable in"):
        gristhollow.get_engine_definition("no such engine", "me")


FEE = {"name": "f", "registered_name": "fee_rate", "breakdown": 1, "columns": ["x"]}
GROSS = {"name": "g", "registered_name": "liquidity_weighted_pnl_gross"}


@pytest.mark.parametrize(
    ("pnl", "cost", "rows"),
    [
        (None, (), ([], [])),
        ([GROSS], [], ([GROSS | {"column_labels": ["long", "short"]}], [])),
        (
            [SimpleNamespace(name=" n ", column_labels=(), columns=("x",), registered_name="")],
            [],
            ([{"name": " n ", "registered_name": "", "column_labels": ["x"]}], []),
        ),
        ([{"name": "n"}], [], ([{"name": "n", "registered_name": "", "column_labels": []}], [])),
        (
            [],
            [FEE],
            ([], [{"name": "f", "breakdown": True, "breakdown_labels": ["maker", "taker"]}]),
        ),
        (
            [],
            [{"name": "f", "breakdown_labels": ["x"]}],
            ([], [{"name": "f", "breakdown": False, "breakdown_labels": []}]),
        ),
        (
            [GROSS, {"name": " "}],
            [],
            "pnl_engines[1] engine entry must have a usable name; got ' '",
        ),
        ([{}], [{}], "pnl_engines[0] engine entry must have a usable name; got None"),
        (
            [],
            [FEE | {"registered_name": ""}],
            "cost_engines[0] engine entry must have a usable registered_name; got ''",
        ),
        (
            [],
            [FEE | {"registered_name": "fee_rate "}],
            "cost_engines[0] engine entry has unknown registered_name 'fee_rate '",
        ),
    ],
)
def test_labels_come_from_the_entry_or_the_catalog(monkeypatch, pnl, cost, rows):
    monkeypatch.setattr("quillmere.era_config.compute_column_labels", lambda *rows: rows)
    if isinstance(rows, tuple):
        assert gristhollow.compute_column_labels(pnl, cost) == rows
    else:
        with pytest.raises(ValueError) as error:
            gristhollow.compute_column_labels(pnl, cost)
        assert str(error.value) == rows
        assert isinstance(error.value.__cause__, KeyError) is ("unknown" in rows)


def test_labels_of_a_replaced_catalog_are_copied(monkeypatch):
    monkeypatch.setattr(gristhollow, "_catalog_labels", lambda *_: ("a",))
    assert gristhollow._declared_or_catalog_labels("k", 0, {}, "columns", "columns") == ["a"]


def test_drift_between_catalog_and_registries_is_named():
    pnl, cost = BUILTINS[:4], BUILTINS[4:]
    undefined = "_ENGINE_REGISTRY contains entries that have no EngineDefinition: "
    for registries, message in (
        (([*pnl, "z", "fee_rate"], []), f"PNL{undefined}['fee_rate', 'z']"),
        ((pnl[1:], ["z"]), f"COST{undefined}['z']"),
        (
            (pnl[1:], []),
            "gristhollow declares PNL engines that are not registered in PNL_ENGINE_REGISTRY: "
            "['factor_decomposition']",
        ),
        (
            (pnl, cost[:1]),
            "gristhollow declares cost engines that are not registered in COST_ENGINE_REGISTRY: "
            "['trading_cost']",
        ),
    ):
        with pytest.raises(ValueError) as error:
            gristhollow.validate_engine_registry_parity(
                pnl_registry=registries[0], cost_registry=registries[1]
            )
        assert str(error.value) == message
