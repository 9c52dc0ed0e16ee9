"""The random search: draw signals, evaluate them in worker processes, learn, draw again."""

import random
import threading
from collections.abc import Callable
from itertools import islice

from quillmere.search_templates.halvaric import halvaric
from quillmere.search_templates.tarnwick import (
    CandidateEvaluation,
    ProcessEvaluationConfig,
    ProcessEvaluationError,
    ProcessEvaluationResult,
    evaluate_candidate_batch,
)

from .backtester import Backtester, Stats
from .context import SearchContext
from .lessons import learn
from .market import Market
from .report import BatchProgress, in_one_line, print_best
from .signals import Signal, formula

BATCH_SIZE = 300


def run(
    market: Market, seed: int | None, workers: int, batches: int, stop: threading.Event
) -> str | None:
    """Searches until all batches are evaluated or `stop` is set; returns what went wrong."""
    random.seed(seed)  # the template draws from Python's shared generator
    backtester = Backtester(market)
    progress = BatchProgress(batches)
    search = Search(
        SearchContext(backtester),
        backtester,
        workers=workers,
        stop_requested=stop.is_set,
        on_error=progress.failures.add,
    )
    failure = None
    try:
        for _ in range(batches):
            search.run_batch(BATCH_SIZE, progress.evaluated)
            progress.batch_is_over(search.signals.values())
            if stop.is_set():
                break
            if not search.signals:
                failure = "No graph could be evaluated."
                break
    except ProcessEvaluationError as error:
        failure = f"The search ended early: {error}"
    progress.close()
    print_best(search.signals.values(), market.rows_per_year)
    return failure


class Search:
    """Holds every signal evaluated so far, under its formula, in the order of drawing."""

    def __init__(
        self,
        context: SearchContext,
        backtester: Backtester,
        *,
        workers: int | None = None,
        stop_requested: Callable[[], bool] | None = None,
        on_error: Callable[[str], None] = print,
    ):
        self.signals: dict[str, Signal] = {}
        self._context = context
        self._backtester = backtester
        self._graphs = halvaric(context)
        self._workers = workers
        self._stop_requested = stop_requested
        self._on_error = on_error
        self._worker_processes = []

    def run_batch(self, size: int, on_progress: Callable[[int, int], None]) -> None:
        """Draws `size` signals and evaluates the new ones among them."""
        drawn = {formula(graph): graph for graph in islice(self._graphs, size)}
        new = [(text, graph) for text, graph in drawn.items() if text not in self.signals]
        results: dict[int, Stats | str] = {}

        def keep(result: ProcessEvaluationResult) -> None:
            results[result.candidate_index] = result.payload
            if isinstance(result.payload, str):
                self._on_error(result.payload)
            on_progress(len(results), len(new))

        try:
            evaluate_candidate_batch(
                [CandidateEvaluation(index, graph) for index, (_, graph) in enumerate(new)],
                self._simulate,
                config=ProcessEvaluationConfig(
                    n_jobs=self._workers,
                    worker_processes=self._worker_processes,
                    completed_result_callback=keep,
                    stop_requested=self._stop_requested,
                ),
            )
        finally:
            # Also what was complete when a batch failed; and in order, whichever worker was first.
            for index, stats in sorted(results.items()):
                if not isinstance(stats, str):
                    text, graph = new[index]
                    self.signals[text] = Signal(graph, stats.sharpe, stats.unseen_sharpe)
        self._context.analytics = learn(self.signals.values())

    def _simulate(self, candidate: CandidateEvaluation) -> Stats | str:
        """What it measured, or the error: one that is raised reaches the caller without its text."""
        try:
            return self._backtester.run_backtest(candidate.graph)
        except Exception as error:
            return in_one_line(error)
