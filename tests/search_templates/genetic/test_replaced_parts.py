"""What a replaced function is given, and what becomes of its answer."""

from types import SimpleNamespace

import pytest
from stand_ins import stand_in

from quillmere.search_templates import genetic


def feature(name):
    return {"type": "feature", "node": name, "children": []}


A, B, C = ({"graph": feature(name), "key": key} for name, key in zip("abc", "zyx", strict=True))


def key_of(result):
    return result["key"]


class Watched:
    """A search context that notes what is read of it."""

    def __init__(self, **members):
        self.members = members
        self.read = []

    def __getattr__(self, name):
        self.read.append(name)
        return self.members.get(name, 0)


def members_read(act):
    tracker = SimpleNamespace(
        create_simulation_attempt=lambda **_: None,
        finalize_simulation_attempt=lambda *_, **__: None,
    )
    context = Watched(_tracker=tracker, _attempt_expected_columns=[], _thresholds={})
    act(context)
    return " ".join(context.read)


def evaluate(outcome):
    context = SimpleNamespace(_evaluate_for_template=lambda graph: outcome)
    result = genetic._simulate_candidate(context, feature("a"))
    return [result[name] for name in ("sharpe", "quality_score", "correlation")]


def improvements():
    return genetic._derive_improvement_batch(
        None, [A], set(), max_depth=None, remaining_candidates=None
    )["improvements"]


CASES = {
    # Breeding.
    "an unknown operator copies its parent": (
        {"_choose_operator": ["another"], "_fresh_random_candidates_for_rng": [1]},
        lambda: genetic._elite_derived_graph(None, [A], None),
        A["graph"],
        None,
    ),
    "data children are counted by what counts them": (
        {
            "_data_graph_child_count": "many",
            "_restore_elite_root_node": "restored",
            "_fresh_random_candidates_for_rng": [],
        },
        lambda: genetic._elite_derived_graph(None, [A], None),
        "restored",
        [
            f"_data_graph_child_count({A['graph']})",
            "_fresh_random_candidates_for_rng(None, 3, None)",
            f"_restore_elite_root_node({A['graph']}, 'a', 'many', None)",
        ],
    ),
    "an improvement is measured like any graph": (
        {"_graph_within_max_depth": "answer", "_candidate_item_within_max_depth": False},
        lambda: genetic._reaction_improvement_within_graph_max_depth({"graph": 1}, 2),
        "answer",
        ["_graph_within_max_depth(1, 2)"],
    ),
    "settings are kept as they are checked": (
        {"_positive_float": 1},
        lambda: repr(genetic.with_config().elite_fraction),
        "1",
        None,
    ),
    # Judging.
    "a failure that was not told is added": (
        {"_failure_metric_pair": (1, 2), "_expanded_threshold_failures": {"sharpe_min": "new"}},
        lambda: genetic._with_expanded_reaction_failures(0, {}),
        {"failures": {"sharpe_min": "new"}},
        None,
    ),
    "any reason may speak of the Sharpe ratio": (
        {"_SHARPE_REACTION_FAILURE_REASONS": frozenset({"own"})},
        lambda: genetic._sharpe_reaction_metric_pair(
            {"failures": {"own": {"value": -3, "threshold": 2}}}
        ),
        (-3.0, 2.0),
        None,
    ),
    "a pair is passed on": (
        {"_sharpe_reaction_metric_pair": ("value", "threshold")},
        lambda: genetic._sharpe_reaction_value({}),
        "value",
        None,
    ),
    # Repairing.
    "only rotations with a name have one": (
        {"_safe_reaction_rotations": [{}, {"name": ""}, {"name": "mean"}]},
        lambda: genetic._safe_reaction_rotation_names(None),
        {"mean"},
        None,
    ),
    "priorities are whatever can be compared": (
        {
            "_failure_progress_key": (2, "far"),
            "_failure_signature": (),
            "_reaction_priority_key": "xyz",
        },
        lambda: genetic._reaction_repair_priority_key(A),
        (1, "x", "y", "z"),
        [
            f"{name}({A})"
            for name in ("_failure_progress_key", "_failure_signature", "_reaction_priority_key")
        ],
    ),
    "and so is progress": (
        {"_failure_progress_key": key_of},
        lambda: (genetic._is_improved_result(B, A), genetic._is_improved_result(A, B)),
        (True, False),
        None,
    ),
    "and what puts peers in order": (
        {"_reaction_priority_key": key_of},
        lambda: genetic._reaction_peer_graphs([A, B, C], A),
        [C["graph"], B["graph"]],
        [f"_reaction_priority_key({result})" for result in (B, C)],
    ),
    "a source without repairs is passed over": (
        {"_derive_reaction_improvements": None, "_has_reaction_failure": True},
        improvements,
        [],
        None,
    ),
    # Evaluating.
    "numbers are read in the order of a result": (
        {"_number": "number", "_optional_correlation": "correlation"},
        lambda: evaluate({"record": {"stats": SimpleNamespace(sharpe=1, quality_score=2)}}),
        ["number", "number", "correlation"],
        ["_number(1)", "_number(2)", "_optional_correlation(None)"],
    ),
    "an attempt begins with its tracker": (
        {},
        lambda: members_read(lambda context: genetic._create_process_attempt(context, 0, None)),
        "_tracker _product_run_id _era_number _market_id "
        "_attempt_expected_columns _attempt_expected_columns",
        None,
    ),
    "and ends with it": (
        {},
        lambda: members_read(
            lambda context: genetic._finalize_process_failure_attempt(
                context, 1, "why", dispatched=1, backtest_started=0
            )
        ),
        "_tracker _attempt_expected_columns _attempt_expected_columns _thresholds",
        None,
    ),
}


@pytest.mark.parametrize(("names", "act", "answer", "calls"), CASES.values(), ids=CASES)
def test_replaced_functions(monkeypatch, names, act, answer, calls):
    noted = stand_in(monkeypatch, genetic, **names)
    assert act() == answer
    assert calls is None or noted() == calls
