"""Graphs as the template compares them, and batches without duplicates."""

import json
import math
from types import SimpleNamespace

import pytest

from quillmere.search_templates import genetic

KEYS = "^genetic initial candidate graph keys must be strings$"
PLAIN = "^genetic initial candidates must contain only plain graph data$"


class Text(str):
    pass


def graph(name, *children):
    return {"type": "rotation", "node": name, "children": list(children)}


@pytest.mark.parametrize(
    ("data", "frozen"),
    [
        ({}, ("dict", ())),
        (None, ("scalar", None)),
        (
            {"b": [1, {}], "a": "é"},
            (
                "dict",
                (
                    ("b", ("list", (("scalar", 1), ("dict", ())))),
                    ("a", ("scalar", "é")),
                ),
            ),
        ),
        ([math.inf, -0.0, 1e-05, True], ("list", tuple(("scalar", x) for x in (math.inf, -0.0, 1e-05, True)))),
        ({"a": (1, 2), 1: "x"}, PLAIN),
        ({1: ()}, KEYS),
        ({Text("a"): 1}, KEYS),
        ([Text("a")], PLAIN),
        (b"", PLAIN),
    ],
)  # fmt: skip
def test_forms_of_graph_data(data, frozen):
    if isinstance(frozen, str):
        for form in ("_plain_graph_data", "_freeze_graph_data", "_canonical_graph_string"):
            with pytest.raises(TypeError, match=frozen):
                getattr(genetic, form)(data)
        return
    plain = genetic._plain_graph_data(data)
    assert plain == data and (plain is not data or not isinstance(data, dict | list))
    assert genetic._freeze_graph_data(data) == genetic._structural_key(data) == frozen
    assert genetic._thaw_graph_data(frozen) == data
    text = json.dumps(data, sort_keys=True, separators=(",", ":"))
    assert genetic._canonical_graph_string(data) == text


def test_what_is_no_frozen_form():
    for value, error, message in [
        (("set", ()), TypeError, "^invalid frozen genetic graph data$"),
        (("dict", (("k", ("scalar", 1), 3),)), ValueError, "unpack"),
        (("dict",), IndexError, None),
    ]:
        with pytest.raises(error, match=message):
            genetic._thaw_graph_data(value)


def test_endless_graphs_are_refused():
    endless = graph("r")
    endless["children"].append(endless)
    for form in ("_plain_graph_data", "_structural_key", "_canonical_graph_string"):
        with pytest.raises(RecursionError):
            getattr(genetic, form)(endless)


def test_duplicates():
    a, b = graph("a", {"type": "int", "node": 2}), graph("b")
    same = graph("a", {"type": "int", "node": 2.0})
    other_order = dict(reversed(a.items()))
    assert genetic._deduplicate_graphs(iter([a, b, same, other_order])) == [a, b, other_order]


class Template:
    """Hands out numbers in place of generators, and keeps what it is given back."""

    def __init__(self, batch_size):
        self._batch_size = batch_size
        self.stored = []

    def _rng_for_batch(self):
        return len(self.stored) + 1

    def _store_rng_state(self, rng):
        self.stored.append(rng)


A, B, C, D = map(graph, "ABCD")


@pytest.mark.parametrize(
    ("batch_size", "given", "known", "fresh", "expected", "generated", "duplicates"),
    [
        (4, [], [], None, [], 0, 0),
        (2, [A, B, C], [], None, [A, B], 3, 0),
        (4, [A, A, B], [B], [A, C, D], [A, C, D], 6, 3),
        (4, [A, A], [], [], [A], 2, 1),
        (3, [A, A, A], [A], [A] * 99, [], 63, 63),
    ],
)
def test_duplicates_in_a_batch_are_replaced(
    monkeypatch, batch_size, given, known, fresh, expected, generated, duplicates
):
    def draw(context, count, *, rng):
        assert (context, count, rng) == ("context", 1, 1)
        return [fresh.pop(0)] if fresh else []

    monkeypatch.setattr(genetic, "_fresh_random_candidates", draw)
    template = Template(batch_size)
    seen = set(map(genetic._structural_key, known))
    assert genetic._run_deduplicated_batch("context", template, given, seen) == {
        "graphs": expected,
        "generated_count": generated,
        "duplicate_count": duplicates,
    }
    assert seen == set(map(genetic._structural_key, known + expected))
    assert template.stored == ([] if fresh is None else [1])


def test_fresh_graphs_come_from_the_random_template(monkeypatch):
    drawn = []

    def random_graphs(context, *, rng, log_context, template_name):
        assert log_context is genetic._GENETIC_HALVARIC_LOG_CONTEXT and template_name == "genetic"
        for node in range(rng):
            drawn.append(node)
            yield node

    monkeypatch.setattr(genetic, "_halvaric_graphs", random_graphs)
    assert genetic._fresh_random_candidates(None, 2, 5) == [0, 1] == drawn
    assert genetic._fresh_random_candidates(None, 10**30, 3) == [0, 1, 2]
    assert genetic._fresh_random_candidates(None, 0, 3) == []
    assert genetic._fresh_random_candidates_for_rng(None, 1, 1) == [0]
    monkeypatch.setattr(genetic, "_halvaric_graphs", lambda context, **named: None)
    assert genetic._fresh_random_candidates(None, 2) == []
    monkeypatch.setattr(genetic, "_halvaric_graphs", lambda context, **named: [1, 2, 3])
    assert genetic._fresh_random_candidates(None, 2) == [1, 2]

    for replacement, expected in [
        (lambda context, count: [count], [2]),
        (lambda context, count, *, rng: [rng], [7]),
        (lambda context, count, **named: [named], [{"rng": 7}]),
    ]:
        monkeypatch.setattr(genetic, "_fresh_random_candidates", replacement)
        assert genetic._fresh_random_candidates_for_rng(None, 2, 7) == expected


def test_the_validator_is_the_contexts_own_or_its_backtesters():
    backtester = SimpleNamespace(validate_graph=print)
    for context, expected in [
        (SimpleNamespace(_graph_validator=len, _backtester=backtester), len),
        (SimpleNamespace(_graph_validator="text", _backtester=backtester), print),
        (SimpleNamespace(_backtester=None), None),
    ]:
        assert genetic._graph_validator(context) is expected
