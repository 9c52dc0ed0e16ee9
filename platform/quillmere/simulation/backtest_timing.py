"""Timings of the backtests that this process has run."""

_recorded_timings = {}


def clear_recorded_backtest_timings():
    """Forget all timings, also those inherited from the process that forked this one."""
    _recorded_timings.clear()
