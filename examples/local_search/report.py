"""What the search shows: how far it is, and in the end what it found."""

import shutil
import sys
from collections.abc import Collection

from .signals import Signal, best, formula


class Progress:
    """One live line on a terminal, elsewhere a line for each batch."""

    def __init__(self, batches: int):
        self._batches = batches
        self._batch = 1
        self._found = ""
        self._live = sys.stdout.isatty()

    def evaluated(self, done: int, total: int) -> None:
        if self._live:
            self._rewrite_line(f"{self._title()}: {done} of {total} evaluated  {self._found}")

    def batch_is_over(self, signals: Collection[Signal]) -> None:
        sharpe = max((signal.stats.sharpe for signal in signals), default=0.0)
        self._found = f"{len(signals)} signals so far, best Sharpe {sharpe:.1f}"
        if not self._live:
            print(f"{self._title()}: {self._found}", flush=True)
        self._batch += 1

    def close(self) -> None:
        if self._live:
            self._rewrite_line("")

    def _title(self) -> str:
        return f"batch {self._batch} of {self._batches}"

    def _rewrite_line(self, text: str) -> None:
        # A wrapped line could not be rewritten. The cursor waits at its start, where a log line
        # or the table then takes its place.
        width = shutil.get_terminal_size().columns - 1
        print(f"\r\x1b[K{text[:width]}", end="\r", flush=True)


def print_best(signals: Collection[Signal]) -> None:
    if not signals:
        print("No signal was evaluated.")
        return
    print("\nThe best signals, by their Sharpe ratio over the minutes that the search has seen.")
    print("  seen  unseen  signal")
    for signal in best(signals):
        stats = signal.stats
        print(f"{stats.sharpe:6.1f}  {stats.unseen_sharpe:6.1f}  {formula(signal.graph)}")
