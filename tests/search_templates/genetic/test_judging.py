"""What the template reads of a candidate's failures and of the gates of its search."""

from types import SimpleNamespace

from quillmere.search_templates import _engine, genetic


def test_later_sources_of_thresholds_win(monkeypatch):
    monkeypatch.setattr(_engine, "_stats_gate_threshold_set", lambda *given: given)

    def broken():
        raise LookupError

    context = SimpleNamespace(thresholds={"a": 1, "b": 1}, _thresholds={"b": 2, "c": 2})
    assert genetic._context_thresholds(context) == ({"a": 1, "b": 2, "c": 2}, None)
    context.era_config, context._era_config = None, "era"
    context._search_context_thresholds = broken
    assert genetic._context_thresholds(context) == ({"a": 1, "b": 2, "c": 2}, "era")
    context._search_context_thresholds = lambda: {"c": 3}
    assert genetic._context_thresholds(context)[0] == {"a": 1, "b": 2, "c": 3}


def test_a_field_is_a_key_or_an_attribute():
    assert genetic._field_value({"era": None}, "era", 1) is None
    assert genetic._field_value({}, "items", 1) == 1
    assert genetic._field_value(SimpleNamespace(era=7), "era") == 7
    assert genetic._field_value(None, "era") is None
