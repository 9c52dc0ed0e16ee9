"""Times our code against what does the same, in one run."""

import gc
import time


def seconds_once(call, argument):
    start = time.perf_counter()
    call(argument)
    return time.perf_counter() - start


def seconds(call, at_least=0.02):
    """The best time of one call; short calls are repeated so that the clock can tell."""
    count = 1
    while True:
        start = time.perf_counter()
        for _ in range(count):
            call()
        taken = time.perf_counter() - start
        if taken >= at_least:
            return taken / count
        count *= 2


def rolled_back(connection, work):
    """What some work in a transaction returns; it can be done again and again."""
    connection.execute("BEGIN IMMEDIATE")
    try:
        return work(connection.cursor())
    finally:
        connection.rollback()


def compare(
    title,
    ours,
    other,
    *,
    target,
    name="plain Python",
    rounds=7,
    same=None,
    fresh=None,
    collect=False,
):
    """Prints how many times as fast `ours` is as `other`; both must give the same answer.

    `same(a, b)` decides that where `==` can't. Calls that use something up get a `fresh()` one
    each; making it is not timed. `collect` leaves the garbage collector on, for calls that make
    so many objects that its work is part of theirs.
    """
    a, b = (call(fresh()) if fresh else call() for call in (ours, other))
    if not (same(a, b) if same else a == b):
        raise AssertionError(f"{title}: the answers differ")
    take = (lambda call: seconds_once(call, fresh())) if fresh else seconds
    # As in `timeit`, the garbage collector rests: what it costs depends on all that the process
    # holds. Turns are taken in both, so that a busy moment of the machine hits them alike.
    if not collect:
        gc.disable()
    try:
        times = [(take(ours), take(other)) for _ in range(rounds)]
    finally:
        gc.enable()
    report(title, *(min(column) for column in zip(*times, strict=True)), target=target, name=name)


def report(title, ours, other, *, target, name):
    """Prints the comparison of two times in seconds."""
    ratio = other / ours
    mark = "" if ratio >= target else "  BELOW TARGET"
    print(
        f"{title}: {ratio:.1f} times as fast as {name} (target {target:g});"
        f" {ours * 1e6:,.0f} us against {other * 1e6:,.0f} us{mark}",
        flush=True,
    )
