"""Killed processes, lost servers, many writers: what a producer was told stays true."""

import os
import random
import signal
import subprocess
import sys
import threading
from itertools import count
from multiprocessing import get_context

import psycopg
import pytest
from contributor_store import capture, event, open_store, rows
from processes import alive, children, in_child, wait_until

pytestmark = pytest.mark.whole_search
fork = get_context("fork")


class Journal:
    """Lines that threads of several processes write down, each whole and at once."""

    def __init__(self, path):
        self.path = path
        path.touch()

    def write(self, *words):
        with open(self.path, "ab", buffering=0) as file:
            file.write((" ".join(map(str, words)) + "\n").encode())

    def read(self):
        return [line.split() for line in self.path.read_text().splitlines()]


def run_threads(work, number_of_threads):
    threads = [threading.Thread(target=work, args=(number,)) for number in range(number_of_threads)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()


def stored_numbers(store):
    """Each record's number in the one lane, which must read 1 … n; each event waits for upload."""
    stored = dict(rows(store, "SELECT source_record_id, instance_sequence FROM contributor_events"))
    assert sorted(stored.values()) == list(range(1, len(stored) + 1))
    waiting = rows(
        store,
        "SELECT COUNT(*) FROM contributor_event_outbox"
        " JOIN contributor_events USING (event_id) WHERE state = 'pending'",
    )
    assert waiting == [(len(stored),)]
    assert rows(store, "SELECT COUNT(*) FROM contributor_event_outbox") == waiting
    return stored


def test_nothing_acknowledged_is_lost(tmp_path):
    journal = Journal(tmp_path / "journal")

    def capture_without_end(life):
        store = open_store(tmp_path)

        def work(thread):
            number = 0
            while True:
                record = f"{life}-{thread}-{number}"
                journal.write(record, *capture(store, event(record)).instance_sequences)
                number += 1

        run_threads(work, 8)

    chance = random.Random(1)
    for life in range(20):
        process = fork.Process(target=capture_without_end, args=(life,))
        process.start()
        enough = journal.path.stat().st_size + chance.randrange(1, 3000)
        wait_until(lambda enough=enough: journal.path.stat().st_size >= enough, 60)
        process.kill()
        process.join()

    store = open_store(tmp_path)
    stored = stored_numbers(store)
    acknowledged = {record: int(number) for record, number in journal.read()}
    assert acknowledged.items() <= stored.items()
    records = list(acknowledged)
    for start in range(0, len(records), 500):
        batch = records[start : start + 500]
        numbers = capture(store, *map(event, batch)).instance_sequences
        assert numbers == tuple(map(acknowledged.get, batch))
    assert stored_numbers(store) == stored
    store.close()


def test_interrupts_around_forks_lose_nothing(tmp_path):
    journal = Journal(tmp_path / "journal")
    stop = tmp_path / "stop"

    def record(store, name):
        journal.write(name, *capture(store, event(name)).instance_sequences)

    def record_from_child(name):
        store = open_store(tmp_path)
        record(store, name)
        store.close()

    def capture_and_fork():
        store = open_store(tmp_path)
        threading.Thread(
            target=lambda: [record(store, f"thread-{number}") for number in count()], daemon=True
        ).start()
        numbers = count()
        interrupted = False
        while True:
            try:
                if interrupted:  # in the `except` block, the next one could break off the writing
                    journal.write("interrupted")
                    interrupted = False
                while not stop.exists():
                    number = next(numbers)
                    record(store, f"parent-{number}")
                    assert in_child(lambda number=number: record_from_child(f"child-{number}")) == 0
                break
            except KeyboardInterrupt:
                interrupted = True
        wait_until(lambda: not any(map(alive, children())), 60)

    def times_interrupted():
        return sum(line == ["interrupted"] for line in journal.read())

    process = fork.Process(target=capture_and_fork)
    process.start()
    wait_until(lambda: len(journal.read()) > 10, 60)
    chance = random.Random(1)
    dropped = 0  # one in a thousand comes where the interpreter itself drops it
    for _ in range(60):
        before = times_interrupted()
        enough = journal.path.stat().st_size + chance.randrange(100)
        wait_until(lambda enough=enough: journal.path.stat().st_size >= enough, 60)
        os.kill(process.pid, signal.SIGINT)
        try:
            wait_until(lambda before=before: times_interrupted() > before, 10)
        except AssertionError:
            dropped += 1
            assert dropped < 3
    stop.touch()
    process.join(60)
    assert process.exitcode == 0

    store = open_store(tmp_path)
    told = {line[0]: int(line[1]) for line in journal.read() if len(line) == 2}
    assert told.items() <= stored_numbers(store).items()
    store.close()


class Refusal(Exception):
    """Raised by every fifth bundle, after it has written a row."""


def test_many_writers_share_a_lane(tmp_path, database):
    journal = Journal(tmp_path / "journal")

    def write_and_refuse(record):
        def mutation(cursor):
            cursor.execute("INSERT INTO authors VALUES (%s, 'w')", (record,))
            raise Refusal(record)

        return mutation

    def work(store, writer):
        for number in range(40):
            record = f"{writer}-{number}"
            refused = number % 5 == 4
            options = {"mutation": write_and_refuse(record)} if refused else {}
            while True:
                try:
                    numbers = capture(store, event(record), **options).instance_sequences
                    journal.write("stored", record, *numbers)
                except Refusal as error:
                    journal.write("refused" if refused else "mistaken", *error.args)
                except psycopg.Error:
                    journal.write("lost", record)
                    continue  # trying again is always safe
                break

    def write(process):
        store = open_store(tmp_path / str(process), database)
        run_threads(lambda thread: work(store, f"{process}-{thread}"), 4)

    processes = [fork.Process(target=write, args=(number,)) for number in range(8)]
    for process in processes:
        process.start()
    with psycopg.connect(database) as connection:
        wait_until(lambda: len(journal.read()) > 100, 60)
        connection.execute(
            "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE pid <> pg_backend_pid()"
            " AND datname = current_database() AND backend_type = 'client backend' LIMIT 1"
        )
    for process in processes:
        process.join(60)
    assert [process.exitcode for process in processes] == [0] * 8

    told = journal.read()
    store = open_store(tmp_path / "own", database)
    stored = stored_numbers(store)
    assert {row[1]: int(row[2]) for row in told if row[0] == "stored"} == stored
    assert len(stored) == 8 * 4 * 32
    assert {row[0] for row in told} - {"lost"} == {"stored", "refused"}
    assert sum(row[0] == "refused" for row in told) == 8 * 4 * 8
    assert rows(store, "SELECT id FROM authors") == []
    store.close()


LEAVE = """
import sys
from contributor_store import capture, event, open_store
from processes import leave_from_many

def leave(number):
    store = open_store(sys.argv[1])
    capture(store, event(number))

leave_from_many(100, leave)  # with the writer's thread alive
"""


def test_processes_end_cleanly_without_closing_their_store(tmp_path):
    environment = os.environ | {"PYTHONPATH": os.pathsep.join(sys.path)}
    subprocess.run([sys.executable, "-c", LEAVE, tmp_path], check=True, env=environment)
    store = open_store(tmp_path)
    assert len(stored_numbers(store)) == 100
    store.close()
