"""Limits of the processes that a search starts."""

import os

DEFAULT_WORKER_MEMORY_LIMIT_BYTES = 4 * 2**30
DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS = 300.0


def process_rss_bytes(pid):
    """Resident memory of a process, or None when the system does not tell."""
    try:
        with open(f"/proc/{pid}/statm", "rb") as statm:
            return int(statm.read().split()[1]) * os.sysconf("SC_PAGE_SIZE")
    except (OSError, IndexError):
        return None
