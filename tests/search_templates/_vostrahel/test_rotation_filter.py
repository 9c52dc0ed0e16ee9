"""From a function vocabulary to rotation specs, and why the others are left out."""

import logging
import random
from enum import IntEnum
from types import SimpleNamespace

import numpy as np
import pytest

from quillmere.search_templates import _vostrahel as support

DATA = {"name": "x", "type": "data"}


class Registry:
    """Knows the functions it is given, by name."""

    def __init__(self, entries):
        self.entries = entries

    def has(self, name):
        return name in self.entries

    def get_entry(self, name):
        return self.entries[name]


def rotation(name="f", params=(DATA,), **metadata):
    return {"name": name, "function_type": "rotation", "param_schema": params, **metadata}


def config(kind, default=None, name="n", **metadata):
    return {"name": name, "type": kind, "default": default, **metadata}


def nested(levels):
    value = 1
    for _ in range(levels):
        value = [value]
    return value


@pytest.fixture
def exclusions(caplog):
    """The log lines so far, as (level, template, stage, generator, function, reason)."""
    caplog.set_level(logging.DEBUG, logger="quillmere.search_templates")
    return lambda: [(record.levelname, *record.args) for record in caplog.records]


def bad_int(text):
    return "ERROR", f"config param 'n' {text}"


REFUSED = [
    # entries and flags
    (["f"], "WARNING", "function entry must be dict metadata"),
    ({"name": ""}, "WARNING", "function metadata missing name"),
    (rotation(function_type="reduction"), "WARNING", "function_type='reduction' is not rotation"),
    ({"name": "f"}, "WARNING", "function_type=None is not rotation"),
    (rotation(submittable=False), "WARNING", "function is not submittable"),
    (rotation(engine_only=1), "WARNING", "runtime transform or public alias"),
    (rotation(public_alias=True), "WARNING", "runtime transform or public alias"),
    (rotation("a_runtime_transform_0aF9c2"), "WARNING", "runtime transform or public alias"),
    (
        rotation(module_path="src.functions.transforms.__init__"),
        "WARNING",
        "runtime transform or public alias",
    ),
    (rotation(subfamily="runtime_transform"), "WARNING", "runtime transform or public alias"),
    # schemas
    (rotation(param_schema=None), "WARNING", "rotation metadata missing param_schema"),
    (rotation(params=()), "WARNING", "rotation metadata param_schema is empty"),
    (rotation(param_schema="data"), "WARNING", "unsupported param_schema container str"),
    (
        rotation(params=[DATA] * 9),
        "WARNING",
        "param_schema size 9 exceeds node budget child limit 8",
    ),
    (
        rotation(params=[DATA, {"name": "x"}]),
        "WARNING",
        "unsupported param_schema entry at index 1",
    ),
    (
        rotation(param_schema={"xs": {"type": "data", "variadic": True}}),
        "WARNING",
        "unsupported param_schema entry for 'xs'",
    ),
    (
        rotation(params=["filtration"]),
        "WARNING",
        "rotation requires filtration input, which is not SIGNAL-safe",
    ),
    (rotation(params=["matrix"]), "WARNING", "unsupported param_schema type 'matrix'"),
    (rotation(params=[config("int", 1)]), "WARNING", "rotation metadata declares no data input"),
    (rotation(arity=True), "WARNING", "invalid arity metadata True"),
    (rotation(arity="2"), "WARNING", "arity metadata 2 does not match param_schema data inputs 1"),
    # configuration values
    (
        rotation(params=[DATA, config("list", required=True)]),
        "DEBUG",
        "rotation requires explicit config param 'n' for SIGNAL generation",
    ),
    (
        rotation(params=[DATA, "bool"]),
        "ERROR",
        "config param 'param_1' missing required bool default",
    ),
    (rotation(params=[DATA, config("int", True)]), *bad_int("has no safe int default/range")),
    (
        rotation(params=[DATA, config("int", -5, min=-10)]),
        *bad_int("has no safe int default/range"),
    ),
    (rotation(params=[DATA, config("int", 0)]), *bad_int("has no safe int default/range")),
    (
        rotation(params=[DATA, config("int", 0, min=0)], stateful=True),
        *bad_int("has no safe int default/range"),
    ),
    (
        rotation(params=[DATA, config("int", 5, max=3)]),
        *bad_int("default 5 outside declared range [-inf, 3.0]"),
    ),
    (
        rotation(params=[DATA, config("int", 0, min=1)]),
        *bad_int("default 0 outside declared range [1.0, inf]"),
    ),
    (
        rotation(params=[DATA, config("int", 5, min=10, max=1)]),
        *bad_int("has invalid numeric range metadata"),
    ),
    (
        rotation(params=[DATA, config("float", 5, min=True)]),
        *bad_int("has invalid numeric range metadata"),
    ),
    (
        rotation(params=[DATA, config("int", 2000000000)]),
        *bad_int("emitted value 2000000000 exceeds hard config bound +/-1000000000.0"),
    ),
    (rotation(params=[DATA, config("int", 10**400)]), *bad_int("has non-numeric default/range")),
    (
        rotation(params=[DATA, config("int", 98)], stateful=True),
        *bad_int("window 98 exceeds per-node lookback budget 97"),
    ),
    (rotation(params=[DATA, config("float", "2")]), *bad_int("has no safe float default/range")),
    (
        rotation(params=[DATA, config("float", float("nan"))]),
        *bad_int("has non-finite numeric default/range"),
    ),
    (rotation(params=[DATA, config("bool", 0)]), *bad_int("has no safe bool default")),
    (rotation(params=[DATA, config("string", "")]), *bad_int("has no safe string default/range")),
    (
        rotation(params=[DATA, config("list", (1,))]),
        *bad_int("unsupported config default type tuple"),
    ),
    (rotation(params=[DATA, config("list", {"a": 1})]), *bad_int("default is not a list")),
    (
        rotation(params=[DATA, config("list", [0] * 65)]),
        *bad_int("list config default exceeds item limit"),
    ),
    (
        rotation(params=[DATA, config("list", nested(5))]),
        *bad_int("nested config default exceeds depth limit"),
    ),
    (
        rotation(params=[DATA, config("list", [{"": 1}])]),
        *bad_int("dict config default keys must be non-empty strings"),
    ),
]


@pytest.mark.parametrize(("entry", "level", "reason"), REFUSED)
def test_refused_function_is_logged_with_its_reason(entry, level, reason, exclusions):
    assert (
        support._signal_generation_safe_rotations(
            [entry], 97, 9, log_context={"template": "genetic"}
        )
        == []
    )
    name = (
        {"function entry must be dict metadata": "<function_entry>"}.get(reason)
        or entry["name"]
        or "<missing_name>"
    )
    assert exclusions() == [
        (level, "genetic", "fresh_candidates", "signal_generation", name, reason)
    ]


def test_safe_rotation_carries_its_inputs_and_concrete_values(exclusions):
    steps = [1, {"a": [2.5, None]}]
    params = {
        "x": "data",
        "window": "int",
        "offset": {"type": "int", "default": 0, "min": 0},
        "scale": {"type": "float", "default": 2},
        "signed": {"type": "bool", "default": False},
        "mode": {"type": "string", "default": "fast"},
        "steps": {"type": "list", "default": steps},
        "rest": SimpleNamespace(type="data", name=""),
    }
    function = rotation("mix", params, function_family="arithmetic", stateful=0, arity=2.9)
    (spec,) = support._signal_generation_safe_rotations([function], 30, 9)
    assert exclusions() == []
    assert list(spec.items()) == [
        ("name", "mix"),
        ("function_type", "rotation"),
        ("function_family", "arithmetic"),
        ("function_subfamily", ""),
        ("stateful", False),
        ("data_params", [{"name": "x", "type": "data"}, {"type": "data", "name": "rest"}]),
        (
            "config_children",
            [
                {"type": "int", "node": 60},
                {"type": "int", "node": 0},
                {"type": "float", "node": 2.0},
                {"type": "bool", "node": False},
                {"type": "string", "node": "fast"},
                {"type": "list", "node": steps},
            ],
        ),
    ]
    assert type(spec["config_children"][2]["node"]) is float
    steps[1]["a"].append(3)
    assert spec["config_children"][5]["node"] == [1, {"a": [2.5, None]}]


class Window(IntEnum):
    HOUR = 60


def test_specs_hold_plain_texts_and_integers():
    params = [DATA, config("int", Window.HOUR), config("string", np.str_("fast"))]
    (spec,) = support._signal_generation_safe_rotations([rotation(np.str_("mix"), params)])
    (feature,) = support._halvaric_feature_specs([{"name": np.str_("close")}])
    held = [feature["name"], spec["name"], *(child["node"] for child in spec["config_children"])]
    assert repr(held) == "['close', 'mix', 60, 'fast']"


@pytest.mark.parametrize(
    ("params", "reason"),
    [
        (
            [DATA, config("int", name="window"), config("int", name="window")],
            "missing required int default",
        ),
        ([DATA, config("int", name="window", max=30)], "missing required int default"),
        ([DATA, config("float", name="window")], "missing required float default"),
    ],
)
def test_only_the_first_window_that_admits_it_gets_a_default(params, reason):
    _, refused = support._halvaric_function_safety([rotation(params=params)], False)
    assert refused == {"f": f"config param 'window' {reason}"}


def test_verdicts_name_the_template_and_the_last_one_counts():
    functions = [
        rotation(params=()),
        {"name": "f", "function_type": "filtration"},
        rotation("g"),
        rotation("g"),
    ]
    safe, refused = support._halvaric_function_safety(
        functions, False, log_context={"template": "genetic"}
    )
    assert [spec["name"] for spec in safe] == ["g", "g"]
    assert refused == {
        "f": "function_type='filtration' is not a SIGNAL-safe rotation; SIGNAL generation for genetic "
        "can only synthesize expression graphs from rotations"
    }


def test_vocabulary_that_is_no_list_is_logged_under_the_default_labels(exclusions):
    assert support._halvaric_function_safety((rotation(),), True) == ([], {})
    labels = ("halvaric", "fresh_candidates", "halvaric_graphs", "<function_vocabulary>")
    assert exclusions() == [("WARNING", *labels, "function vocabulary must be a list")]


@pytest.fixture
def lazy_modules(tmp_path, monkeypatch):
    (tmp_path / "lazy_good.py").write_text("class Rotation: pass\n")
    (tmp_path / "lazy_broken.py").write_text("raise OSError('no device')\n")
    (tmp_path / "lazy_empty.py").write_text("")
    monkeypatch.syspath_prepend(tmp_path)


def test_registry_must_know_how_to_build_a_function(lazy_modules, exclusions):
    entries = {
        "ready": SimpleNamespace(factory=dict),
        "lazy_good": SimpleNamespace(module_path="lazy_good", class_name="Rotation"),
        "lazy_broken": SimpleNamespace(module_path="lazy_broken", class_name="Rotation"),
        "lazy_empty": SimpleNamespace(module_path="lazy_empty", class_name="Rotation"),
        "retired": SimpleNamespace(
            module_path="functions.rotations.virtualization.runtime_transform",
            class_name="Rotation",
        ),
        "nothing": SimpleNamespace(),
        "inner": SimpleNamespace(factory=dict, engine_only=True),
    }
    functions = [rotation(name) for name in [*entries, "unknown"]]
    safe = support._signal_generation_safe_rotations(functions, registry=Registry(entries))
    assert [spec["name"] for spec in safe] == ["ready", "lazy_good"]
    no_factory = "SDK runtime registry entry has no SDK-local factory metadata"
    assert [line[4:] for line in exclusions()] == [
        ("lazy_broken", no_factory),
        ("lazy_empty", no_factory),
        ("retired", no_factory),
        ("nothing", no_factory),
        ("inner", "runtime transform or public alias"),
        ("unknown", "SDK runtime registry has no entry for function"),
    ]


def test_an_alarm_is_no_error_of_a_registry_that_hangs(hang):
    registry = Registry({})
    registry.has = hang
    with pytest.raises(TimeoutError):
        support._signal_generation_safe_rotations([rotation()], registry=registry)


def test_a_schema_is_held_to_any_node_budget():
    for budget in (1, -5, -(2**63)):
        params, reason = support._halvaric_schema_params(["data", "data"], budget)
        assert (params, reason) == ([], "param_schema size 2 exceeds node budget child limit 1")


def test_registry_cannot_clear_a_flag_of_the_vocabulary():
    functions = [rotation("f", engine_only=True)]
    registry = Registry({"f": SimpleNamespace(factory=dict, engine_only=False)})
    assert support._halvaric_function_safety(functions, False, registry=registry) == (
        [],
        {"f": "runtime transform or public alias"},
    )
    assert functions == [rotation("f", engine_only=True)]


X, Y = {"name": "x", "type": "data"}, {"name": "y", "type": "data"}


@pytest.mark.parametrize(
    ("vocabulary", "registered", "arity", "merged"),
    [
        # what the vocabulary alone declares fills the gaps, and nothing else
        (
            [config("int", 60, min=5, choices=[1])],
            [config("int", None, min=1)],
            None,
            [config("int", 60, min=1, choices=[1])],
        ),
        # data inputs that only the vocabulary lists come first, if their number is right
        ([X, Y], [config("int", 3)], "2", [X, Y, config("int", 3)]),
        ([X, Y], [config("int", 3)], 3, [config("int", 3)]),
        ([X, Y], [config("int", 3, name="x")], None, [Y, config("int", 3, name="x")]),
        ([X, Y], [X, config("int", 3)], 2, [X, config("int", 3)]),
        # a side without usable parameters leaves the other as it was written
        ({"x": "data"}, [{}], None, {"x": "data"}),
        ([], ("data",), None, ("data",)),
    ],
)
def test_parameters_of_vocabulary_and_registry_are_merged(vocabulary, registered, arity, merged):
    function = rotation(params=vocabulary)
    entry = SimpleNamespace(param_schema=registered, arity=arity, family="", stateful=None)
    overlaid = support._halvaric_registry_function_metadata(function, Registry({"f": entry}))
    assert overlaid == {**function, "param_schema": merged, "function_family": ""} | (
        {"arity": arity} if arity else {}
    )
    assert overlaid is not function


def test_entries_removed_while_the_filter_runs_are_not_judged():
    functions = [rotation(name) for name in "abcd"]

    class Emptying(Registry):
        def get_entry(self, name):
            functions.clear()
            return SimpleNamespace(factory=dict)

    safe = support._signal_generation_safe_rotations(
        functions, registry=Emptying(dict.fromkeys("abcd"))
    )
    assert [spec["name"] for spec in safe] == ["a"]


def test_parameters_removed_while_they_are_read_are_not_used():
    class Name(str):
        __hash__ = str.__hash__

        def __eq__(self, other):
            schema.clear()
            return str.__eq__(self, other)

    schema = {"x": {Name("name"): "", "type": "data"}, "y": {"name": "y", "type": "data"}}
    with pytest.raises(RuntimeError, match="dictionary changed size"):
        support._halvaric_function_safety([rotation(params=schema)], False)


USUAL_DEFAULTS = {"int": 60, "float": 2.5, "bool": True, "string": "text", "list": [1, [2]]}
ODD_DEFAULTS = [None, 0, 98, -3, True, 2.5, float("inf"), 10**10, "", "text", [1], (1,), {"a": 1}]
BOUNDS = [None, 0, 1, 50, 100, "7", "x", True]


def random_schema(rng):
    params = []
    for name in rng.sample(["x", "y", "window", "n", "", 5], rng.randint(0, 5)):
        kind = rng.choice(["data"] * 8 + [*USUAL_DEFAULTS] * 2 + ["filtration", None])
        param = {"name": name, "type": kind, "default": USUAL_DEFAULTS.get(kind)}
        if rng.random() < 0.15:
            param["default"] = rng.choice(ODD_DEFAULTS)
        for key, values in (("min", BOUNDS), ("max", BOUNDS), ("required", [False, True])):
            if rng.random() < 0.1:
                param[key] = rng.choice(values)
        params.append(rng.choice([param] * 19 + [kind]))
    if rng.random() < 0.2:
        return {f"key_{index}": param for index, param in enumerate(params)}
    return rng.choice([params] * 5 + [tuple(params), None])


def random_vocabulary(rng):
    """Functions, and a registry that tells some of them differently."""
    functions, entries = [], {}
    for index in range(1000):
        function = rotation(
            f"f{index}", random_schema(rng), stateful=rng.random() < 0.3, function_family="family"
        )
        if rng.random() < 0.3:
            function["arity"] = rng.choice([None, 1, 1, 2, True, "1"])
        functions.append(function)
        entry = SimpleNamespace(
            factory=dict, arity=rng.choice([None, 1, 2]), family=rng.choice([None, "own"])
        )
        if rng.random() < 0.8:
            entry.param_schema = random_schema(rng)
        entries[function["name"]] = entry
    return functions, Registry(entries)


FILTER_FUNCTIONS = [
    f"_halvaric_{name}"
    for name in (
        "runtime_transform_function registry_function_metadata merge_registry_param_schema "
        "schema_param_list merge_param_metadata rotation_schema declared_arity schema_params "
        "param_dict param_has_default param_with_default_first_window config_child "
        "numeric_bounds numeric_bounds_reason config_value_reason window_budget_reason int "
        "is_finite_number"
    ).split()
]


def test_each_replaced_function_is_called_and_changes_nothing_else(monkeypatch, exclusions, caplog):
    functions, registry = random_vocabulary(random.Random(5))

    def run():
        caplog.clear()
        specs = support._signal_generation_safe_rotations(functions, 97, 6, registry)
        return repr(specs), exclusions()

    expected = run()
    assert expected[0].count("data_params") > 150
    assert len({line[-1] for line in expected[1]}) > 30
    for name in FILTER_FUNCTIONS:
        own = getattr(support, name)
        calls = []

        def counted(*arguments, own=own, calls=calls):
            calls.append(arguments)
            return own(*arguments)

        with monkeypatch.context() as patch:
            patch.setattr(support, name, counted)
            assert run() == expected, name
        assert len(calls) > 100, name


def test_a_bound_that_a_replaced_function_only_promises_is_an_error(monkeypatch):
    monkeypatch.setattr(
        support, "_halvaric_numeric_bounds", lambda param: (True, None, False, None, True)
    )
    for default in (0, 5, None):
        vocabulary = [rotation(params=[DATA, config("int", default, name="window")])]
        with pytest.raises(TypeError):
            support._halvaric_function_safety(vocabulary, False)
