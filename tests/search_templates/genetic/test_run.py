"""How a search goes on from generation to generation, over scripted evaluations and repairs.

A graph is a feature whose name says what becomes of it: "5" passes with that score, "n" nearly
passes, "f" fails and can be repaired, "d" fails for good, "l" gets lost, "s" fails while the search
is stopped; "+" betters what it was made from. A name from ERRORS makes its whole batch fail.
"""

import gc
import signal
import sys
import threading
from types import SimpleNamespace

import pytest

from quillmere.search_templates import genetic
from quillmere.search_templates.tarnwick import ProcessEvaluationError


def failure(reason, candidate_index, count=1):
    return ProcessEvaluationError(
        terminal_reason=reason, failure_count=count, candidate_index=candidate_index, detail="why"
    )


ERRORS = {
    "late": failure("worker_timeout", 0, 2),
    "unforked": failure("fork_unavailable", 0),
    "unnamed": failure(None, None),
    "greedy": failure("memory_budget_exceeded", 0, 2),
    "important": failure("process_priority_failed", 0),
    "faulty": ZeroDivisionError(),
}


def graphs(names):
    return [{"type": "feature", "node": name, "children": []} for name in names.split()]


def name_of(result):
    return result["graph"]["node"]


class Search:
    """The search context, and what the run loop calls instead of the real evaluation."""

    def __init__(self, monkeypatch, batches, repairs=()):
        self.batches = list(batches)
        self.repairs = list(repairs)
        self.bred_from = []  # for each generation; "!" for a fresh start
        self.metrics = []
        self.stored = []
        self.queued = []
        self.rounds_ended = []  # why
        self.seen = None  # what the run knows of its graphs
        self._stop_event = threading.Event()
        for name, function in {
            "_parallel_evaluation_workers": lambda ctx, batch_size: 3,
            "_candidate_batch": self.breed,
            "_fresh_random_candidates": lambda ctx, batch_size, rng: [],
            "_evaluate_candidate_batch": self.evaluate,
            "_tarnwick_error_results": self.fail,
            "_record_candidate_results_in_parent": self.store,
            "_submit_submittable_candidates": self.queue,
            "_improvement_source_pool": lambda ctx, results, latest, batch_size: latest,
            "_derive_improvement_batch": self.repair,
            "_has_reaction_failure": lambda result: name_of(result)[0] in "fn",
            "_is_improved_result": lambda result, source: "+" in name_of(result),
            "_select_actionable_near_miss_parents": lambda ctx, results, batch_size: [
                result for result in results if name_of(result)[0] == "n"
            ],
            "_improvement_terminal_ends_search": self.ends_search,
            "score_candidate": lambda result, **_: float(name_of(result)),
        }.items():
            monkeypatch.setattr(genetic, name, function)

    def record_search_run_metrics(self, **metrics):
        self.metrics.append(metrics)

    def breed(self, ctx, config, batch_index, prior_results, force_restart):
        assert batch_index == len(self.bred_from)
        self.bred_from.append("!" * force_restart + " ".join(map(name_of, prior_results)))
        if not self.batches:
            self._stop_event.set()
            return []
        return graphs(self.batches.pop(0))

    def evaluate(self, ctx, batch, process_timeout_seconds):
        names = [graph["node"] for graph in batch]
        for name in names:
            if name in ERRORS:
                raise ERRORS[name]
        if any(name.startswith("s") for name in names):
            self._stop_event.set()
        return [
            {"graph": graph, "passes": name.isdigit(), "elapsed_simulation_seconds": 0.5}
            for graph, name in zip(batch, names, strict=True)
            if not name.startswith("l")
        ]

    def fail(self, batch, error):
        return [{"graph": graph, "elapsed_simulation_seconds": 0.5} for graph in batch]

    def store(self, ctx, results):
        self.stored += [result for result in results if result not in self.stored]

    def queue(self, ctx, results):
        assert all(result in self.stored for result in results)
        passing = [result for result in results if result.get("passes")]
        self.queued += [result for result in passing if result not in self.queued]

    def repair(self, ctx, sources, evaluated_keys, *, max_depth, remaining_candidates):
        self.seen = evaluated_keys
        names, counts = self.repairs.pop(0) if self.repairs else ("", {})
        made = graphs(names)
        kept = made[:remaining_candidates]
        return {
            "improvements": [
                {
                    "graph": graph,
                    "source_result": sources[0],
                    "reaction_plan": None,
                    "improvement_depth": sources[0]["improvement_depth"] + 1,
                }
                for graph in kept
            ],
            "eligible_count": 0,
            "duplicate_count": 0,
            "depth_limited_count": 0,
            "candidate_limit_reached": len(kept) < len(made),
            **counts,
        }

    def ends_search(self, reason):
        self.rounds_ended.append(reason)
        return reason in genetic._SEARCH_TERMINAL_IMPROVEMENT_REASONS


@pytest.mark.parametrize(
    ("batches", "bred_from", "reason", "counts"),
    [
        # The best of what passed, until it has not become better for too long.
        (["5 f 3", "6 n", "06", "4"], ["", "5 3", "6", "06", "!"], "stopped", (7, 0, 0)),
        (["6", "5", "7", "f"], ["", "6", "5", "7", ""], "stopped", (4, 0, 0)),
        # What nearly passed comes next, and counts as progress.
        (["f1", "f2", "f3"], ["", "", "!", ""], "stopped", (3, 0, 0)),
        (["f1", "n", "f2", "f3"], ["", "", "n", "", "!"], "stopped", (4, 0, 0)),
        # Nothing to evaluate, or nothing new.
        (["", "l", "l", "5 5", "5"], ["", "!", "", "!", "5"], "duplicate", (1, 3, 0)),
        # A stopped batch has fewer results than graphs.
        (["5 s l", "6"], [""], "stopped", (2, 0, 0)),
        # Batches that fail as a whole.
        (["f late", "6"], ["", "", "6"], "stopped", (3, 0, 2)),
        (["5", "unnamed"], ["", "5"], "worker_failed", (1, 0, 1)),
        (["5", "greedy"], ["", "5"], "memory_budget_exceeded", (1, 0, 2)),
        (["5", "important"], ["", "5"], None, None),
        (["5", "faulty"], ["", "5"], None, None),
    ],
)
def test_generations(monkeypatch, batches, bred_from, reason, counts):
    search = Search(monkeypatch, batches)
    template = genetic.with_config(restart_threshold=2)
    error = ERRORS.get(batches[-1])
    if error:
        with pytest.raises(type(error)) as raised:
            template(search)
        assert raised.value is error
    else:
        template(search)
    assert search.bred_from == bred_from
    assert [run["terminal_reason"] for run in search.metrics] == [reason] * (reason is not None)
    for run in search.metrics:
        assert counts == tuple(
            run[name] for name in ("candidate_count", "duplicate_graph_count", "failure_count")
        )
        assert run["process_count"] == 3
        assert len(search.stored) == run["candidate_count"]
    assert search.queued == [result for result in search.stored if result.get("passes")]


def test_an_alarm_waits_until_what_is_on_record_is_queued(monkeypatch, alarm):
    search = Search(monkeypatch, ["5 6"])

    def store_and_ring(ctx, results):
        search.store(ctx, results)
        signal.raise_signal(signal.SIGALRM)

    monkeypatch.setattr(genetic, "_record_candidate_results_in_parent", store_and_ring)
    with pytest.raises(TimeoutError):
        genetic.with_config()(search)
    assert list(map(name_of, search.queued)) == ["5", "6"]


def test_a_search_that_nobody_can_stop(monkeypatch):
    search = Search(monkeypatch, ["5", "5"])
    del search._stop_event
    genetic.with_config()(search)
    assert [run["terminal_reason"] for run in search.metrics] == ["duplicate"]


def test_a_run_knows_its_graphs_by_little(monkeypatch):
    own = genetic._derive_improvement_batch
    search = Search(monkeypatch, ["f"])
    genetic.with_config()(search)
    assert type(search.seen) is set  # for a derivation that may do anything with it

    def evaluate(*arguments, **named):
        [search.seen] = [one for one in gc.get_objects() if type(one).__name__ == "_SeenGraphs"]
        return search.evaluate(*arguments, **named)

    search = Search(monkeypatch, ["5"])
    monkeypatch.setattr(genetic, "_derive_improvement_batch", own)
    monkeypatch.setattr(genetic, "_evaluate_candidate_batch", evaluate)
    genetic.with_config()(search)
    graphs = [{"node": node, "children": []} for node in (-2, -1, 0, 1, "", "a", None, 0.5)]
    graphs += [{"children": [], "node": 1}, {"node": 1, "children": list(graphs)}]
    keys = list(map(genetic._structural_key, graphs))
    for key in keys:
        assert key not in search.seen
        search.seen.add(key)
    assert all(key in search.seen for key in keys)
    assert genetic._structural_key({"node": True, "children": []}) in search.seen
    assert len(search.seen) == 1 + len(keys)
    assert max(map(sys.getsizeof, search.seen)) < 50


def test_a_search_that_is_stopped_before_it_begins(monkeypatch):
    search = Search(monkeypatch, ["5"])
    search._stop_event.set()
    genetic.with_config()(search)
    assert search.bred_from == []
    assert [run["terminal_reason"] for run in search.metrics] == ["stopped"]


@pytest.mark.parametrize(
    ("limits", "batch", "repairs", "reason", "depths"),
    [
        ({}, "f", [], None, "0"),
        ({"rounds": 0}, "f", [], "max_improvement_rounds", "0"),
        ({"rounds": 0}, "d", [], None, "0"),
        ({"candidates": 0}, "f", [], "max_improvement_candidates", "0"),
        ({"candidates": 0}, "d", [], None, "0"),
        # Rounds that yield no graph.
        ({}, "f", [("", {"eligible_count": 1})], None, "0"),
        ({}, "f", [("f+", {}), ("", {"eligible_count": 1})], "no_improvement", "01"),
        ({}, "f", [("", {"duplicate_count": 1, "depth_limited_count": 1})], "duplicate", "0"),
        (
            {},
            "f",
            [("", {"depth_limited_count": 1, "candidate_limit_reached": True})],
            "max_improvement_depth",
            "0",
        ),
        # Rounds that are evaluated.
        ({}, "f1 f2", [("f+1 5", {}), ("d+2", {}), ("f3", {})], "no_improvement", "001123"),
        (
            {"candidates": 3},
            "f",
            [("f+1 f+2", {}), ("f+3 f+4", {})],
            "max_improvement_candidates",
            "0112",
        ),
        ({"candidates": 1}, "f", [("f+", {})], "max_improvement_candidates", "01"),
        ({"candidates": 1}, "f", [("d+", {})], None, "01"),
        ({"rounds": 1}, "f", [("f+", {})], "max_improvement_rounds", "01"),
        ({"rounds": 1}, "f", [("d+", {})], None, "01"),
        ({}, "f", [("s+ l", {}), ("f+", {})], "stopped", "01"),
        # Rounds that fail as a whole.
        ({}, "f", [("f+ late", {}), ("f+", {})], "worker_timeout", "011"),
        ({}, "f", [("unforked", {}), ("f+", {})], "fork_unavailable", "01"),
    ],
)
def test_improvement_rounds(monkeypatch, limits, batch, repairs, reason, depths):
    search = Search(monkeypatch, [batch], repairs)
    limits = {f"max_improvement_{name}": limit for name, limit in limits.items()}
    genetic.with_config(**limits)(search)
    assert search.rounds_ended == [reason]
    assert [result["candidate_index"] for result in search.stored] == list(range(len(depths)))
    assert "".join(str(result["improvement_depth"]) for result in search.stored) == depths
    [run] = search.metrics
    assert run["terminal_reason"] == (
        "fork_unavailable" if "unforked" in str(repairs) else "stopped"
    )
    assert run["improvement_round_count"] == int(depths[-1])
    failed = 2 * ("late" in str(repairs)) + ("unforked" in str(repairs))
    assert run["failure_count"] == failed
    assert run["elapsed_simulation_seconds"] == 0.5 * (len(depths) - failed)


REQUIRED = (
    "batch_size process_count candidate_count improvement_round_count terminal_reason "
    "failure_count elapsed_simulation_seconds"
)
ALL = (
    "batch_size process_count candidate_count generated_graph_count unique_graph_count "
    "duplicate_graph_count unique_ratio seed improvement_round_count terminal_reason "
    "failure_count elapsed_simulation_seconds determinism_metadata"
)


def recorder(parameters):
    """Returns what it gets."""
    return eval(f"lambda {parameters.replace(' ', ', ')}: locals()")


def unreadable(**metrics):
    return metrics


unreadable.__signature__ = "none"


@pytest.mark.parametrize(
    ("recorder", "received"),
    [
        (recorder(REQUIRED), REQUIRED),
        (recorder(f"{REQUIRED} * seed"), f"{REQUIRED} seed"),
        (recorder(f"seed=None / * {REQUIRED}"), REQUIRED),
        (lambda **metrics: metrics, ALL),
        (unreadable, ALL),
        (recorder("batch_size"), None),
    ],
)
def test_a_recorder_gets_the_metrics_that_it_takes(recorder, received):
    template = genetic.with_config(batch_size=9)
    given = {
        "process_count": 3,
        "candidate_count": 6,
        "generated_graph_count": 8,
        "unique_graph_count": 6,
        "duplicate_graph_count": 2,
        "improvement_round_count": 1,
        "terminal_reason": None,
        "failure_count": 0,
        "elapsed_simulation_seconds": 2.5,
    }
    context = SimpleNamespace(record_search_run_metrics=recorder)
    if received is None:
        with pytest.raises(TypeError, match="unexpected keyword"):
            genetic._record_search_run_metrics(context, template, **given)
        return
    values = given | {
        "batch_size": 9,
        "unique_ratio": 0.75,
        "seed": template.seed,
        "terminal_reason": "None",
        "determinism_metadata": {
            "seed": template.seed,
            "process_count": 3,
            "tie_semantics": genetic.TIE_SEMANTICS,
        },
    }
    metrics = genetic._record_search_run_metrics(context, template, **given)
    metrics = {name: value for name, value in metrics.items() if value is not None}
    assert list(metrics.items()) == [(name, values[name]) for name in received.split()]
