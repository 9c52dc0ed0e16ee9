"""What whoever builds an uploader of their own takes over from the example."""

import gzip
import json
import socket

import pytest
from contributor_store import WALLET, capture, event, rows
from delivery.uploader import Uploader

from quillmere.persistence import ambrecott, belvassor

CONFIRMED = (
    "SELECT instance_id, confirmed_sequence FROM contributor_compaction_watermarks ORDER BY 1"
)
ATTEMPTS = "SELECT COUNT(*) FROM contributor_upload_attempts"


@pytest.fixture
def polls(uploader, monkeypatch):
    """The instances that the uploader has asked about; it fails when it goes on without end."""
    polls = []
    follow_up = uploader.follow_up

    def watched(batch):
        polls.append(batch.instance_id)
        assert len(polls) < 50
        follow_up(batch)

    monkeypatch.setattr(uploader, "follow_up", watched)
    return polls


def test_an_undecided_instance_holds_up_no_other(uploader, store, service, clock, polls):
    uploader.max_events = 1
    undecided = range(1, 4)
    service.is_settled = lambda sequence: sequence not in undecided
    capture(store, *(event(number, instance="a") for number in undecided))
    uploader.run_cycle()
    service.is_settled = lambda sequence: polls[-1] == "b"
    say = service.status

    def say_slowly(body):
        clock.seconds += 25
        return say(body)

    service.status = say_slowly
    capture(store, event(1, instance="b"))
    clock.seconds += 1
    uploader.acquire_lease()
    uploader.run_cycle()
    assert polls[3:] == ["a", "a", "a", "b"]
    assert rows(store, CONFIRMED) == [("b", 1)]


def test_a_backlog_goes_fast_after_a_pause(uploader, store, service, clock):
    """Parts that were sent one by one meanwhile wait for each other's turn."""
    uploader.max_events = 1
    service.is_settled = lambda sequence: clock.seconds > 8

    def go_on(seconds):
        end = clock.seconds + seconds
        while clock.seconds < end and rows(store, "SELECT 1 FROM contributor_events"):
            uploader.acquire_lease()
            uploader.run_cycle()
            clock.seconds += 0.1

    for number in range(4):
        capture(store, event(number))
        go_on(1.6)
    capture(store, *map(event, range(4, 30)))
    go_on(15)
    assert rows(store, CONFIRMED) == [("one", 30)]


def test_a_service_that_is_away_is_asked_less_and_less(uploader, store, service, clock):
    capture(store, *map(event, range(100)))
    address = uploader.connection.address
    with socket.socket() as deaf:
        deaf.bind(("127.0.0.1", 0))  # or another test's service could take its port
        uploader.connection.address = f"http://127.0.0.1:{deaf.getsockname()[1]}"
        for _ in range(500):
            clock.seconds += 7
            uploader.acquire_lease()
            uploader.run_cycle()
    assert rows(store, ATTEMPTS)[0][0] < 100

    uploader.connection.address = address
    for _ in range(3):
        clock.seconds += 105
        uploader.acquire_lease()
        uploader.run_cycle()
    assert rows(store, CONFIRMED) == [("one", 100)]


def test_a_batch_that_the_service_cannot_take_holds_up_no_other(uploader, store, service, clock):
    def refuse_the_first(envelopes):
        if b'"instance_sequence":1,' in envelopes[0]:
            raise ValueError
        return ["durably_queued"] * len(envelopes)

    service.take = refuse_the_first
    uploader.max_events = 1
    capture(store, *map(event, range(5)))
    for _ in range(10):
        clock.seconds += 1
        uploader.run_cycle()
    assert {sequence for *_, sequence in service.held} == {2, 3, 4, 5}


@pytest.mark.parametrize("path, read", [("upload", gzip.decompress), ("status", bytes)])
def test_what_the_service_never_answers_holds_up_no_other_lane(
    uploader, store, service, clock, path, read, monkeypatch
):
    """However much of it there is, and whoever else has something to send."""
    wallets = "0x" + "00" * 20, WALLET
    monkeypatch.setattr(belvassor, "original_wallet_lanes", lambda store: wallets)
    answer = getattr(service, path)

    def answer_for_one_lane(body):
        if b'"c"' not in read(body):
            raise ValueError
        return answer(body)

    setattr(service, path, answer_for_one_lane)
    uploader.max_events = 1
    for instance in "abc":
        capture(store, *(event(number, instance=instance) for number in range(6)))
    while rows(store, CONFIRMED) != [("c", 6)]:
        assert clock.seconds < 3600
        clock.seconds += 5
        uploader.acquire_lease()
        uploader.run_cycle()


def test_an_uploader_without_the_lease_says_so(uploader, store, service, clock):
    capture(store, event(1))
    other = Uploader(store, "directory", service.address, clock)
    assert other.acquire_lease() is None
    with pytest.raises(RuntimeError, match="no longer current"):
        other.run_cycle()

    holds_lease = uploader.holds_lease

    def hold_for_the_last_time():
        held = holds_lease()
        clock.seconds += 100
        other.acquire_lease()
        return held

    uploader.holds_lease = hold_for_the_last_time
    uploader.run_cycle()
    assert service.received == []
    other.run_cycle()
    assert rows(store, CONFIRMED) == [("one", 1)]


def test_another_uploader_asks_again_about_what_was_set_aside(uploader, store, service, clock):
    service.signing.set_key("a")
    service.signing.publish()
    other = Uploader(store, "directory", service.address, clock)

    def take_turn(uploader):
        uploader.end_former_lease()
        uploader.acquire_lease()
        uploader.run_cycle()
        clock.seconds += 10

    take_turn(other)  # from now on it knows the keys, and nothing is set aside
    capture(store, event(1))
    say = service.status
    service.status = lambda body: {}
    take_turn(uploader)
    service.status = say
    take_turn(other)
    take_turn(other)
    assert rows(store, CONFIRMED) == [("one", 1)]


def forged_rejection(answer):
    proof = {"receipt": {}, "replacement_attestation": None}
    for item in answer["items"]:
        del item["canonical_generation"]
        item |= {
            "delivery_status": "signed_rejected",
            "rejection_receipt_id": "r",
            "rejection_proof": proof,
        }
    return answer


@pytest.mark.parametrize("alter", [lambda answer: {}, forged_rejection])
def test_an_altered_answer_of_a_service_without_keys(uploader, store, service, clock, alter):
    """What was set aside would come back with new keys only."""
    service.manifests = lambda body: []
    answers = [alter]
    say = service.status
    service.status = lambda body: (answers.pop() if answers else dict)(say(body))
    capture(store, event(1))
    for _ in range(3):
        uploader.run_cycle()
        clock.seconds += 1
    assert answers == [] and rows(store, "SELECT * FROM contributor_events") == []


def test_keys_that_cannot_be_believed_are_asked_for_now_and_then(
    uploader, service, clock, monkeypatch
):
    monkeypatch.setattr(ambrecott, "RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL", "")
    service.signing.set_key("a")
    service.signing.publish()
    asked = []
    answer = service.manifests
    service.manifests = lambda body: asked.append(body) or answer(body)
    for _ in range(30):
        uploader.run_cycle()
        clock.seconds += 1
    assert len(asked) == 3


def test_an_attestation_without_sense_holds_up_no_other(
    uploader, store, service, clock, monkeypatch
):
    service.signing.set_key("a")
    service.signing.publish()
    service.rejecting_key = lambda sequence: "a"
    capture(store, *map(event, range(5)))
    uploader.run_cycle()
    service.signing.set_key("a", "revoked")
    service.signing.set_key("b")
    service.signing.publish()
    request = uploader.request
    asked = []

    def request_with_one_deep_attestation(path, body):
        if path == "attestation":
            asked.append(body)
            if body == asked[0]:
                return json.loads('{"more": ' + "[" * 1200 + "]" * 1200 + "}")
        return request(path, body)

    monkeypatch.setattr(uploader, "request", request_with_one_deep_attestation)
    installed = []
    install = uploader.install
    monkeypatch.setattr(uploader, "install", lambda *keys: installed.append(install(*keys)))
    for _ in range(3):
        clock.seconds += 10
        uploader.acquire_lease()
        uploader.run_cycle()
    states = "SELECT trust_state FROM contributor_rejection_proofs ORDER BY 1"
    assert rows(store, states) == [("quarantined",)] + [("verified",)] * 4
    assert len(installed) == 1  # each time verifies all that was ever rejected
