"""Whoever evaluates candidates may be killed; what it has started goes with it."""

import os
import signal
import time

from processes import live_members, wait_until


def test_nothing_survives_the_parent(start_worker):
    read_end, write_end = os.pipe()

    def simulate(candidate):
        os.write(write_end, b"%d " % os.getpid())
        time.sleep(60)

    parent = os.fork()
    if parent == 0:
        try:
            for _ in range(3):
                worker = start_worker(simulate, owned=True)
                worker.jobs.put((0, 0, (0, "graph", {})))
            signal.pause()
        finally:
            os._exit(1)
    os.close(write_end)
    groups = []
    while len(groups) < 3:
        running = os.read(read_end, 100).split()
        assert running, "the parent ended early"
        groups += map(int, running)
    os.close(read_end)

    # Each group has a worker, its watchdog and its anchor.
    assert [len(live_members(group)) for group in groups] == [3, 3, 3]
    os.kill(parent, signal.SIGKILL)
    os.waitpid(parent, 0)
    wait_until(lambda: not any(map(live_members, groups)))
