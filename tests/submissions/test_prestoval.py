import signal

import pytest

from quillmere import search_tracking
from quillmere.auth_onboarding import identity
from quillmere.submissions import prestoval
from quillmere.submissions.prestoval import notify_submission_status

SURFACE = "Submission status and notification"
NO_IDENTITY = {
    "reason": "tracker_identity_resolution_failed",
    "scope": "tracker_identity",
    "error_type": "FileNotFoundError",
}


@pytest.fixture
def events(monkeypatch):
    """The metadata of all that is reported."""
    reported = []

    def record(surface, level, *, sub_service, component, metadata):
        assert (surface, sub_service, component) == (SURFACE, "status", "notification")
        assert level == ("error" if "reason" in metadata else ("called", "completed"))
        reported.append(metadata)

    monkeypatch.setattr(prestoval, "log_library_surface_event", record)
    monkeypatch.setattr(prestoval, "log_library_surface_events", record)
    return reported


class Tracker(search_tracking.SearchTracker):
    """Answers, or raises, what a test wants."""

    answer = True
    evidence = None
    closed = 0

    def update_submission_status(self, submission_id, status, **evidence):
        Tracker.evidence = evidence
        if isinstance(self.answer, BaseException):
            raise self.answer
        return self.answer

    def close(self):
        Tracker.closed += 1


@pytest.fixture
def tracker(monkeypatch):
    monkeypatch.setattr(search_tracking, "SearchTracker", Tracker)
    for name in ("answer", "evidence", "closed"):
        monkeypatch.setattr(Tracker, name, getattr(Tracker, name))
    return Tracker


def completed(updated):
    return {"status": "paid", "tracker_updated": updated}


FAILED = {
    "status": "paid",
    "reason": "tracker_update_failed",
    "scope": "tracker_update",
    "error_type": "OSError",
}


@pytest.mark.parametrize("owned", [True, False])
@pytest.mark.parametrize(
    ("answer", "required", "updated", "reported"),
    [
        ("yes", {}, True, [completed(True)]),
        ([], {"require_tracker": True}, False, [completed(False)]),
        (OSError("secret"), {}, False, [FAILED, completed(False)]),
        (OSError("secret"), {"require_tracker": True}, None, []),
        (OSError("secret"), {"require_store": True}, None, []),
        (KeyboardInterrupt(), {}, None, []),
    ],
)
def test_updates(tracker, events, tmp_path, owned, answer, required, updated, reported):
    tracker.answer = answer
    where = {"data_dir": str(tmp_path)} if owned else {"tracker": Tracker(tmp_path)}
    if updated is None:
        with pytest.raises(type(answer)) as error:
            notify_submission_status("s", "paid", **where, **required)
        assert error.value is answer
    else:
        result = notify_submission_status("s", "paid", **where, **required)
        assert list(result.items()) == [("store_updated", False), ("tracker_updated", updated)]
    assert events == [NO_IDENTITY] * owned + reported
    assert tracker.closed == owned


@pytest.mark.parametrize("where", [{}, {"data_dir": __file__}, {"data_dir": ""}])
def test_without_a_tracker(tracker, events, where):
    nothing = {"store_updated": False, "tracker_updated": False}
    assert notify_submission_status("s", "paid", **where) == nothing
    for required in ("require_tracker", "require_store"):
        with pytest.raises(ValueError, match="^submission_status tracker state is required$"):
            notify_submission_status("s", "paid", **where, **{required: True})
    missing = {"status": "paid", "reason": "missing_tracker"}
    assert events == [completed(False), missing, missing]


def test_the_directory_of_the_store_is_the_last_resort(tracker, events, tmp_path):
    assert notify_submission_status("s", "paid", store=Tracker(tmp_path))["tracker_updated"]
    assert tracker.closed == 1


@pytest.mark.parametrize(
    ("status", "given", "forwarded"),
    [
        ("signal_useful", {"payment": {"usdc": 12}}, {"payment_usdc": 12.0, "useful_flag": True}),
        ("strategy_not_useful", {"payment": {"usdc": "12"}}, {"useful_flag": False}),
        ("strategy_not_useful", {"useful_flag": True, "payment": 5}, {"useful_flag": True}),
        ("signal_useful", {"payment": {"usdc": 10**400}}, {"useful_flag": True}),
        ("signal_useful", {"payment": {"usdc": float("inf")}}, {"useful_flag": True}),
        ("signal_found", {"payment_usdc": 0.0, "payment": {"usdc": 1}}, {"payment_usdc": 0.0}),
        ("rejected", {"payment": {}, "is_pnl_mi": 0.5}, {"is_pnl_mi": 0.5}),
    ],
)
def test_evidence(tracker, events, tmp_path, status, given, forwarded):
    notify_submission_status("s", status, tracker=Tracker(tmp_path), **given)
    assert len(tracker.evidence) == 12
    assert {name: v for name, v in tracker.evidence.items() if v is not None} == forwarded


def test_other_statuses_are_refused(tracker, events, tmp_path):
    for status in ("Paid", " paid", None):
        with pytest.raises(ValueError) as error:
            notify_submission_status("s", status, data_dir=str(tmp_path))
        message = str(error.value)
        assert message.startswith("status must be one of ['paid', 'pending', 'queued', 'rejected',")
        assert message.endswith(f"'strategy_useful_transition_failed'], got '{status}'")
        assert events.pop() == {"status": status, "reason": "invalid_status"}
    with pytest.raises(TypeError):
        notify_submission_status("s", [], data_dir=str(tmp_path))
    assert (len(prestoval._TRACKER_VALID_STATUSES), events, tracker.evidence) == (28, [], None)


def test_a_failure_while_another_is_handled_keeps_the_first(tracker, monkeypatch, tmp_path):
    def broken(*args, **kwargs):
        raise RuntimeError("cannot log")

    tracker.answer = OSError("first")
    monkeypatch.setattr(prestoval, "log_library_surface_event", broken)
    with pytest.raises(RuntimeError) as error:
        notify_submission_status("s", "paid", tracker=Tracker(tmp_path))
    assert error.value.__context__ is tracker.answer


@pytest.mark.parametrize("required", [True, False])
def test_an_alarm_is_no_failure_of_the_step_that_it_comes_in(
    tracker, events, monkeypatch, alarm, tmp_path, required
):
    def ring(*_, **evidence):
        signal.raise_signal(signal.SIGALRM)

    with pytest.raises(TimeoutError):
        monkeypatch.setattr(Tracker, "update_submission_status", ring)
        notify_submission_status("s", "paid", tracker=Tracker(tmp_path), require_tracker=required)
    with pytest.raises(TimeoutError):
        monkeypatch.setattr(identity, "resolve_identity_for_data_dir", ring)
        notify_submission_status("s", "paid", data_dir=str(tmp_path), require_tracker=required)
    assert events == []


def test_the_amount_of_a_replaced_reader_is_passed_on_as_it_is(
    tracker, events, monkeypatch, tmp_path
):
    amount = object()
    monkeypatch.setattr(prestoval, "_payment_usdc", lambda payment: amount)
    notify_submission_status("s", "paid", tracker=Tracker(tmp_path))
    assert tracker.evidence["payment_usdc"] is amount
