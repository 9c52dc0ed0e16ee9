"""Settings of a search that its contributor may change."""

from quillmere.search_templates._search_process_defaults import (
    DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS,
)

DEFAULT_BATCH_SIZE = 32
DEFAULT_PROCESS_PRIORITY = "normal"
DEFAULT_PROCESS_TIMEOUT_SECONDS = DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS

_PROCESS_PRIORITIES = ("normal", "low")


def validate_process_priority(value):
    """Return ``value`` if it names a priority that workers can take."""
    if value not in _PROCESS_PRIORITIES:
        raise ValueError(f"process priority must be one of {_PROCESS_PRIORITIES}, not {value!r}")
    return value
