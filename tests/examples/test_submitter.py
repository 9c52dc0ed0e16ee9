"""What the service said last of a signal is on record, whatever it or somebody else said before."""

import itertools
from datetime import UTC, datetime

import pytest
from contributor_store import WALLET
from delivery.connection import Connection
from delivery.submitter import submit_signals
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext
from processes import wait_until
from search_record import rows

SAID = "SELECT status, payment_usdc, useful_flag, rejection_reason FROM submissions"


def status(kind, **evidence):
    return {"status": f"signal_{kind}"} | evidence


USEFUL = status("useful", payment={"usdc": 0.25})


@pytest.mark.parametrize(
    "answers",
    [
        [
            status("is_validating"),
            status("found"),
            status("os_validating"),
            status("data_gap_held"),
        ],
        [status("useful", payment={"usdc": 1000.0})],
        [status("useful")],
        [status("is_rejected", rejection_reason="somebody says so")],
        [status("is_rejected", rejection_reason={"a": 1})],
        [status("is_rejected", rejection_reason=10**400)],
        [status("is_rejected", rejection_reason=[]), status([]), [], None, 1, "signal"],
    ],
)
def test_a_later_answer_corrects_an_earlier_one(tmp_path, service, answers):
    context = RecordingContext(Backtester(make_market(1, days=1, assets=1)), tmp_path)
    context._enqueue_deferred_submission_payload({"eval_id": "signal", "_own": 1})
    said = itertools.chain(answers, itertools.repeat(USEFUL))
    service.submit = lambda body: next(said)
    connection = Connection(service.address, lambda: datetime.now(UTC))
    wait_until(lambda: submit_signals(tmp_path, connection, WALLET) == 0)
    assert rows(tmp_path, SAID) == [("signal_useful", 0.25, 1, None)]


def test_of_a_long_reason_only_the_beginning_is_kept(tmp_path, service):
    context = RecordingContext(Backtester(make_market(1, days=1, assets=1)), tmp_path)
    context._enqueue_deferred_submission_payload({"eval_id": "signal"})
    service.submit = lambda body: status("is_rejected", rejection_reason="known " * 10**6)
    connection = Connection(service.address, lambda: datetime.now(UTC))
    wait_until(lambda: submit_signals(tmp_path, connection, WALLET) == 0)
    ((*_, reason),) = rows(tmp_path, SAID)
    assert reason.startswith("known known ") and len(reason) <= 1000
