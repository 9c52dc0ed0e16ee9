"""What searches find reaches the service, whoever is killed on the way."""

import json
import os
import random
import signal
import socket
import time
from contextlib import closing

import pytest
import run_service
from checkpoint_chain import find_faults
from processes import programs
from search_record import rows

from quillmere.persistence.contributor_capture_sources import SCHEMA_VERSION
from quillmere.persistence.contributor_events import prepare_contributor_event
from quillmere.persistence.store import STORE_FILE

ATTACK_SECONDS = float(os.environ.get("ATTACK_SECONDS", 15))


@pytest.fixture
def start():
    with programs() as start:
        yield start


def kill(process):
    process.kill()
    _, errors = process.communicate()
    # It may have ended before, but only well.
    assert process.returncode in (0, -signal.SIGKILL), errors


def event_ids(data_dir):
    """Of every evaluation on record, that of its event."""
    owner = json.loads((data_dir / "identity.json").read_text())
    for (eval_id,) in rows(data_dir, "SELECT eval_id FROM evaluations"):
        event = prepare_contributor_event(
            event_type="evaluation",
            event_schema_version=SCHEMA_VERSION,
            wallet_address=owner["wallet_address"],
            instance_id=owner["instance"],
            occurred_at_utc="",
            source_record_type="signal_evaluation",
            source_record_id=eval_id,
            payload={},
        )
        yield json.loads(event.metadata_bytes)["event_id"]


def confirmed_ids(data_dir):
    checkpoints = rows(
        data_dir,
        "SELECT resolution_evidence_bytes FROM contributor_accepted_checkpoints",
        STORE_FILE,
    )
    for (evidence,) in checkpoints:
        yield from (event["event_id"] for event in json.loads(evidence))
    for (event_id,) in rows(
        data_dir, "SELECT event_id FROM contributor_rejection_proofs", STORE_FILE
    ):
        yield event_id


@pytest.mark.whole_search
def test_a_user_searches_and_delivers_twice(tmp_path, start):
    for number in (1, 2):
        search = start("-m", "local_search", "--workers", 2, "--graphs", 60, "--data-dir", tmp_path)
        assert search.wait(300) == 0
        delivery = start("-m", "local_service", "--data-dir", tmp_path)
        shown, errors = delivery.communicate(timeout=300)
        assert (delivery.returncode, errors) == (0, "")
        ((evaluated,),) = rows(tmp_path, "SELECT COUNT(*) FROM evaluations")
        assert evaluated >= 60 * number
        assert f"\n{evaluated} events delivered: " in shown
        assert shown.endswith(" checkpoints is sound.\nNothing waits.\n")


@pytest.mark.whole_search
def test_nothing_is_lost_or_doubled_whoever_is_killed(tmp_path, start):
    rng = random.Random()
    with closing(socket.create_server(("127.0.0.1", 0))) as listener:
        address = f"http://127.0.0.1:{listener.getsockname()[1]}"
        keys = (f"key {number}" for number in range(1, 10**6))

        def start_service():
            service = start(
                *(run_service.__file__, "service", tmp_path / "service.sqlite3", next(keys)),
                listener.fileno(),
                pass_fds=[listener.fileno()],
            )
            service.root_key = service.stdout.readline().strip()
            return service

        service = start_service()
        root_key = service.root_key

        def start_delivery():
            return start(run_service.__file__, "delivery", tmp_path, address, root_key)

        def start_search(graphs=300):
            return start(
                *("-m", "local_search", "--workers", 2, "--graphs", graphs),
                *("--seed", rng.randrange(1000), "--data-dir", tmp_path),
            )

        running = {start_search: start_search(), start_delivery: start_delivery()}
        running[start_service] = service
        end = time.monotonic() + ATTACK_SECONDS
        while time.monotonic() < end:
            time.sleep(rng.uniform(0, 3))
            victim = rng.choice([*running])
            for program, process in running.items():
                if program is victim or process.poll() is not None:
                    kill(process)
                    running[program] = program()
        for process in running.values():
            kill(process)
        assert start_search(20).wait(300) == 0
        start_service()
        last = start_delivery()
        _, errors = last.communicate(timeout=300)
        assert last.returncode == 0, errors
    evaluated = sorted(event_ids(tmp_path))
    assert evaluated == sorted(confirmed_ids(tmp_path))
    assert find_faults(tmp_path / STORE_FILE) == []
    passed = rows(tmp_path, "SELECT eval_id FROM evaluations WHERE passed ORDER BY eval_id")
    submitted = rows(tmp_path, "SELECT eval_id FROM signals ORDER BY eval_id", "service.sqlite3")
    assert submitted == passed
