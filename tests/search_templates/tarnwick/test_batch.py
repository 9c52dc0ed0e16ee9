"""What a caller gets from a batch, however it ends."""


def moments(events):
    """What the lifecycle events say, without the times and the workers."""
    return [(event["event"], event["position"], event["attempt"]) for event in events]


def test_results_come_in_the_order_of_the_candidates(evaluate, first_time):
    def simulate(candidate):
        if candidate.graph % 7 == 0 and first_time(candidate.graph):
            raise ValueError
        return candidate.graph**2

    events, completed = [], []
    results = evaluate(
        range(40),
        simulate,
        n_jobs=3,
        lifecycle_callback=events.append,
        completed_result_callback=completed.append,
    )

    assert [(r.candidate_index, r.payload) for r in results] == [(100 + i, i**2) for i in range(40)]
    assert [r.attempt for r in results] == [int(i % 7 == 0) for i in range(40)]
    assert sorted(completed, key=lambda r: r.candidate_index) == results
    told = moments(events)
    ends = [event for event in told if event[0] != "started"]
    assert sorted(ends) == sorted(
        [("ok", i, int(i % 7 == 0)) for i in range(40)] + [("error", i, 0) for i in range(0, 40, 7)]
    )
    assert all(told.index(("started", *end[1:])) < told.index(end) for end in ends)
    assert len(told) == 2 * len(ends)
