"""Searches a made-up market for trading signals and shows the best."""

import argparse
import os
import signal
import sys
import threading
from pathlib import Path

from quillmere.search_templates.halvaric import halvaric

from . import genetic_search, random_search
from .backtester import Backtester
from .context import SearchContext
from .market import make_market
from .report import print_found

DATA_DIR = Path(__file__).parents[2] / "record"
GRAPHS = 500
BATCHES = 10


def positive(text: str) -> int:
    if not text.isdecimal() or not 0 < int(text) < 2**63:
        raise argparse.ArgumentTypeError(f"{text!r} is no whole number from 1 to 2^63 - 1")
    return int(text)


def main() -> int:
    parser = argparse.ArgumentParser(prog="local_search", description=__doc__)
    parser.add_argument(
        "--seed",
        type=positive,
        help="of the market and of the search (default: the same market, searched anew each time)",
    )
    parser.add_argument(
        "--workers", type=positive, help="processes (default: one for each processor)"
    )
    parser.add_argument(
        "--graphs",
        type=positive,
        help=f"how many signals are evaluated (default: {GRAPHS})",
    )
    parser.add_argument("--data-dir", type=Path, default=DATA_DIR, help="where the record is kept")
    parser.add_argument(
        "--random", action="store_true", help="for comparison: only draw signals, keep no record"
    )
    parser.add_argument(
        "--batches",
        type=positive,
        help=f"of {random_search.BATCH_SIZE} signals each, with --random (default: {BATCHES})",
    )
    parser.add_argument(
        "--found", action="store_true", help="only list all signals that have passed so far"
    )
    options = parser.parse_args()
    if options.random and options.graphs:
        parser.error("--random counts in --batches, not in --graphs")
    if options.batches and not options.random:
        parser.error("--batches goes with --random; without it, give --graphs")
    processors = os.cpu_count() or 1
    workers = min(options.workers or processors, processors)
    if workers < (options.workers or 0):
        print(f"Searching with {workers} workers, one for each processor of this machine.")

    stop = threading.Event()
    signal.signal(signal.SIGINT, lambda *_: stop.set())
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # a pager may be left early

    if options.found:
        return print_found(options.data_dir)

    market = make_market(options.seed or 1)
    if next(halvaric(SearchContext(Backtester(market))), None) is None:
        print("No signal can be drawn from this vocabulary in this era.", file=sys.stderr)
        return 1

    if options.random:
        failure = random_search.run(market, options.seed, workers, options.batches or BATCHES, stop)
    else:
        failure = genetic_search.run(
            Backtester(market, thresholds=genetic_search.GATES),
            options.data_dir,
            graphs=options.graphs or GRAPHS,
            workers=workers,
            seed=options.seed,
            stop=stop,
        )
    if failure:
        print(failure, file=sys.stderr)
    return 1 if failure else 0


if __name__ == "__main__":
    sys.exit(main())
