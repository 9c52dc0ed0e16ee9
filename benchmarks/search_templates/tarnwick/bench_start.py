"""Four candidates without work on four new workers, from the call to its return, with the workers gone."""

import multiprocessing
from concurrent.futures import ProcessPoolExecutor
from unittest import mock

from comparison import compare

from quillmere.search_templates import tarnwick

CONTEXT = multiprocessing.get_context("fork")


def identity(value):
    return value


def batch():
    results = tarnwick.evaluate_candidate_batch(
        [tarnwick.CandidateEvaluation(i, None) for i in range(4)],
        lambda candidate: candidate.candidate_index,
        config=tarnwick.ProcessEvaluationConfig(n_jobs=4),
    )
    return [result.payload for result in results]


def batch_with_interpreted_anchors():
    program = tarnwick._select_process_group_anchor_program()
    with mock.patch.object(tarnwick, "_select_process_group_anchor_program", lambda: program):
        return batch()


def executor():
    """It proves nothing about what it leaves."""
    with ProcessPoolExecutor(4, CONTEXT) as pool:
        return list(pool.map(identity, range(4)))


for other, name, target in [
    (batch_with_interpreted_anchors, "with anchors that the interpreter runs", 1.5),
    (executor, "the host's process pool", 0.5),
]:
    compare("4 candidates on 4 new workers", batch, other, target=target, name=name, rounds=20)
