"""Worker processes for tests: whatever a test does, its workers are gone afterwards."""

import multiprocessing
import os
import signal
from contextlib import suppress
from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import CandidateEvaluation, ProcessEvaluationConfig

CONTEXT = multiprocessing.get_context("fork")


@pytest.fixture
def own_worker():
    """Make an owned worker that runs a function; the test starts it."""
    workers = []

    def own(target, *args):
        process = CONTEXT.Process(target=target, args=args)
        workers.append(tarnwick._OwnedWorkerProcess(process, CONTEXT))
        return workers[-1]

    yield own
    for worker in workers:
        authority = worker._cleanup_authority
        if worker.pid is None or authority.process_closed:
            continue
        with suppress(ProcessLookupError):
            os.killpg(worker.pid, signal.SIGKILL)
        worker.join()
        if authority.anchor_process:
            authority.anchor_process.join()


@pytest.fixture
def start_worker(own_worker):
    """Start a worker process that evaluates candidates with ``simulate``, on queues of its own."""
    plain = []

    def start(simulate, *, jobs=None, answers=None, timeout=30.0, priority="normal", owned=False):
        jobs = jobs or CONTEXT.Queue()
        answers, starts = answers or CONTEXT.SimpleQueue(), CONTEXT.SimpleQueue()
        arguments = (jobs, answers, simulate, timeout, starts, priority)
        if owned:
            process = own_worker(tarnwick._worker_entry, *arguments)
        else:
            process = CONTEXT.Process(target=tarnwick._worker_entry, args=arguments)
            plain.append(process)
        process.start()
        return SimpleNamespace(process=process, jobs=jobs, answers=answers, starts=starts)

    yield start
    for process in plain:
        process.kill()
        process.join()


@pytest.fixture
def evaluate():
    """Evaluate a batch with one candidate for each graph, numbered from 100."""

    def run(graphs, simulate, **settings):
        candidates = [CandidateEvaluation(100 + i, graph) for i, graph in enumerate(graphs)]
        config = ProcessEvaluationConfig(**settings)
        return tarnwick.evaluate_candidate_batch(candidates, simulate, config=config)

    return run


@pytest.fixture
def first_time(tmp_path):
    """Whether nobody has asked for this key yet, in any process."""

    def ask(key):
        try:
            (tmp_path / str(key)).touch(exist_ok=False)
        except FileExistsError:
            return False
        return True

    return ask
