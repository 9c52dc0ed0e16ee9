import copy
import json
import signal
from collections import OrderedDict
from enum import StrEnum

import numpy as np
import pytest

from quillmere.search_templates import jorumbel, reactions


def feature(name):
    return {"type": "feature", "node": name, "children": []}


F, G, H, K = (feature(name) for name in "FGHK")


def step(kind="k", family="f", **more):
    return {"kind": kind, "function_family": family, "function_subfamily": "s", **more}


@pytest.mark.parametrize(
    ("plan_step", "missing"),
    [
        ("no step", 0),
        ({}, 0),
        ({"data_child_count": 3}, 2),
        ({"data_child_count": 3, "additional_data_children": [F, "text"]}, 1),
        ({"data_child_count": 3, "additional_data_children": None}, 2),
        ({"data_child_count": 2.9}, 1),
        ({"data_child_count": " 3"}, 2),
        ({"data_child_count": "three"}, 0),
        ({"data_child_count": None}, 0),
        ({"data_child_count": float("inf")}, 0),
        ({"data_child_count": -4}, 0),
        ({"data_child_count": 10**30}, 10**30 - 1),
    ],
)
def test_missing_data_children_of_a_step(plan_step, missing):
    assert jorumbel._required_extra_data_child_count(plan_step) == missing
    assert jorumbel._plan_required_extra_data_child_count([{}, plan_step, 1]) == missing
    assert jorumbel._plan_required_extra_data_child_count({"step": plan_step}) == 0


def test_a_plan_is_given_copies_of_further_data_children():
    plan = [
        "text",
        step(),
        step(data_child_count=3, additional_data_children=(F, 1)),
        step(data_child_count=10**30),
    ]
    before = copy.deepcopy(plan)
    given = jorumbel._plan_with_additional_data_children(plan, (G, H))
    assert plan == before
    assert given[:2] == plan[:2] and given[1] is not plan[1]
    assert [s["additional_data_children"] for s in given[2:]] == [[F, G], [G, H]]
    assert given[2]["additional_data_children"][1] is not G


def test_variants_combine_unique_peers_in_order():
    keyed = []

    def key(graph):
        keyed.append(graph)
        return json.dumps(graph)

    def variants(plan, peers):
        plans = jorumbel._plan_extra_data_variants(plan, {"graph": F}, peers, key)
        return ["".join(g["node"] for g in p[0]["additional_data_children"]) for p in plans]

    assert variants([step()], [G]) == [] and keyed == []
    assert variants([step(data_child_count=2)], [G, "text", F, G, H]) == ["G", "H"]
    assert keyed == [F, G, F, G, H]
    pairs = [step(data_child_count=3)]
    assert variants(pairs, [G]) == variants(pairs, None) == []
    assert variants([step(data_child_count=10**30)], [G, H]) == []
    five = [feature(str(i)) for i in range(5)]
    assert variants(pairs, five) == ["01", "02", "03", "04", "12", "13", "14", "23"]
    keyed.clear()
    assert variants(pairs, []) == variants(pairs, [G] * 40) == []
    assert len(keyed) == 1 + 41  # the own graph, too, and every peer


WEIGHT, DELTA = step("max_weight_condition"), step("delta_exposure_condition")


@pytest.mark.parametrize(
    ("failed", "prior", "following", "repeats"),
    [
        ("max_weight_exceeded", [WEIGHT], [WEIGHT], True),
        ("delta_exposure_max", (DELTA,), [DELTA, WEIGHT], True),
        ("max_weight_max", [WEIGHT], [WEIGHT | {"function_subfamily": "other"}], False),
        ("max_weight_max", None, [WEIGHT], False),
        ("turnover_max", [WEIGHT], [WEIGHT], False),
        ("max_weight_max delta_exposure_max", [DELTA], [DELTA], False),
    ],
)
def test_repeats_of_the_reaction_that_did_not_help(failed, prior, following, repeats):
    result = {"failures": dict.fromkeys(failed.split()), "reaction_plan": prior}
    assert jorumbel._is_redundant_reaction_repeat(result, following) is repeats


@pytest.fixture
def derive(monkeypatch):
    """Derives improvements from scripted plans; a script tells by plan name what applying does."""

    def run(result, plans, script=None, **more):
        run.applied = []

        def apply_reaction_plan(graph, plan, *, validator):
            assert graph is result["graph"] and validator == "validator"
            children = plan[0].get("additional_data_children", ())
            name = plan[0]["name"] + "".join(child["node"] for child in children)
            run.applied.append(name)
            outcome = (script or {}).get(name, name)
            if isinstance(outcome, BaseException):
                raise outcome
            return outcome

        def reaction_plans_for_failures(*arguments, **keywords):
            assert arguments == (result.get("failures") or {}, "vocabulary")
            assert keywords == {"safe_rotation_specs": "specs", "max_plans": None}
            return plans

        monkeypatch.setattr(reactions, "apply_reaction_plan", apply_reaction_plan)
        monkeypatch.setattr(reactions, "reaction_plans_for_failures", reaction_plans_for_failures)
        return jorumbel.derive_reaction_improvements(
            result,
            vocabulary="vocabulary",
            safe_rotation_specs="specs",
            validator="validator",
            improvement_depth=3,
            **{"structural_key": str, **more},
        )

    return run


def test_improvements_of_different_plans_come_first(derive):
    result = OrderedDict(graph=F, failures=None)
    a, b, c = [step(name="a", data_child_count=2)], [step(name="b")], [step("other", name="c")]
    script = {"aG": ValueError("too wide"), "b": KeyError(), "aH": "a"}  # "aH" repeats a graph
    improvements = derive(result, [a, b, c], script, extra_data_graphs=[G, H, K])
    assert derive.applied == ["a", "aG", "aH", "aK", "b", "c"]
    assert [improvement["graph"] for improvement in improvements] == ["a", "c", "aK"]
    assert list(improvements[0].items()) == [
        ("graph", "a"),
        ("reaction_plan", a),
        ("source_result", result),
        ("improvement_depth", 3),
    ]
    assert improvements[0]["source_result"] is result and improvements[0]["reaction_plan"] is a
    assert list(result.items())[2:] == [("reaction_errors", ["too wide", "KeyError"])]


def test_failures_are_recorded_when_nothing_helps(derive):
    result = {"graph": F, "failures": {"max_weight_max": 1}, "reaction_plan": [WEIGHT]}
    errors = {"a": ValueError("first"), "b": RecursionError("last")}
    plans = [[step(name="a")], [WEIGHT | {"name": "repeat"}], [step(name="b")]]
    assert derive(result, plans, errors) == [] and derive.applied == ["a", "b"]
    assert (result["reaction_errors"], result["reaction_error"]) == (["first", "last"], "last")
    assert derive(result, []) == []
    assert result["reaction_error"] == "last"

    without_graph = {}
    assert derive(without_graph, [[step(name="a")]]) == []
    assert without_graph["reaction_error"] == "'graph'"


def test_the_order_is_that_of_a_replaced_function(derive, monkeypatch):
    monkeypatch.setattr(jorumbel, "_prioritize_diverse_reaction_improvements", len)
    assert derive({"graph": F}, [[step(name="a")], [step(name="b")]]) == 2


def test_other_errors_pass_and_leave_the_result_alone(derive):
    def key(graph):
        raise IndexError(graph)

    result = {"graph": F}
    script = {"a": ValueError("recorded only at the end")}
    with pytest.raises(IndexError, match="b"):
        derive(result, [[step(name="a")], [step(name="b")]], script, structural_key=key)
    with pytest.raises(KeyboardInterrupt):
        derive(result, [[step(name="a")]], {"a": KeyboardInterrupt()})
    assert result == {"graph": F}


# --- a real signal ------------------------------------------------------------------------


def rotation_spec(name, inputs=1):
    return {
        "name": name,
        "function_type": "rotation",
        "function_family": "shape",
        "function_subfamily": name,
        "data_params": [{"name": f"x{i}"} for i in range(inputs)],
        "config_children": [{"type": "float", "node": 1.0}] if name == "clip" else [],
    }


SPECS = [
    rotation_spec("signed_root"),
    rotation_spec("rank"),
    rotation_spec("clip"),
    rotation_spec("mean", inputs=2),
]
ROTATIONS = {
    "signed_root": lambda x: np.sign(x) * np.sqrt(np.abs(x)),
    "rank": lambda x: x.argsort(axis=1).argsort(axis=1) + 1.0,
    "clip": lambda x, bound: np.clip(x, -bound, bound),
    "mean": lambda x, y: (x + y) / 2,
}


RNG = np.random.default_rng(6)
HARMLESS = {name: RNG.normal(size=(250, 40)) for name in ("g0", "g1", "g2", "g3")}
# One of the 40 assets outweighs all others.
ONE_ASSET = RNG.normal(size=(250, 40)) * np.where(np.arange(40) == 7, 400, 1)
SIGNALS = {"one_asset": ONE_ASSET, **HARMLESS}


def values(node):
    if node["type"] == "feature":
        return SIGNALS[node["node"]]
    if node["type"] == "float":
        return node["node"]
    return ROTATIONS[node["node"]](*map(values, node["children"]))


def largest_share(graph):
    weights = np.abs(values(graph))
    return float((weights.max(axis=1) / weights.sum(axis=1)).mean())


def validate(graph):
    """Refuses a rotation whose children do not fit its function."""
    for spec in SPECS:
        if graph["node"] == spec["name"]:
            expected = len(spec["data_params"]) + len(spec["config_children"])
            if len(graph["children"]) != expected:
                raise ValueError(f"{graph['node']} takes {expected} children")
    for child in graph["children"] if graph["type"] == "rotation" else ():
        validate(child)


def repair(result, validator=validate):
    return jorumbel.derive_reaction_improvements(
        result,
        vocabulary={},
        safe_rotation_specs=SPECS,
        validator=validator,
        structural_key=json.dumps,
        improvement_depth=1,
        extra_data_graphs=[feature(name) for name in HARMLESS],
    )


def test_a_signal_that_rests_on_one_asset_is_repaired():
    def failed(graph, **more):
        assert largest_share(graph) > 0.08
        return {"graph": graph, "failures": {"max_weight_max": {"threshold": 0.08}}, **more}

    result = failed(feature("one_asset"))
    before = copy.deepcopy(result["graph"])
    improvements = repair(result)
    roots = [improvement["graph"]["node"] for improvement in improvements]
    assert roots == ["signed_root", "rank", "clip"] + ["mean"] * 4
    assert result["reaction_errors"] == ["mean takes 2 data children, not 1"]
    assert result["graph"] == before
    shares = [largest_share(improvement["graph"]) for improvement in improvements]
    assert shares[1] < 0.08 < shares[0] < largest_share(result["graph"])

    second = failed(improvements[0]["graph"], reaction_plan=improvements[0]["reaction_plan"])
    again = {improvement["graph"]["node"]: improvement["graph"] for improvement in repair(second)}
    assert set(again) == {"rank", "clip", "mean"}
    assert largest_share(again["rank"]) < 0.08


def test_an_alarm_is_no_failure_of_a_repair(alarm):
    result = {"graph": feature("one_asset"), "failures": {"max_weight_max": {"threshold": 0.08}}}
    with pytest.raises(TimeoutError):
        repair(result, lambda graph: signal.raise_signal(signal.SIGALRM))


def test_a_repaired_graph_holds_plain_values_only():
    specs = [rotation_spec(StrEnum("Name", ["odd"]).odd)]
    [plan] = reactions.reaction_plans_for_failures(
        {"sharpe_min": 1}, {}, safe_rotation_specs=specs, max_plans=None
    )
    with pytest.raises(TypeError, match="cannot hold"):
        reactions.apply_reaction_plan(F, plan, validator=None)
