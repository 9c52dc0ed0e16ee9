"""The vocabulary of a search: ``{"functions": [...], "features": [...]}``."""


def function_entries_for_kind(vocabulary, kind):
    functions = vocabulary.get("functions", ())
    return [
        entry
        for entry in functions
        if isinstance(entry, dict) and entry.get("function_type") == kind
    ]


def feature_entries(vocabulary):
    return list(vocabulary.get("features", ()))
