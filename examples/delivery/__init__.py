"""Brings to a service what the searches of a data directory have left there."""
