"""Settings of a search that its contributor may change."""

from quillmere.search_templates._search_process_defaults import (
    DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS,
    DEFAULT_WORKER_MEMORY_LIMIT_BYTES,
)

DEFAULT_BATCH_SIZE = 32
DEFAULT_RESTART_THRESHOLD = 5
DEFAULT_ELITE_FRACTION = 0.25
DEFAULT_DIVERSITY_WEIGHT = 0.1
DEFAULT_PARSIMONY_WEIGHT = 0.01
DEFAULT_OPERATOR_RATES = {
    "crossover": 0.4,
    "point_mutation": 0.25,
    "subtree_mutation": 0.25,
    "hoist_mutation": 0.1,
}
DEFAULT_PROCESS_PRIORITY = "normal"
DEFAULT_PROCESS_WORKER_MEMORY_BYTES = DEFAULT_WORKER_MEMORY_LIMIT_BYTES
DEFAULT_PROCESS_TIMEOUT_SECONDS = DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS

_PROCESS_PRIORITIES = ("normal", "low")


def validate_process_priority(value):
    """Return ``value`` if it names a priority that workers can take."""
    if value not in _PROCESS_PRIORITIES:
        raise ValueError(f"process priority must be one of {_PROCESS_PRIORITIES}, not {value!r}")
    return value
