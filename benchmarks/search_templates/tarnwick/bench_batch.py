"""2,000 candidates without work, in four workers: what a batch adds to each candidate.

Ours has a process that watches over each; the pools of the others stand before the clock starts.
"""

import multiprocessing
import time
from concurrent.futures import ProcessPoolExecutor

from comparison import report
from pebble import ProcessPool

from quillmere.search_templates import tarnwick

CONTEXT = multiprocessing.get_context("fork")
COUNT, WORKERS = 2000, 4


def identity(value):
    return value


def ours():
    """From the first start to the last result."""
    times = []
    results = tarnwick.evaluate_candidate_batch(
        [tarnwick.CandidateEvaluation(i, None) for i in range(COUNT)],
        lambda candidate: candidate.candidate_index,
        config=tarnwick.ProcessEvaluationConfig(
            n_jobs=WORKERS, lifecycle_callback=lambda _: times.append(time.perf_counter())
        ),
    )
    assert [result.payload for result in results] == list(range(COUNT))
    return times[-1] - times[0]


def executor():
    with ProcessPoolExecutor(WORKERS, CONTEXT) as pool:
        list(pool.map(identity, range(100)))
        start = time.perf_counter()
        assert list(pool.map(identity, range(COUNT))) == list(range(COUNT))
        return time.perf_counter() - start


def pebble():
    with ProcessPool(WORKERS, context=CONTEXT) as pool:
        list(pool.map(identity, range(100), timeout=30).result())
        start = time.perf_counter()
        assert list(pool.map(identity, range(COUNT), timeout=30).result()) == list(range(COUNT))
        return time.perf_counter() - start


def run(situation):
    best = [
        min(times)
        for times in zip(*((ours(), executor(), pebble()) for _ in range(5)), strict=False)
    ]
    for name, seconds in ("the host's process pool", best[1]), ("the pool of pebble", best[2]):
        report(f"2,000 candidates in 4 workers, {situation}", best[0], seconds, target=1, name=name)


run("small caller")
resident = b"x" * 2**29
run("512 MB resident")
