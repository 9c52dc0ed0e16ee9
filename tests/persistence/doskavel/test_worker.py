"""The thread that drives the runners, and what its owner learns of it."""

import threading
from unittest.mock import Mock, call

import pytest
from contributor_store import rows
from processes import wait_until
from retained_history import add, add_owner, new_gate, simulation

from quillmere.persistence import belvassor, doskavel

FULL = belvassor.ContributorAdmissionBackpressure("full")
BROKEN = ValueError("broken")


class Scripted(doskavel.ContributorEventBackfillRunner):
    """Gives one answer after another, and the last again and again."""

    def __init__(self, name, calls, *answers):
        self.name, self.calls, self.answers = name, calls, list(answers)

    def run_batch(self):
        self.calls.append(self.name)
        answer = self.answers.pop(0) if len(self.answers) > 1 else self.answers[0]
        if isinstance(answer, threading.Event):
            answer.wait()
        if isinstance(answer, Exception):
            raise answer
        return doskavel.ContributorBackfillBatchResult(0, 0, bool(answer), None)


def start(calls, *answers):
    runners = [Scripted(name, calls, *given) for name, given in zip("abc", answers, strict=True)]
    worker = doskavel.ContributorEventBackfillWorker(runners, interval_seconds=0.001)
    worker.start()
    worker.start()
    return worker


@pytest.mark.parametrize(
    ("second", "calls"),
    [([True], "abc"), ([False, True], "abcabc"), ([FULL, FULL, True], "abababc")],
)
def test_passes_go_on_until_all_are_complete(second, calls):
    seen = []
    worker = start(seen, [True], second, [True])
    worker._thread.join(60)
    assert "".join(seen) == calls
    worker.check_health()
    assert not worker.shutdown_complete
    worker.stop()
    worker._thread = Mock(**{"is_alive.return_value": False})
    worker.stop()
    assert worker._thread.mock_calls == [call.join(timeout=5.0), call.is_alive()]
    assert worker.shutdown_complete


def test_any_other_error_ends_the_thread_and_reaches_the_owner():
    seen = []
    worker = start(seen, [True], [BROKEN], [True])
    worker._thread.join(60)
    assert seen == ["a", "b"]
    checks = (worker.check_health, lambda: worker.check_health(allow_stopped=True), worker.stop)
    for check in checks:
        with pytest.raises(RuntimeError, match="has a fatal background error") as caught:
            check()
        assert caught.value.__cause__ is BROKEN
    assert worker.shutdown_complete


def test_a_stop_waits_for_the_running_batch_only():
    seen, batch = [], threading.Event()
    worker = start(seen, [True], [batch], [True])
    wait_until(lambda: "b" in seen)
    with pytest.raises(TimeoutError, match="contributor event backfill worker did not stop"):
        worker.stop(drain_timeout=0.01)
    assert not worker.shutdown_complete
    batch.set()
    worker.stop(drain_timeout=60)
    assert seen == ["a", "b"]
    worker.check_health()


def test_a_stop_joins_only_what_can_be_joined():
    worker = doskavel.ContributorEventBackfillWorker([])
    worker._thread = threading.Thread()  # there was no room to start it
    worker.stop()
    assert worker.shutdown_complete
    worker._thread = threading.current_thread()
    with pytest.raises(RuntimeError, match="cannot join current thread"):
        worker.stop()


def test_a_thread_that_ends_without_a_reason_is_unhealthy():
    class Silent(doskavel.ContributorEventBackfillWorker):
        def _run(self):
            pass

    worker = Silent([])
    worker.check_health()
    worker.start()
    worker._thread.join(60)
    with pytest.raises(RuntimeError, match="contributor event backfill stopped unexpectedly"):
        worker.check_health()
    worker.stop()


def test_what_a_worker_refuses():
    with pytest.raises(TypeError, match="runners must contain ContributorEventBackfillRunner"):
        doskavel.ContributorEventBackfillWorker([Scripted("a", []), None], interval_seconds=0)
    for interval in (0, -1, float("nan")):  # the host's wait returns at once for the last
        with pytest.raises(ValueError, match="interval_seconds must be positive"):
            doskavel.ContributorEventBackfillWorker([], interval_seconds=interval)


def test_a_full_disk_only_delays(place):
    free = 0
    store = place.open(free_usable_bytes=lambda: free)
    add_owner(store)
    add(store, "sims", *map(simulation, "abc"))
    runners = doskavel.build_default_contributor_backfill_runners(
        repository=store, consent_gate=new_gate()
    )
    refused = threading.Event()

    class Watched(type(runners[0])):
        def run_batch(self):
            try:
                return super().run_batch()
            except belvassor.ContributorAdmissionBackpressure:
                refused.set()
                raise

    runners[0].__class__ = Watched
    worker = doskavel.ContributorEventBackfillWorker(runners, interval_seconds=0.001)
    worker.start()
    assert refused.wait(60)
    worker.check_health()
    assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(0,)]
    free = 10**9
    worker._thread.join(60)
    worker.stop()
    assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(3,)]
