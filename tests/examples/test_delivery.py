"""What searches find reaches the service, whoever is killed on the way."""

import json
import os
import random
import select
import shutil
import signal
import socket
import threading
import time
from collections import Counter
from contextlib import closing, suppress
from types import SimpleNamespace

import pytest
import run_service
from attempts import create
from contributor_store import WALLET, capture, event
from delivery.checkpoint_chain import find_faults
from delivery.deliver import deliver
from delivery.events import CONSENT, CONSENT_FILE, agree
from delivery.report import Report
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext
from processes import programs
from retained_history import add, add_owner, evaluation
from search_record import rows

from quillmere.persistence.contributor_capture_sources import SCHEMA_VERSION
from quillmere.persistence.contributor_events import prepare_contributor_event
from quillmere.persistence.store import STORE_FILE, Store
from quillmere.search_templates import genetic
from quillmere.search_tracking import SearchTracker
from quillmere.submissions.prestoval import notify_submission_status

GRAPH = '{"type": "feature", "node": "volume"}'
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


def empty_event(eval_id, wallet, instance):
    """Under the id of an evaluation's own."""
    return prepare_contributor_event(
        event_type="evaluation",
        event_schema_version=SCHEMA_VERSION,
        wallet_address=wallet,
        instance_id=instance,
        occurred_at_utc="2026-01-01T00:00:00.000000Z",
        source_record_type="signal_evaluation",
        source_record_id=eval_id,
        payload={},
    )


def event_ids(data_dir):
    """Of every evaluation on record, that of its event."""
    lanes = "SELECT contributor_source_id, author_id, instance_id FROM signal_evaluations"
    owners = {eval_id: owner for eval_id, *owner in rows(data_dir, lanes, STORE_FILE)}
    for (eval_id,) in rows(data_dir, "SELECT eval_id FROM evaluations"):
        yield json.loads(empty_event(eval_id, *owners[eval_id]).metadata_bytes)["event_id"]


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
    delivered = submitted = 0
    for number in (1, 2):
        search = start("-m", "local_search", "--workers", 2, "--graphs", 60, "--data-dir", tmp_path)
        assert search.wait(300) == 0
        delivery = start("-m", "local_service", "--data-dir", tmp_path)
        shown, errors = delivery.communicate(timeout=300)
        assert (delivery.returncode, errors) == (0, "")
        ((evaluated,),) = rows(tmp_path, "SELECT COUNT(*) FROM evaluations")
        assert evaluated >= 60 * number
        assert f"\n{evaluated - delivered} events delivered: " in shown
        passed = rows(tmp_path, "SELECT eval_id FROM evaluations WHERE passed")
        shown_now = {eval_id for (eval_id,) in passed if f"  {eval_id}  " in shown}
        assert f"{len(passed) - submitted} signals submitted" in shown
        assert len(shown_now) == min(len(passed) - submitted, 10)
        assert "nobody is paid" in shown and "USDC" not in shown
        assert shown.endswith("The chain of checkpoints is sound.\nNothing waits.\n")
        delivered, submitted = evaluated, len(passed)
    found, _ = start("-m", "local_search", "--found", "--data-dir", tmp_path).communicate()
    assert {(line.split()[0],) for line in found.splitlines()} == set(passed)


def evaluate(data_dir, feature):
    backtester = Backtester(make_market(1, days=1, assets=5), thresholds={"turnover_max": 2.0})
    context = RecordingContext(backtester, data_dir)
    graph = {"type": "feature", "node": feature, "children": []}
    genetic._submit_submittable_candidates(
        context, genetic._evaluate_candidate_batch(context, [graph])
    )


def test_signals_need_not_wait_for_events(tmp_path, service):
    evaluate(tmp_path, "volume")
    events = []
    submit = service.submit

    def watched(body):
        events.extend(rows(tmp_path, "SELECT COUNT(*) FROM contributor_events", STORE_FILE))
        return submit(body)

    service.submit = watched
    assert bring(tmp_path, service)
    assert events[0] == (0,)
    assert len(service.held) == 1


def test_consent_is_shown_before_anything_leaves(tmp_path, start, monkeypatch):
    monkeypatch.delenv("PYTHONUNBUFFERED", raising=False)
    evaluate(tmp_path, "volume")
    with SearchTracker(tmp_path).transaction():  # a delivery waits for it
        delivery = start("-m", "local_service", "--data-dir", tmp_path)
        assert select.select([delivery.stdout], [], [], 30)[0]
        assert delivery.stdout.readline().startswith("With this you agree")


def test_a_delivery_makes_no_temporary_files(tmp_path, start, monkeypatch):
    """In a container, say, where nothing but the data directory can be written."""
    evaluate(tmp_path, "volume")
    unusable = tmp_path.joinpath(*["x" * 200] * 3)  # too long a name for SQLite
    unusable.mkdir(parents=True)
    monkeypatch.setenv("SQLITE_TMPDIR", str(unusable))
    shown, errors = start("-m", "local_service", "--data-dir", tmp_path).communicate(timeout=60)
    assert (errors, shown.splitlines()[-1:]) == ("", ["Nothing waits."])


@pytest.mark.parametrize("answer", [{"status": "fine"}, None, ValueError("no such path")])
def test_a_service_that_cannot_be_understood_is_named_once(tmp_path, service, caplog, answer):
    evaluate(tmp_path, "volume")
    asked = Counter()
    stop = threading.Event()

    def answer_to(path):
        def answer_anything(body):
            asked[path] += 1
            if min(asked["submit"], asked["upload"]) > 2:
                stop.set()
            if isinstance(answer, Exception):
                raise answer
            return answer

        return answer_anything

    service.submit, service.upload = answer_to("submit"), answer_to("upload")
    assert not bring(tmp_path, service, stop)
    status = 500 if isinstance(answer, Exception) else 200
    named = [record.getMessage() for record in caplog.records if record.name == "root"]
    for path in asked:
        assert len([line for line in named if line.startswith(f"{path}: ")]) == 1
    assert all(f"with status {status}: " in line for line in named)


def bring(data_dir, service, stop=None):
    agree(data_dir)
    return deliver(data_dir, service.address, stop or threading.Event(), lambda text: None)


@pytest.mark.parametrize("when", ["searched", "numbered", "delivered"])
def test_a_data_directory_that_was_copied(tmp_path, service, when):
    """What each evaluates from then on is delivered once, and no number is used twice."""
    original, copy = tmp_path / "original", tmp_path / "copy"
    evaluate(original, "volume")
    if when == "numbered":
        stop = threading.Event()
        service.next_answers.append(lambda words: stop.set())  # and no answer
        assert not bring(original, service, stop)
    if when == "delivered":
        assert bring(original, service)
    shutil.copytree(original, copy)
    for data_dir, features in (original, "money"), (copy, "return high"), (original, "close"):
        for feature in features.split():
            evaluate(data_dir, feature)
        assert bring(data_dir, service)
    # What nobody had numbered, each has taken for its own.
    assert len(service.held) == 4 + (2 if when == "searched" else 1)


def test_a_disk_without_room_holds_up_only_new_events(tmp_path, service, monkeypatch):
    with closing(Store(tmp_path)) as store:
        capture(store, event("a"))
    evaluate(tmp_path, "volume")
    with monkeypatch.context() as patch, pytest.raises(RuntimeError, match="MB of free space"):
        patch.setattr("shutil.disk_usage", lambda folder: SimpleNamespace(free=2**20))
        bring(tmp_path, service)
    assert len(service.held) == 1
    assert bring(tmp_path, service)
    assert len(service.held) == 2


def test_what_earlier_versions_have_numbered_twice_holds_up_nothing(tmp_path, service, caplog):
    original, copy = tmp_path / "original", tmp_path / "copy"
    for data_dir in original, copy:
        with closing(Store(data_dir)) as store:
            capture(store, event(data_dir.name))
        evaluate(data_dir, "volume")
    assert bring(original, service)
    assert not bring(copy, service)
    assert len(service.held) == 3
    assert "another event 1 of instance one" in caplog.text


def test_nothing_is_sent_before_the_contributor_agrees(tmp_path, service):
    evaluate(tmp_path, "volume")
    with pytest.raises(RuntimeError, match=f"{CONSENT_FILE} has to say what was agreed to"):
        deliver(tmp_path, service.address, threading.Event(), lambda text: None)
    assert not service.held
    assert bring(tmp_path, service)


def test_a_former_consent_is_named(tmp_path, service):
    """Until it is back, nothing becomes an event."""
    own = CONSENT | {"effective_at_utc": "2100-01-01T00:00:00Z"}
    (tmp_path / CONSENT_FILE).write_text(json.dumps(own))
    evaluate(tmp_path, "volume")
    assert bring(tmp_path, service)
    (tmp_path / CONSENT_FILE).unlink()
    for _ in range(2):
        with pytest.raises(RuntimeError, match=rf"{CONSENT_FILE} .*{own['effective_at_utc']}"):
            bring(tmp_path, service)
    (tmp_path / CONSENT_FILE).write_text(json.dumps(own))
    assert bring(tmp_path, service)
    assert not service.held


def test_many_earlier_evaluations_wait_for_the_disk_only_now_and_then(
    tmp_path, service, monkeypatch
):
    context = RecordingContext(Backtester(make_market(1, days=1, assets=1)), tmp_path)
    with context._tracker.transaction():
        for number in range(300):
            context._insert("evaluations", eval_id=f"{number}", graph_json=GRAPH, passed=False)
    with closing(Store(tmp_path)) as store:  # as an earlier version has left it
        add_owner(store)
        earlier = (evaluation(f"stored {number}", number) for number in range(300))
        add(store, "signal_evaluations", *earlier)
    commits, run = [], Store._run

    def counted(store, operation, begin):
        commits.append(begin)
        return run(store, operation, begin)

    monkeypatch.setattr(Store, "_run", counted)
    uploaded = []
    service.next_answers.append(lambda words: uploaded.append(len(list(filter(None, commits)))))
    assert bring(tmp_path, service)
    assert len(service.held) == 600
    assert uploaded[0] < 50


def test_an_earlier_evaluation_that_cannot_become_an_event_holds_up_no_other(
    tmp_path, service, caplog
):
    RecordingContext(Backtester(make_market(1, days=1, assets=1)), tmp_path)
    with closing(Store(tmp_path)) as store:
        add_owner(store)
        add(store, "signal_evaluations", *(evaluation(f"{n}", n) for n in range(3)))
        capture(store, empty_event("1", WALLET, "one"))
    assert bring(tmp_path, service)
    assert len(service.held) == 3
    assert "an earlier evaluation has become no event" in caplog.text


def test_a_delivery_that_waits_lets_the_disk_rest(tmp_path, service, monkeypatch):
    """Its rounds write: in 200 of them, an hour passes."""
    evaluate(tmp_path, "volume")
    service.is_settled = lambda sequence: False
    pauses = []
    stop = SimpleNamespace(is_set=lambda: len(pauses) == 200, wait=pauses.append)
    monkeypatch.setattr("delivery.deliver.time", SimpleNamespace(monotonic=lambda: sum(pauses)))
    assert not bring(tmp_path, service, stop)
    assert sum(pauses) > 3600
    assert sum(pauses[:20]) < 5


def test_no_answer_steers_the_terminal(tmp_path, capsys):
    RecordingContext(Backtester(make_market(1, days=1, assets=1)), tmp_path)._insert(
        "evaluations", eval_id="signal", graph_json=GRAPH, passed=True
    )
    report = Report(tmp_path)
    notify_submission_status(
        "signal", "signal_is_rejected", data_dir=str(tmp_path), rejection_reason="\x1b[2Jgone"
    )
    assert report.print()
    assert r"1 refused (\x1b[2Jgone)" in capsys.readouterr().out


@pytest.mark.parametrize(
    "name",
    "searches.lock delivery.lock consent.new".split(),
)
def test_links_in_a_data_directory_lead_nowhere(tmp_path, service, name):
    """It may come from somebody else."""
    treasure = tmp_path / "treasure"
    treasure.write_text("of the contributor")
    data_dir = tmp_path / "data"
    data_dir.mkdir()
    (data_dir / name).symlink_to(treasure)
    with suppress(OSError):
        context = RecordingContext(Backtester(make_market(1, days=1, assets=5)), data_dir)
        create(context._tracker)
        context._insert("evaluations", eval_id="signal", graph_json=GRAPH, passed=False)
    with suppress(OSError):
        bring(data_dir, service)
    assert treasure.read_text() == "of the contributor"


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
                *("--seed", rng.randrange(1, 1000), "--data-dir", tmp_path),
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
