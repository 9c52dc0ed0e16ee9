import logging
from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick


@pytest.mark.parametrize(
    ("requested", "candidates", "processors", "resolved", "reason", "level"),
    [
        (None, None, 8, 8, "not reduced", None),
        (4, 10, 8, 4, "not reduced", None),
        (True, -3, "8", 1, "not reduced", None),
        (2.9, 100, 1, 1, "cpu_count=1", "WARNING"),
        (16, 100, 8, 8, "cpu_count=8", "WARNING"),
        (16, 5, 32, 5, "candidate_count=5", "INFO"),
        (16, 5, 5, 5, "cpu_count=5; candidate_count=5", "WARNING"),
        (10**30, 0, 0, 1, "cpu_count=1", "WARNING"),
    ],
)
def test_worker_counts(requested, candidates, processors, resolved, reason, level, caplog):
    resolution = tarnwick.resolve_process_worker_count_details(
        requested=requested, candidate_count=candidates, cpu_count=processors
    )
    assert resolution.resolved == resolved
    assert tarnwick.worker_count_reduction_reason(resolution) == reason

    caplog.set_level(logging.INFO)
    context = SimpleNamespace()
    for _ in range(2):
        tarnwick.log_worker_count_reduction(
            tarnwick.logger, resolution, scope="search", cache_owner=context
        )
    assert [record.levelname for record in caplog.records] == ([level] if level else [])


def test_worker_counts_that_are_no_counts():
    for requested, complaint in [
        (0.5, ">= 1"),
        ("3.0", "an integer"),
        (float("inf"), "an integer"),
    ]:
        with pytest.raises(ValueError, match=f"^requested worker count must be {complaint}$"):
            tarnwick.resolve_process_worker_count(requested=requested, candidate_count=None)
