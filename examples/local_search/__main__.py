"""Searches a made-up market for trading signals and shows the best."""

import argparse
import random
import signal
import sys
import threading

from quillmere.search_templates.tarnwick import ProcessEvaluationError

from .backtester import Backtester
from .context import SearchContext
from .market import make_market
from .report import Progress, print_best
from .search import NothingToDraw, Search

BATCH_SIZE = 300


def positive(text: str) -> int:
    number = int(text)
    if number < 1:
        raise ValueError
    return number


def main() -> int:
    parser = argparse.ArgumentParser(prog="local_search", description=__doc__)
    parser.add_argument("--seed", type=int, default=1, help="of the market and of the search")
    parser.add_argument(
        "--batches", type=positive, default=10, help=f"of {BATCH_SIZE} random signals"
    )
    parser.add_argument(
        "--workers", type=positive, help="processes (default: one for each processor)"
    )
    options = parser.parse_args()

    stop = threading.Event()
    signal.signal(signal.SIGINT, lambda *_: stop.set())

    # The template draws from Python's shared generator.
    random.seed(options.seed)
    backtester = Backtester(make_market(options.seed))
    search = Search(
        SearchContext(backtester), backtester, workers=options.workers, stop_requested=stop.is_set
    )

    failure = None
    progress = Progress(options.batches)
    try:
        for _ in range(options.batches):
            search.run_batch(BATCH_SIZE, progress.evaluated)
            progress.batch_is_over(search.signals.values())
            if stop.is_set():
                break
    except (NothingToDraw, ProcessEvaluationError) as error:
        failure = f"The search ended early: {error}"
    progress.close()

    print_best(search.signals.values())
    if failure:
        print(failure, file=sys.stderr)
    return 1 if failure else 0


if __name__ == "__main__":
    sys.exit(main())
