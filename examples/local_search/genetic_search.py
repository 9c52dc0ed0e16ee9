"""The genetic search: it breeds signals from those that pass the gates, repairs those that nearly
do, and keeps a record of every attempt.

To search data of your own, take two tables of pandas (install that into .venv): the price of each
minute's last trade, or better the middle of bid and ask, and the volume. Both have a row for each
minute, with its date and time as the index, and a column for each asset. Hours or days do as well:

    import sys
    from local_search import genetic_search
    from local_search.backtester import SEEN_SHARE, Backtester
    from local_search.market import market_of

    market = market_of(close, volume, name="my market")
    # How far ratios stray without any skill:
    luck = (market.rows_per_year / len(market.returns) / SEEN_SHARE) ** 0.5
    backtester = Backtester(market, thresholds={"sharpe_min": 4.5 * luck, "turnover_max": 0.3})
    sys.exit(genetic_search.run(backtester, "my_search", graphs=300, workers=4))

`market_of` also takes whatever else a signal may read, but without gaps, as in
`high=high.sort_index().ffill().fillna(0.0)`. Prices other than `open`, `high` and `low`, and other
volumes, belong in `FEATURES` in `market.py`, or splits that come later show in them.

Adjust prices for splits. Include assets that have vanished since, or noise passes: those that are left
are known to have recovered from every fall. A price that all but halves or doubles from one row to the
next counts as unmoved, for it is mostly wrong. Where assets often lose as much in a day, raise
`LARGEST_RATIO` in `market.py`, or signals are spared those losses. Correct other wrong prices that last
for minutes, or signals earn their end. Leave out assets that move less than a tick in most minutes.

The Sharpe ratio is that of a year, before trading costs; the turnover is that of a row. Ask for more
than four times what luck brings, or noise passes. When you correct the data, begin a new folder.

Its workers are copies of your program, and each evaluates many signals: what a backtest leaves
there, such as a cache or a random state, the next one finds. Limit the size of a cache: a worker
that exceeds its memory ends the search. A library with threads of its own hangs in them if the
program has used it before: let another program prepare the data.

Like the package's own searches, it runs with PYTHONPATH=examples. The next one in the same folder
goes on with other graphs, and once the market has doubled, also with those that were refused. What they
have found is delivered by

    PYTHONPATH=examples .venv/bin/python -m local_service --data-dir my_search

For other rules of trading, such as costs, derive from `Backtester`, replace its `profit`, and give the
market another name: what passed under the old one is known. Only the thresholds refuse a signal. For
other functions, see `rotations.py`.
"""

import os
import random
import sqlite3
import threading
from collections.abc import Iterator
from contextlib import suppress
from functools import wraps
from itertools import islice
from pathlib import Path

from quillmere.__main__ import visible
from quillmere.search_templates import genetic

from . import leftovers
from .backtester import Backtester, Stats
from .recording import RecordingContext
from .report import Progress, print_record

ENOUGH_FAILURES = 20  # to say that nothing can be evaluated
LONGEST_CHUNK = 100  # graphs, each with a pipe of its own
GATES = {"sharpe_min": 25.0, "turnover_max": 0.3, "max_weight_max": 0.1}


def run(
    backtester: Backtester,
    data_dir: str | Path,
    *,
    graphs: int,
    workers: int = 1,
    seed: int | None = None,
    stop: threading.Event | None = None,
    **settings,
) -> str | None:
    """Searches until so many graphs are on record or `stop` is set; returns what went wrong.

    The settings are those of `genetic.with_config`: a backtest that hangs is ended after
    `process_timeout_seconds`, 300 unless you say otherwise.
    """
    if not backtester.thresholds:
        raise ValueError("the backtester needs thresholds, or every signal would be submitted")
    data_dir = Path(data_dir)
    stop = stop or threading.Event()
    progress = Progress(graphs)

    def on_record(passed: bool, stats: Stats | None, error: str | None) -> None:
        progress.show(passed, stats, error)
        context.missing = graphs - progress.graphs
        context.longest_chunk = LONGEST_CHUNK
        is_hopeless = progress.has_only_failures() and progress.graphs >= ENOUGH_FAILURES
        if progress.is_complete() or is_hopeless:
            stop.set()

    try:
        context = RecordingContext(
            backtester,
            data_dir,
            workers=min(workers, os.cpu_count() or 1),
            seed=seed,
            stop=stop,
            on_record=on_record,
        )
        context.missing = max(graphs, 1)  # with none it would never end
        leftovers.settle(context)
        _leave_out_known_graphs(context)
    except (OSError, sqlite3.Error) as error:
        return f"No record can be kept in {data_dir}: {error}. Another folder may do."

    template = genetic.with_config(**settings)
    if seed is not None:
        template._store_rng_state(random.Random(seed))
    failure = None
    try:
        leftovers.evaluate_refused(context, template.process_timeout_seconds)
        template(context)
    except KeyboardInterrupt:
        failure = "The search was interrupted."
    except (OSError, RuntimeError, sqlite3.Error) as error:
        failure = visible(f"The search ended early: {error}")
    finally:
        with suppress(OSError):  # the record may have vanished
            context._tracker.end_run(context._product_run_id)
            context._tracker.close()
    progress.close()
    if context.is_exhausted:
        print("No graph is left that has not been evaluated.")
    if progress.has_only_failures():
        return failure or "No graph could be evaluated."
    try:
        rows_per_year = backtester.market.rows_per_year
        print_record(context.file, context._product_run_id, context.rows_before, rows_per_year)
    except sqlite3.Error as error:
        failure = failure or f"The record cannot be read: {error}"
    return failure


def _leave_out_known_graphs(context: RecordingContext) -> None:
    """Its template neither draws nor breeds what is known."""

    def validate(graph: dict) -> None:
        context._backtester.validate_graph(graph)
        if context.is_known(graph):
            raise ValueError("this graph was evaluated before")

    context._graph_validator = validate
    context.is_exhausted = False


_draw = genetic._halvaric_graphs


def _draw_unknown(context: RecordingContext, *arguments, **options) -> Iterator[dict]:
    graphs = _draw(context, *arguments, **options)
    if not hasattr(context, "is_exhausted"):
        yield from graphs
        return
    for graph in islice(graphs, 10_000):
        if not context.is_known(graph):
            yield graph
    context.is_exhausted = True  # or next to it
    context._stop_event.set()


genetic._halvaric_graphs = _draw_unknown

_short_chunk = genetic._parent_prefetch_chunk_size


@wraps(_short_chunk)
def _long_chunk(context: RecordingContext, batch_size: int) -> int:
    # Each chunk starts workers of its own, which takes longer than most backtests. But that a graph
    # hangs is known only when its chunk ends, so they are short until the first graph is on record.
    longest = getattr(context, "longest_chunk", 0)
    # A quarter of the files that may still be opened, or other searches of this program find none.
    free_files = max(os.sysconf("SC_OPEN_MAX") - len(os.listdir("/proc/self/fd")), 0)
    return min(longest, free_files // 8) or _short_chunk(context, batch_size)


genetic._parent_prefetch_chunk_size = _long_chunk

_evaluate = genetic._evaluate_candidate_batch


@wraps(_evaluate)
def _evaluate_missing(context: RecordingContext, batch: list, process_timeout_seconds=None) -> list:
    # The last batch holds just what is missing, or chance would choose.
    return _evaluate(context, batch[: getattr(context, "missing", None)], process_timeout_seconds)


genetic._evaluate_candidate_batch = _evaluate_missing
