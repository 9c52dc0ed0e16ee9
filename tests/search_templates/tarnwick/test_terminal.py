"""What a terminal sends to a program is not meant for the processes that it has just made."""

import os
import signal
import subprocess
import sys

import pytest
from processes import live_members

# When the program is stopped, it is brought back to the foreground.
SHELL = '"$@"; code=$?; while [ $code -eq 148 ]; do fg; code=$?; done; exit $code'

PROGRAM = """
import os, signal, sys
from quillmere.search_templates import tarnwick

keyboard, key = int(sys.argv[1]), sys.argv[2].encode()
read_end, write_end = os.pipe()

def press_key():
    os.write(keyboard, key)
    while not signal.sigpending():
        pass
    os.write(write_end, b"1")

def press_key_and_spawn(*arguments, spawn=os.posix_spawnp, **options):
    os.write(keyboard, key)
    return spawn(*arguments, **options)

signal.signal(signal.SIGINT, lambda *_: None)
os.register_at_fork(after_in_child=press_key, after_in_parent=lambda: os.read(read_end, 1))
os.posix_spawnp = press_key_and_spawn
candidates = [tarnwick.CandidateEvaluation(i, i) for i in range(4)]
config = tarnwick.ProcessEvaluationConfig(n_jobs=4, max_retries=0)
for _ in range(20):
    tarnwick.evaluate_candidate_batch(candidates, id, config=config)
os._exit(7)
"""


@pytest.mark.parametrize("key", ["\x1a", "\x03"], ids=["Ctrl-Z", "Ctrl-C"])
def test_a_key_pressed_while_workers_start_costs_no_batch(key):
    keyboard, terminal = os.openpty()
    shell = subprocess.Popen(
        ["sh", "-mc", SHELL, "sh", sys.executable, "-c", PROGRAM, str(keyboard), key],
        env=os.environ | {"PYTHONPATH": os.pathsep.join(sys.path)},
        pass_fds=[keyboard, terminal],
        preexec_fn=lambda: os.login_tty(terminal),
    )
    try:
        assert shell.wait(60) == 7
    finally:
        for pid in live_members(shell.pid, os.getsid):
            os.kill(pid, signal.SIGKILL)
        shell.wait()
        os.close(keyboard)
        os.close(terminal)
