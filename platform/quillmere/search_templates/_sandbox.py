"""Modules that sandboxed template code may not import."""

_forbidden_import_modules = set()


def _register_forbidden_import_module(name):
    _forbidden_import_modules.add(name)
