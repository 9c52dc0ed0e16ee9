"""What callers hand to a batch evaluation and read from it."""

import dataclasses
import multiprocessing
from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import (
    CandidateEvaluation,
    ProcessEvaluationError,
    ProcessEvaluationResult,
)


def test_records_cross_a_queue_and_come_back_equal():
    queue = multiprocessing.get_context("fork").SimpleQueue()
    for record in (
        CandidateEvaluation(3, {"node": "close"}, {"depth": 2}),
        ProcessEvaluationResult(3, [1.5], 0.25, 4242, 1),
        tarnwick.ProcessEvaluationConfig(n_jobs=2),
    ):
        queue.put(record)
        assert queue.get() == record
        with pytest.raises(dataclasses.FrozenInstanceError):
            record.attempt = 2


def test_what_a_candidate_shows_to_its_worker():
    candidate = CandidateEvaluation(7, "graph", {"a": 1}, parent_only_operations={"secret": 1})
    child = tarnwick._child_candidate_from_payload(candidate.for_child())
    child.metadata["b"] = 2
    assert (child.candidate_index, child.graph, child.parent_only_operations) == (7, "graph", None)
    assert candidate.metadata == {"a": 1}
    assert tarnwick._child_candidate_from_payload(("7", "graph", None)).candidate_index == 7
    other = ["not", "a", "payload"]
    assert tarnwick._child_candidate_from_payload(other) is other


def test_the_error_of_a_batch_tells_reason_and_candidate():
    def error(index=None, **more):
        return ProcessEvaluationError(
            terminal_reason="worker_timeout",
            failure_count=2.0,
            candidate_index=index,
            detail=17,
            **more,
        )

    first, second = error(7), error()
    whole = error("x", terminal_errors=[first, second])
    assert str(first) == "worker_timeout: candidate_index=7; failure_count=2.0; 17"
    assert str(whole) == "worker_timeout: candidate_index='x'; failure_count=2.0; 17"
    assert (first.failure_count, first.detail, first.successful) == (2, "17", False)
    assert (first.terminal_errors, whole.terminal_errors) == ((), (first, second))


def test_a_host_that_cannot_fork_is_refused(monkeypatch):
    assert tarnwick._fork_context() is multiprocessing.get_context("fork")
    host = SimpleNamespace(get_all_start_methods=lambda: ["spawn"])
    monkeypatch.setattr(tarnwick, "multiprocessing", host)
    with pytest.raises(ProcessEvaluationError, match="requires fork semantics") as refusal:
        tarnwick._fork_context()
    assert refusal.value.terminal_reason == tarnwick.TERMINAL_FORK_UNAVAILABLE
