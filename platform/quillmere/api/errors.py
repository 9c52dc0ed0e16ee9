"""Errors that callers of the package tell apart."""


class SdkRuntimeNotReadyError(RuntimeError):
    """The runtime lacks a setting without which no search can start."""
