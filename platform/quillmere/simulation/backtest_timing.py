"""Timings of the backtests that this process has run."""

import math
import os

_recorded_timings = {}


def clear_recorded_backtest_timings():
    """Forget all timings, also those inherited from the process that forked this one."""
    _recorded_timings.clear()


def graph_timing_key(graph):
    """Made of the content: whoever reads a timing often holds a copy of the graph."""
    from quillmere.simulation.calderun import graph_identity

    return graph_identity(graph)


def record_backtest_timing(
    *, graph, frequency, row_count, elapsed_seconds, max_row_elapsed_seconds
):
    key = graph_timing_key(graph)
    _recorded_timings[key] = {
        "frequency": frequency,
        "row_count": row_count,
        "elapsed_seconds": elapsed_seconds,
        "max_row_elapsed_seconds": max_row_elapsed_seconds,
        "graph_key": key,
        "process_id": os.getpid(),
    }


_ANY = object()


def consume_recorded_backtest_timing_payload(graph, timing=_ANY, *, include_identity=False):
    """Take out the timing of a graph's backtest; a given ``timing`` has to be the same."""
    recorded = _recorded_timings.pop(graph_timing_key(graph), None)
    if recorded is None:
        raise ValueError("no backtest of this graph was timed")
    if not include_identity:
        del recorded["process_id"]
    if timing is not _ANY and timing != recorded:
        raise ValueError("the backtest was timed differently")
    return recorded


def validate_backtest_timing_payload(timing):
    """A new, equal record, if it is one that a backtest can have written."""
    if not isinstance(timing, dict):
        raise TypeError("a backtest timing is a dictionary")
    if not isinstance(timing.get("graph_key"), str):
        raise TypeError("graph_key of a backtest timing is a text")
    if not isinstance(timing.get("frequency"), str | None):
        raise TypeError("frequency of a backtest timing is a text, or None")
    counts = ["row_count", *(["process_id"] if "process_id" in timing else [])]
    for name in counts:
        if type(timing.get(name)) is not int:
            raise TypeError(f"{name} of a backtest timing is an integer")
    for name in (*counts, "elapsed_seconds", "max_row_elapsed_seconds"):
        if not 0 <= timing.get(name, math.nan) < math.inf:
            raise ValueError(f"{name} of a backtest timing is finite and not negative")
    return dict(timing)


def validate_graph_backtest_timing_payload(graph, timing):
    validated = validate_backtest_timing_payload(timing)
    if validated["graph_key"] != graph_timing_key(graph):
        raise ValueError("the timing is that of another graph's backtest")
    return validated


def validate_process_backtest_timing_payload(graph, timing):
    validated = validate_graph_backtest_timing_payload(graph, timing)
    if "process_id" not in validated:
        raise ValueError("the timing does not say which process ran the backtest")
    return validated


def extract_backtest_row_count(stats):
    """0 for a backtest that does not count its rows."""
    if stats is None:  # it would count as passed
        raise TypeError("the backtest returned nothing")
    return getattr(stats, "row_count", 0)


def extract_max_row_elapsed_seconds(stats):
    """0.0 for a backtest that does not time its rows."""
    return getattr(stats, "max_row_elapsed_seconds", 0.0)
