import multiprocessing
import os
import signal

import pytest

from quillmere.search_templates import tarnwick


def kill(number):
    os.kill(os.getpid(), number)


@pytest.mark.parametrize(
    ("end", "arguments", "reason", "detail"),
    [
        (kill, [signal.SIGTERM], "sigterm", "signal=SIGTERM; signal_number=15"),
        (kill, [signal.SIGKILL], "sigkill", "signal=SIGKILL; signal_number=9"),
        (kill, [signal.SIGUSR1], "signal", "signal=SIGUSR1; signal_number=10"),
        (kill, [40], "signal", "signal=signal_40; signal_number=40"),
        (os._exit, [0], "unexpected_clean_exit", "status_code=0"),
        (os._exit, [3], "status_code", "status_code=3"),
    ],
)
def test_exits_are_told_apart(end, arguments, reason, detail):
    process = multiprocessing.get_context("fork").Process(target=end, args=arguments)
    process.start()
    process.join()
    text = tarnwick._format_worker_exit_detail(process, process.exitcode, exit_context="here")
    assert f"exitcode={process.exitcode}; " in text
    assert f"exit_reason={reason}; exit_context=here; {detail}; possible_causes=" in text
