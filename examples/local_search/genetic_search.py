"""The genetic search: it breeds signals from those that pass the gates, repairs those that nearly
do, and keeps a record of every attempt.
"""

import os
import random
import sqlite3
import threading
from pathlib import Path

from quillmere.search_templates import genetic

from .backtester import Backtester, Stats
from .market import Market
from .recording import RecordingContext
from .report import Progress, print_record

GATES = {"sharpe_min": 15.0, "turnover_max": 0.3, "max_weight_max": 0.1}


def run(
    market: Market,
    seed: int,
    workers: int | None,
    graphs: int,
    data_dir: Path,
    stop: threading.Event,
) -> str | None:
    """Searches until so many graphs are on record or `stop` is set; returns what went wrong."""
    progress = Progress(graphs)

    def on_record(passed: bool, stats: Stats | None) -> None:
        progress.show(passed, stats)
        if progress.is_complete():
            stop.set()

    try:
        data_dir.mkdir(parents=True, exist_ok=True)
        context = RecordingContext(
            Backtester(market, thresholds=GATES),
            data_dir,
            workers=workers or os.cpu_count(),
            stop=stop,
            on_record=on_record,
        )
    except (OSError, sqlite3.Error) as error:
        return f"No record can be kept in {data_dir}: {error}"

    template = genetic.with_config()
    template._store_rng_state(random.Random(seed))
    failure = None
    try:
        template(context)
    except (OSError, RuntimeError, sqlite3.Error) as error:
        failure = f"The search ended early: {error}"
    progress.close()
    print_record(context.file, context._product_run_id)
    return failure
