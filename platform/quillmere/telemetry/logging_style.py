"""Telemetry of the package's library surface, as records of a standard logger."""

import logging

LIBRARY_SURFACE_SUCCESS_EVENTS = ("called", "completed")

_surface_logger = logging.getLogger("quillmere.library_surface")


def log_library_surface_event(surface, event, *, sub_service, component, metadata, reason=None):
    _surface_logger.log(
        logging.WARNING if event == "error" else logging.DEBUG,
        "%s %s sub_service=%s component=%s reason=%s metadata=%s",
        surface,
        event,
        sub_service,
        component,
        reason,
        metadata,
    )


def log_library_surface_events(surface, events, *, sub_service, component, metadata, reason=None):
    for event in events:
        log_library_surface_event(
            surface,
            event,
            sub_service=sub_service,
            component=component,
            metadata=metadata,
            reason=reason,
        )
