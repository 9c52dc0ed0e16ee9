"""Settings of a search that its contributor may change."""

DEFAULT_PROCESS_PRIORITY = "normal"

_PROCESS_PRIORITIES = ("normal", "low")


def validate_process_priority(value):
    """Return ``value`` if it names a priority that workers can take."""
    if value not in _PROCESS_PRIORITIES:
        raise ValueError(f"process priority must be one of {_PROCESS_PRIORITIES}, not {value!r}")
    return value
