"""What the search shows: how far it is, and in the end what it found."""

import json
import math
import re
import shlex
import shutil
import sqlite3
import sys
import time
import traceback
from collections import Counter
from collections.abc import Collection
from contextlib import closing
from pathlib import Path

from quillmere.__main__ import visible
from quillmere.command_results import open_record
from quillmere.search_templates.tarnwick import TERMINAL_WORKER_TIMEOUT
from quillmere.search_tracking import TRACKER_FILE

from .backtester import Stats
from .signals import Signal, best, formula

TOO_GOOD = 0.32  # mean by deviation of a row's profit: 100 a year for minutes, 5 for days
LONGEST_ERROR = 300  # characters
HANGING = """Perhaps they hang: a library with threads of its own does so in the workers if this \
program has used it before the search."""


def in_one_line(error: Exception) -> str:
    """Its type, its text and its last line that is not a library's."""
    text = " ".join(str(error).split())[:LONGEST_ERROR]
    places = traceback.extract_tb(error.__traceback__)
    own = [place for place in places if not re.search(r"/lib/python3|\.cpp$", place.filename)]
    place = (own or places)[-1]
    return f"{type(error).__name__}: {text} ({Path(place.filename).name}, line {place.lineno})"


class LiveLine:
    """One line of a terminal that is written again and again; elsewhere there is none."""

    def __init__(self):
        self.exists = sys.stdout is not None and sys.stdout.isatty()

    def show(self, text: str) -> None:
        if self.exists:
            # A wrapped line could not be rewritten. The cursor waits at its start, where a log line
            # or the table then takes its place.
            width = shutil.get_terminal_size().columns - 1
            print(f"\r\x1b[K{text[:width]}", end="\r", flush=True)


class Failures:
    """What could not be evaluated. The first is shown at once, later ones ever more seldom."""

    def __init__(self, line: LiveLine):
        self._errors = Counter()
        self._line = line
        self._shown_next = 1

    def add(self, error: str) -> None:
        self._errors[error] += 1
        if self.count() == self._shown_next:
            self._shown_next *= 10
            self.show()

    def count(self) -> int:
        return self._errors.total()

    def show(self) -> None:
        if self._errors:
            ((error, _),) = self._errors.most_common(1)
            self._line.show("")
            print(
                f"Graphs that could not be evaluated: {self.count()}."
                f" Most frequent error: {visible(error)}",
                flush=True,
            )


class Progress:
    """One live line on a terminal, elsewhere a line for every 50 graphs."""

    def __init__(self, wanted: int):
        self._wanted = wanted
        self.graphs = 0
        self._passing = 0
        self._best = -math.inf
        self._start = time.monotonic()
        self._line = LiveLine()
        self._failures = Failures(self._line)

    def show(self, passed: bool, stats: Stats | None, error: str | None) -> None:
        self.graphs += 1
        if error:
            self._failures.add(error)
            if self.graphs == 1 and error == TERMINAL_WORKER_TIMEOUT:
                print(HANGING, flush=True)
        if passed:
            self._passing += 1
            self._best = max(self._best, stats.sharpe)
        best = f", best Sharpe {self._best:.1f}" if self._passing else ""
        text = (
            f"{self.graphs} of {self._wanted} graphs, {self._passing} passed{best}, "
            f"{time.monotonic() - self._start:.0f} s"
        )
        self._line.show(text)
        if not self._line.exists and self.graphs % 50 == 0:
            print(text, flush=True)

    def is_complete(self) -> bool:
        return self.graphs >= self._wanted

    def has_only_failures(self) -> bool:
        return self._failures.count() == self.graphs > 0

    def close(self) -> None:
        self._line.show("")
        self._failures.show()


class BatchProgress:
    """One live line on a terminal, elsewhere a line for each batch."""

    def __init__(self, batches: int):
        self._batches = batches
        self._batch = 1
        self._found = ""
        self._line = LiveLine()
        self.failures = Failures(self._line)

    def evaluated(self, done: int, total: int) -> None:
        self._line.show(f"{self._title()}: {done} of {total} evaluated  {self._found}")

    def batch_is_over(self, signals: Collection[Signal]) -> None:
        sharpe = max((signal.sharpe for signal in signals), default=0.0)
        self._found = f"{len(signals)} signals so far, best Sharpe {sharpe:.1f}"
        if not self._line.exists:
            print(f"{self._title()}: {self._found}", flush=True)
        self._batch += 1

    def close(self) -> None:
        self._line.show("")
        self.failures.show()

    def _title(self) -> str:
        return f"batch {self._batch} of {self._batches}"


def print_best(signals: Collection[Signal], rows_per_year: float) -> None:
    if not signals:
        print("No signal was evaluated.")
        return
    print("\nThe best signals, by their Sharpe ratio over the minutes that the search has seen.")
    print("  seen  unseen  signal")
    for signal in best(signals):
        print(f"{signal.sharpe:6.1f}  {signal.unseen_sharpe:6.1f}  {formula(signal.graph)}")
    too_good = round(TOO_GOOD * rows_per_year**0.5)
    if any(signal.sharpe > too_good for signal in signals):
        print(
            f"A ratio over {too_good} is too good to be true: a feature knows the future, or prices"
            " were given as returns."
        )


def print_found(data_dir: Path) -> int:
    """All signals that passed, whenever that was, under the ids that the service knows."""
    if not (data_dir / TRACKER_FILE).exists():
        print(f"No search has left a record in {data_dir}.", file=sys.stderr)
        return 1
    try:
        with open_record(data_dir) as connection:
            found = connection.execute(
                "SELECT evaluations.eval_id, sharpe, unseen_sharpe, named_universe, market_id,"
                " evaluations.graph_json, status, submissions.rejection_reason"
                " FROM evaluations JOIN simulation_attempts USING (attempt_id)"
                " LEFT JOIN submissions ON submissions.submission_id = evaluations.eval_id"
                " WHERE passed ORDER BY named_universe, market_id, sharpe DESC"
            ).fetchall()
    except sqlite3.Error as error:
        print(f"The record in {data_dir} cannot be read: {error}", file=sys.stderr)
        return 1
    for eval_id, sharpe, unseen_sharpe, market, number, graph, *answer in found:
        ratios = f"{sharpe:6.1f}  {math.nan if unseen_sharpe is None else unseen_sharpe:6.1f}"
        signal = formula(json.loads(graph))
        print(visible(f"{eval_id}  {market} {number}  {ratios}  {outcome(*answer)}  {signal}"))
    if not found:
        print("No signal has passed the gates.", file=sys.stderr)
    return 0


def outcome(status: str | None, reason: str | None) -> str:
    """What the service has said of a signal."""
    if status == "signal_is_rejected":
        return f"refused ({reason or 'for no reason'})"
    names = {None: "waiting", "signal_useful": "accepted", "signal_is_validating": "undecided"}
    return names.get(status) or status


def print_record(file: Path, run_id: str, rows_before: int, rows_per_year: float) -> None:
    """What one run has left in the record, which had so many rows before."""
    with closing(sqlite3.connect(file)) as connection:
        graphs = connection.execute(
            "SELECT graph_json, sharpe, unseen_sharpe, passed,"
            " eval_id IN (SELECT eval_id FROM submission_queue)"
            " AND eval_id NOT IN (SELECT submission_id FROM submissions), rejection_reason"
            " FROM evaluations WHERE rowid > ? AND product_run_id = ?",
            [rows_before, run_id],
        ).fetchall()
        (others,) = connection.execute(
            "SELECT COUNT(*) FROM evaluations WHERE passed AND product_run_id <> ?", [run_id]
        ).fetchone()
    passing = [
        Signal(json.loads(graph), sharpe, math.nan if unseen_sharpe is None else unseen_sharpe)
        for graph, sharpe, unseen_sharpe, passed, *_ in graphs
        if passed
    ]
    if passing:
        print_best(passing, rows_per_year)
    else:
        reasons = Counter(reason.replace("_", " ") for *_, reason in graphs if reason)
        refused = ", ".join(f"{count} {reason}" for reason, count in reasons.most_common())
        print(f"No signal has passed the gates{': ' * bool(refused)}{refused}.")
    evaluated = sum(sharpe is not None for _, sharpe, *_ in graphs)
    queued = sum(waits for *_, waits, _ in graphs)
    print(f"\n{evaluated} graphs evaluated, {len(passing)} passed, {queued} wait for submission.")
    if others:
        print(f"In other searches, {others} passed. All of them are listed by")
        print(
            "PYTHONPATH=examples .venv/bin/python -m local_search --found"
            f" --data-dir {shlex.quote(str(file.parent.absolute()))}"
        )
    print(f"The record: {file}")
