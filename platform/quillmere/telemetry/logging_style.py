"""How the package writes its log records: telemetry, loggers, and what no record may show."""

import logging
import re
from types import SimpleNamespace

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


_HIDDEN = "***"
_SECRETS = (
    (re.compile(r"(?i)(\bbearer\s+)\S+"), rf"\1{_HIDDEN}"),
    (re.compile(r"(://[^\s/:@]*:)[^\s/]+@"), rf"\1{_HIDDEN}@"),
    (
        re.compile(
            r"""(?ix) ( (?:token|key|password|secret) [\w-]{0,40} ["']? \s{0,4} [:=] \s{0,4} )
                (?: "(?:[^"\\]|\\.)*" | '(?:[^'\\]|\\.)*' | \S+ )"""
        ),
        rf"\1{_HIDDEN}",
    ),
)


def get_quillmere_event_logger(*, sub_service, component):
    """The logger that a component of a sub-service writes to."""
    return SimpleNamespace(
        logger=logging.getLogger(f"quillmere.{sub_service}"),
        sub_service=sub_service,
        component=component,
    )


def _scrub(text):
    """Hide the values of secrets in a text that is about to be logged or sent."""
    text = str(text)
    for secret, hidden in _SECRETS:
        text = secret.sub(hidden, text)
    return text
