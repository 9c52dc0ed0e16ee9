"""The priority of the calling process."""

import os

from quillmere.config.search_settings import validate_process_priority


class ProcessPriorityError(RuntimeError):
    """The process does not run at the priority asked for."""


def apply_process_priority(value):
    """Run the calling process at the priority ``value``."""
    try:
        if validate_process_priority(value) == "low":
            os.setpriority(os.PRIO_PROCESS, 0, 10)
    except (OSError, ValueError) as error:
        raise ProcessPriorityError(f"cannot apply process priority {value!r}: {error}") from error
