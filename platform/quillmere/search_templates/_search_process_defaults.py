"""Limits of the processes that a search starts."""

import mmap
import os

DEFAULT_WORKER_MEMORY_LIMIT_BYTES = 4 * 2**30
DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS = 300.0

_PAGE_BYTES = mmap.PAGESIZE


def process_rss_bytes(pid):
    """Resident memory of a process, or None when the system does not tell."""
    # Asked for every running worker at every turn of a batch, so without a file object.
    try:
        statm = os.open(f"/proc/{pid}/statm", os.O_RDONLY)
        try:
            return int(os.read(statm, 100).split()[1]) * _PAGE_BYTES
        finally:
            os.close(statm)
    except (OSError, IndexError):
        return None
