"""A batch of candidates, evaluated in real workers."""

import pytest

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import CandidateEvaluation, ProcessEvaluationConfig


def evaluate(graphs, simulate, **settings):
    """Evaluate one candidate for each graph; candidates are numbered from 100."""
    candidates = [CandidateEvaluation(100 + i, graph) for i, graph in enumerate(graphs)]
    config = ProcessEvaluationConfig(**settings)
    return tarnwick.evaluate_candidate_batch(candidates, simulate, config=config)


class Events(list):
    """Remembers what a batch announces, as (event, position, attempt)."""

    def __call__(self, event):
        self.append((event["event"], event["position"], event["attempt"]))


@pytest.fixture
def first_time(tmp_path):
    """Whether nobody asked for this key yet, in any process."""

    def ask(key):
        try:
            (tmp_path / str(key)).touch(exist_ok=False)
        except FileExistsError:
            return False
        return True

    return ask


def test_results_come_in_the_order_of_the_candidates(first_time):
    def simulate(candidate):
        if candidate.graph % 7 == 0 and first_time(candidate.graph):
            raise ValueError
        return candidate.graph**2

    events, completed = Events(), []
    results = evaluate(
        range(40),
        simulate,
        n_jobs=3,
        lifecycle_callback=events,
        completed_result_callback=completed.append,
    )

    assert [(r.candidate_index, r.payload) for r in results] == [(100 + i, i**2) for i in range(40)]
    assert [r.attempt for r in results] == [int(i % 7 == 0) for i in range(40)]
    assert sorted(completed, key=lambda r: r.candidate_index) == results
    ends = [event for event in events if event[0] != "started"]
    assert sorted(ends) == sorted(
        [("ok", i, int(i % 7 == 0)) for i in range(40)] + [("error", i, 0) for i in range(0, 40, 7)]
    )
    for end in ends:
        assert events.index(("started", *end[1:])) < events.index(end)
    assert len(events) == 2 * len(ends)
