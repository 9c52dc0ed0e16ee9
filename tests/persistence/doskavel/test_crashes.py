"""Killed and leaving processes: every retained row ends up in the stream once."""

import os
import random
import signal
import subprocess
import sys
from collections import defaultdict
from multiprocessing import get_context

import pytest
from contributor_store import capture, open_store, rows
from processes import wait_until
from retained_history import add, add_owner, evaluation, new_gate, simulation

from quillmere.persistence import doskavel

pytestmark = pytest.mark.whole_search

BEFORE, AFTER = 1.7e9, 1.8e9
ENDS = {"complete": "completed", "completed": "completed", "error": "failed", "failed": "failed"}
STATES = ["created", "queued", "running", "pending", "cancelled", *ENDS]
PRODUCTS = ("signal", "strategy")

# One statement sees one moment: a server may still be finishing what a killed client began.
OUTCOMES = """
SELECT source_family AS family, source_record_id AS id, reason_code AS outcome
  FROM contributor_backfill_skips
UNION ALL SELECT source_record_type || 's', source_record_id, event_type FROM contributor_events
UNION ALL SELECT source_family, last_source_sort_key, 'checkpoint'
  FROM contributor_backfill_checkpoints"""


def build(store):
    return doskavel.build_default_contributor_backfill_runners(
        repository=store, consent_gate=new_gate(), batch_size=50
    )


def backfill(*arguments):
    store = open_store(*arguments)
    worker = doskavel.ContributorEventBackfillWorker(build(store))
    worker.start()
    worker._thread.join()
    worker.stop()
    store.close()


def fill(store, chance, simulations, evaluations):
    """Rows of all kinds, some captured live; what each must become, and what is there already."""
    add_owner(store)
    expected = defaultdict(dict)

    def new_key(family, *outcomes):
        key = f"{chance.getrandbits(64):016x}"
        time = chance.choice([BEFORE, AFTER, AFTER])
        expected[family][key] = list(outcomes) if time == AFTER else ["before_consent"]
        return key, time

    def new_simulation():
        status = chance.choice(STATES)
        state = ENDS.get(status, "queued" if status == "pending" else status)
        key, time = new_key("simulations", f"simulation_{state}")
        return simulation(key, status=status, created_at=time, completed_at=time)

    add(store, "sims", *(new_simulation() for _ in range(simulations)))
    submitted = []
    for product in PRODUCTS:
        found = []
        for number in range(evaluations):
            outcomes = ["evaluation", "evaluation_submitted"][: chance.randrange(1, 3)]
            key, time = new_key(f"{product}_evaluations", *outcomes)
            found.append(evaluation(key, number, timestamp=time))
            if len(outcomes) == 2:
                submitted.append((product, key))
        add(store, f"{product}_evaluations", *found)

    live = defaultdict(dict)
    for runner in build(store):
        for record in runner.load_records(None, simulations + evaluations):
            key = record.source_sort_key
            if expected[runner.source_family][key] != ["before_consent"] and chance.random() < 0.3:
                capture(store, *record.prepared_events)
                live[runner.source_family][key] = expected[runner.source_family][key][:1]

    def submit(cursor, dialect):
        for product, key in submitted:
            cursor.execute(
                f"UPDATE {product}_evaluations SET submitted = 1"
                f" WHERE contributor_source_id = '{key}'"
            )

    store._run_contributor_transaction(submit)
    return expected, live


def outcomes_of(store):
    """What has become of each record, and how far each family is."""
    found = defaultdict(lambda: defaultdict(list))
    reached = defaultdict(str)
    for family, key, outcome in sorted(rows(store, OUTCOMES)):
        if outcome == "checkpoint":
            reached[family] = key
        else:
            found[family][key].append(outcome)
    return found, reached


def everything(store):
    tables = ("events", "event_outbox", "event_sequences", "backfill_checkpoints", "backfill_skips")
    return [sorted(rows(store, f"SELECT * FROM contributor_{table}")) for table in tables]


def test_nothing_is_missed_or_doubled_through_any_number_of_kills(place):
    store = place.open()
    chance = random.Random(1)
    expected, live = fill(store, chance, *((400, 60) if store.dialect == "sqlite" else (300, 40)))

    def count():
        return len(rows(store, OUTCOMES))

    kills = 0
    while True:
        process = get_context("fork").Process(target=backfill, args=place.arguments)
        enough = count() + chance.randrange(1, 81)
        process.start()
        wait_until(
            lambda enough=enough, child=process: count() >= enough or child.exitcode is not None, 60
        )
        process.kill()
        process.join()
        assert process.exitcode in (0, -signal.SIGKILL)
        found, reached = outcomes_of(store)
        for family, records in expected.items():
            for key, outcomes in records.items():
                done = outcomes if key <= reached[family] else live[family].get(key, [])
                assert found[family][key] == done, (family, key, reached[family])
        if process.exitcode == 0:
            break
        kills += 1
    assert kills > 0

    assert all(reached[family] == max(records) for family, records in expected.items())
    numbers = rows(store, "SELECT instance_sequence FROM contributor_events ORDER BY 1")
    assert numbers == [(number,) for number in range(1, len(numbers) + 1)]
    before = everything(store)
    backfill(*place.arguments)
    assert everything(store) == before


LEAVE = """
import sys, threading
from contributor_store import open_store
from processes import leave_from_many
from retained_history import add, add_owner, new_gate, simulation
from quillmere.persistence import doskavel
from quillmere.persistence.contributor_event_consent import ContributorEventConsentGate

class Gate(ContributorEventConsentGate):
    busy = threading.Event()

    def upload_enabled(self):
        if not self.uploads:
            self.busy.set()
        return self.uploads

    def backfill_eligibility(self, **record):
        self.busy.set()  # the capture comes next
        return super().backfill_eligibility(**record)

def leave(number):
    store = open_store(f"{sys.argv[1]}/{number}")
    add_owner(store)
    add(store, "sims", *(simulation(f"{key:03}") for key in range(200)))
    gate = Gate(new_gate().consent, uploads=number % 2 == 0)
    runners = doskavel.build_default_contributor_backfill_runners(
        repository=store, consent_gate=gate
    )
    doskavel.ContributorEventBackfillWorker(runners, interval_seconds=0.001).start()
    assert gate.busy.wait(60)

leave_from_many(100, leave)  # with the worker's thread alive
"""


def test_processes_end_cleanly_without_stopping_their_worker(tmp_path):
    environment = os.environ | {"PYTHONPATH": os.pathsep.join(sys.path)}
    subprocess.run([sys.executable, "-c", LEAVE, tmp_path], check=True, env=environment)
