"""Worker processes for tests: whatever a test does, its workers are gone afterwards."""

import multiprocessing
from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick

CONTEXT = multiprocessing.get_context("fork")


@pytest.fixture
def start_worker():
    """Start a worker process that evaluates candidates with ``simulate``, on queues of its own."""
    processes = []

    def start(simulate, *, jobs=None, timeout=30.0, priority="normal"):
        jobs = jobs or CONTEXT.Queue()
        answers, starts = CONTEXT.Queue(), CONTEXT.SimpleQueue()
        process = CONTEXT.Process(
            target=tarnwick._worker_entry, args=(jobs, answers, simulate, timeout, starts, priority)
        )
        process.start()
        processes.append(process)
        return SimpleNamespace(process=process, jobs=jobs, answers=answers, starts=starts)

    yield start
    for process in processes:
        process.kill()
        process.join()
