"""The clean end of 32 idle workers on a machine with 2,000 other processes.

The plain functions take the same steps as `_join_cleanly`, on the same kind of workers.
"""

import multiprocessing
import os
import signal
import time
from contextlib import ExitStack, suppress
from multiprocessing.connection import wait

from comparison import compare

from quillmere.search_templates import tarnwick

TERMINAL_STATES = frozenset("ZXx")
PROOF_SECONDS = 1.0


def identity(pid):
    """State, group, session and start time of a process."""
    with open(f"/proc/{pid}/stat", encoding="utf-8") as file:
        text = file.read()
    fields = text[text.rindex(")") + 1 :].split()
    return fields[0], int(fields[2]), int(fields[3]), int(fields[19])


def exited(process):
    if process._cleanup_authority.process_closed:
        return True
    return bool(wait([process.sentinel], timeout=0.0))


def anchor_running(authority):
    try:
        return not wait([authority.anchor_process.sentinel], timeout=0.0)
    except ValueError:
        return False


def group_without_live_member(group):
    with os.scandir("/proc") as entries:
        for entry in entries:
            if not entry.name.isdecimal():
                continue
            pid = int(entry.name)
            try:
                if os.getpgid(pid) != group.process_group_id:
                    continue
                if identity(pid)[0] not in TERMINAL_STATES:
                    return False
            except (FileNotFoundError, ProcessLookupError):
                continue
    with suppress(ProcessLookupError):
        os.killpg(group.process_group_id, 0)
    return True


def groups_seen_dead(groups, deadline):
    """Groups of which a dead member is seen and no live one."""
    wanted = {group.process_group_id for group in groups}
    anchors = {group.anchor_pid: group for group in groups}
    dead = set()
    while time.monotonic() < deadline:
        live = set()
        for pid, group in anchors.items():
            try:
                state, *found = identity(pid)
            except (FileNotFoundError, ProcessLookupError):
                continue
            if found != [
                group.process_group_id,
                group.leader_session_id,
                group.anchor_start_time_ticks,
            ]:
                return set()
            (dead if state in TERMINAL_STATES else live).add(group.process_group_id)
        with os.scandir("/proc") as entries:
            for entry in entries:
                if not entry.name.isdecimal():
                    continue
                pid = int(entry.name)
                if pid in anchors:
                    continue
                if time.monotonic() >= deadline:
                    return set()
                try:
                    if os.getpgid(pid) not in wanted:
                        continue
                    state, group_id, *_ = identity(pid)
                except (FileNotFoundError, ProcessLookupError):
                    continue
                if group_id in wanted:
                    (dead if state in TERMINAL_STATES else live).add(group_id)
        dead -= live
        if dead and not live:
            return dead
        time.sleep(max(0.0, min(0.005, deadline - time.monotonic())))
    return dead


def group_is_current(process, group):
    if process.pid != group.leader_pid or os.getpgid(group.anchor_pid) != group.process_group_id:
        return False
    return identity(group.anchor_pid)[1:] == (
        group.process_group_id,
        group.leader_session_id,
        group.anchor_start_time_ticks,
    )


def signal_group(process, group, number):
    """False when the group was already gone."""
    if not group_is_current(process, group):
        raise RuntimeError(f"stale group {group.process_group_id}")
    try:
        os.killpg(group.process_group_id, number)
    except ProcessLookupError:
        return False
    return True


def wait_without_reaping(processes, deadline, anchors=True):
    pending = set()
    for process in processes:
        authority = process._cleanup_authority
        if not authority.process_closed:
            pending.add(process.sentinel)
        if anchors:
            pending.add(authority.anchor_process.sentinel)
    while pending:
        ready = wait(pending, timeout=max(0.0, deadline - time.monotonic()))
        pending.difference_update(ready)
        if not ready or time.monotonic() >= deadline:
            return


def terminate_and_join(processes, timeout):
    groups = {}
    for process in processes:
        authority = process._cleanup_authority
        authority.cleanup_attempts += 1
        groups[id(process)] = authority.owned_process_group
    gone = set()

    def needs_signal(process):
        authority, group = process._cleanup_authority, groups[id(process)]
        if authority.process_closed and not anchor_running(authority):
            return False
        has_exited = exited(process)
        if group.process_group_id in gone:
            return False
        if has_exited and not anchor_running(authority) and group_without_live_member(group):
            gone.add(group.process_group_id)
            return False
        return True

    def signal_all(targets, number):
        for process in targets:
            group = groups[id(process)]
            if not signal_group(process, group, number):
                gone.add(group.process_group_id)
        wait_without_reaping(targets, time.monotonic() + timeout)

    for process in processes:
        if needs_signal(process) and not signal_group(process, groups[id(process)], signal.SIGTERM):
            gone.add(groups[id(process)].process_group_id)
    wait_without_reaping(processes, time.monotonic() + timeout)
    signal_all([process for process in processes if needs_signal(process)], signal.SIGKILL)
    gone |= groups_seen_dead(groups.values(), time.monotonic() + PROOF_SECONDS)

    deadline = time.monotonic() + timeout
    for process in processes:
        anchor = process._cleanup_authority.anchor_process
        process.join(timeout=max(0.0, deadline - time.monotonic()))
        process.close()
        anchor.join(timeout=max(0.0, deadline - time.monotonic()))
        anchor.close()

    records = []
    for process in processes:
        authority, group = process._cleanup_authority, groups[id(process)]
        complete = exited(process) and group.process_group_id in gone
        record = tarnwick.ProcessCleanupWorkerResult(
            process_name=f"{process.name} (pid={process.pid})",
            leader_pid=process.pid,
            process_group_id=group.process_group_id,
            leader_reaped_before_cleanup=False,
            process_alive=not exited(process),
            process_group_alive=None if group.process_group_id not in gone else False,
            complete=complete,
        )
        if not complete:
            raise RuntimeError(f"survivor {record}")
        authority.cleanup_complete, authority.cleanup_result = True, record
        records.append(record)
    return tarnwick.ProcessCleanupResult(workers=tuple(records))


def join_cleanly(processes, timeout):
    processes = list(processes)
    with ExitStack() as locks:
        for process in sorted(processes, key=lambda process: process.pid):
            locks.enter_context(process._cleanup_authority.lock)
        wait_without_reaping(processes, time.monotonic() + timeout, anchors=False)
        return terminate_and_join(processes, timeout)


context = multiprocessing.get_context("fork")


def leaving_workers():
    """32 workers that were idle, took their stop message and left."""
    jobs, answers, starts = context.Queue(), context.Queue(), context.SimpleQueue()
    arguments = (jobs, answers, None, 30.0, starts, "normal")
    workers = []
    for _ in range(32):
        process = context.Process(target=tarnwick._worker_entry, args=arguments)
        workers.append(tarnwick._OwnedWorkerProcess(process, context))
        workers[-1].start()
    for _ in workers:
        jobs.put(None)
    wait_without_reaping(workers, time.monotonic() + 30, anchors=False)
    return workers


def all_complete(*results):
    return all(result.complete and len(result.workers) == 32 for result in results)


def sleep_until_killed():
    tarnwick._set_parent_death_signal()
    signal.signal(signal.SIGINT, signal.SIG_IGN)
    while True:
        signal.pause()


others = []
try:
    for _ in range(2000):
        others.append(os.fork())
        if others[-1] == 0:
            sleep_until_killed()
    compare(
        "clean end of 32 idle workers among 2,000 processes",
        lambda workers: tarnwick._join_cleanly(workers, 2.0),
        lambda workers: join_cleanly(workers, 2.0),
        target=5,
        same=all_complete,
        fresh=leaving_workers,
    )
finally:
    for pid in others:
        os.kill(pid, signal.SIGKILL)
        os.waitpid(pid, 0)
