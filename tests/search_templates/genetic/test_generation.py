"""How a generation is put together, from simple sources."""

from types import SimpleNamespace

import pytest

from quillmere.search_templates import genetic


def node(name, *children, kind="rotation"):
    return {"type": kind, "node": name, "children": list(children)}


F, G = node("F", kind="feature"), node("G", kind="feature")


class Rng:
    """Draws the given numbers."""

    def __init__(self, *numbers):
        self.numbers = list(numbers)

    def random(self):
        return self.numbers.pop(0)

    def randrange(self, size):
        return 0


def refuse(graph):
    raise ValueError


@pytest.mark.parametrize(
    ("graph", "limit", "validator", "passes"),
    [
        (node("a", F), 2, None, True),
        (node("a", F), "2", None, True),
        (node("a", node("b", F)), 2.9, None, False),
        (node("a", F), "deep", None, False),
        (None, None, None, True),
        (None, 2, None, False),
        (None, None, len, False),
        (node("a", F), None, refuse, False),
        (node("a", F), None, dict.clear, True),
    ],
)
def test_filters(graph, limit, validator, passes):
    before = repr(graph)
    item = genetic._lineage_candidate_item(
        lambda: [("graph", graph), ("lineage", "other")], "new", limit, validator
    )
    assert item == ({"graph": graph, "lineage": "new"} if passes else None)
    assert repr(graph) == before


def test_a_depth_limit_is_a_positive_integer():
    for given, limit in [(7.9, 7), ("5", 5), (0, None), (-2, None), ("x", None), (None, None)]:
        assert genetic._context_max_depth(SimpleNamespace(max_depth=given)) == limit
    assert genetic._context_max_depth(SimpleNamespace()) is None


PRIOR = [{"graph": F, "correlation": 0.0}]


@pytest.mark.parametrize(
    ("prior", "size", "diversity", "sources", "lineages"),
    [
        (PRIOR, 5, 0.0, "fresh elite", "EFEFE"),
        (PRIOR, 5, 0.5, "fresh elite", "FEFEF"),
        (PRIOR, 3, 0.5, "elite", "EEE"),
        (PRIOR, 3, 0.5, "failing elite", "EEE"),
        (PRIOR, 3, 0.5, "failing", ""),
        ([], 3, 0.0, "fresh elite", "FFF"),
        (None, 0, 0.0, "fresh elite", ""),
    ],
)
def test_fresh_and_elite_graphs_take_turns(prior, size, diversity, sources, lineages):
    def breed(parents, rng):
        assert (parents, rng) == (PRIOR, "rng")
        return {"graph": G}

    factories = {"fresh": lambda: {"graph": F}, "failing": lambda: {}["graph"], "elite": breed}
    fresh, elite = "", None
    for source in sources.split():
        if source == "elite":
            elite = factories[source]
        else:
            fresh = factories[source]
    batch = genetic.compose_next_batch(
        prior, size, "rng", fresh or None, elite, diversity_weight=diversity
    )
    names = {"fresh_random": "F", "elite_derived": "E"}
    assert "".join(names[item["lineage"]] for item in batch) == lineages


@pytest.mark.parametrize(
    ("initial", "index", "prior", "restart", "supply", "expected", "asked"),
    [
        ([F, G, F], 0, None, False, 9, [F, G], None),
        ([], 0, None, True, 9, [], None),
        (None, 0, None, False, 9, [0, 1], 2),
        ([F], 1, None, False, 9, [0, 1], 2),
        (None, 7, [], False, 1, [0], 2),
        (None, 7, PRIOR, True, 9, [1, 2], 3),
        (None, 7, PRIOR, True, 2, [0, 1], 3),
    ],
)
def test_where_a_batch_comes_from(
    monkeypatch, initial, index, prior, restart, supply, expected, asked
):
    def draw(context, count, *, rng):
        assert (context, count) == ("context", asked)
        rng.random()
        return list(range(min(count, supply)))

    monkeypatch.setattr(genetic, "_fresh_random_candidates", draw)
    template = genetic.with_config(batch_size=2, initial_candidates=initial)
    following = template.rng
    if asked:
        following.random()
    assert genetic._candidate_batch("context", template, index, prior, restart) == expected
    assert template.rng.getstate() == following.getstate()


def test_a_failed_generation_is_drawn_again(monkeypatch):
    def fail(context, count, *, rng):
        rng.random()
        raise OSError

    monkeypatch.setattr(genetic, "_fresh_random_candidates", fail)
    template = genetic.with_config()
    before = template.rng.getstate()
    with pytest.raises(OSError):
        genetic._candidate_batch(None, template, 0, None)
    assert template.rng.getstate() == before


EVEN = dict.fromkeys(("crossover", "point_mutation", "subtree_mutation", "hoist_mutation"), 1.0)


@pytest.mark.parametrize(
    ("rates", "drawn", "chosen"),
    [
        (EVEN, 0.5, "point_mutation"),
        (EVEN, 0.51, "subtree_mutation"),
        (EVEN, None, "crossover"),
        ({"crossover": 0.0, "point_mutation": 1.0}, None, "point_mutation"),
        ({"other": 5.0, "hoist_mutation": 1.0}, 0.9, "hoist_mutation"),
        ({"other": 5.0}, 0.1, None),
        ({}, 0.1, None),
    ],
)
def test_operators_are_drawn_by_their_rates(rates, drawn, chosen):
    rng = None if drawn is None else Rng(drawn)
    if chosen is None:
        with pytest.raises(ValueError, match="must contain at least one positive rate$"):
            genetic._choose_operator(rates, rng)
    else:
        assert genetic._choose_operator(rates, rng) == chosen


def test_parents_are_drawn_by_their_scores(monkeypatch):
    monkeypatch.setattr(genetic, "score_candidate", lambda score, **_: score["score"])
    parents = [{"score": score} for score in (3.0, 1.0, 2)]  # weights 2.001, 0.001, 1.001

    def drawn(number):
        return genetic._weighted_parent_index(parents, Rng(number), 0.1, 0.1)

    assert [drawn(number) for number in (0.0, 0.666, 0.6665, 0.67, 1.1)] == [0, 0, 1, 2, 2]
    assert genetic._weighted_parent_index(parents, None, 0.1, 0.1) == 0
    assert genetic._weighted_parent_index(parents[:1], Rng(), 0.1, 0.1) == 0
    with pytest.raises(ValueError, match="^parent selection requires at least one parent$"):
        genetic._weighted_parent_index([], None, 0.1, 0.1)


def test_a_child_gets_the_root_of_its_elite_parent_where_it_fits():
    def restored(child, validator=None):
        return genetic._restore_elite_root_node(child, "elite", 1, validator)["node"]

    def only_own(graph):
        asked.append(graph["node"])
        if graph["node"] == "elite":
            raise ValueError

    asked = []
    assert restored(node("own", F, 3)) == "elite"
    assert restored(node("own", F, F)) == "own"
    assert restored(node("own", F), only_own) == "own"
    assert asked == ["elite", "own"]
    with pytest.raises(ValueError):
        restored(node("own", F), refuse)


A, B = node("A", F), node("B", G, F)


@pytest.mark.parametrize(
    ("operation", "replacements", "crossed", "expected"),
    [
        ("crossover", [], [], node("A", B)),
        ("hoist_mutation", [], [0.5], A),
        ("hoist_mutation", [], [0.4], node("A", B)),
        ("subtree_mutation", [node("N", G)], [0.5], node("A", node("N", G))),
        ("point_mutation", [node("N", G)], [0.5], node("A", G)),
        ("point_mutation", [], [0.5], A),
    ],
)
def test_one_child_of_two_parents(monkeypatch, operation, replacements, crossed, expected):
    def draw(context, count, rng):
        assert count == 3
        return replacements

    monkeypatch.setattr(genetic, "_fresh_random_candidates", draw)
    monkeypatch.setattr(genetic, "_choose_operator", lambda rates, rng: operation)
    validated = []
    context = SimpleNamespace(_graph_validator=validated.append)
    parents = [{"graph": B}, {"graph": A}]  # all are eligible: the last one first
    before, rng = repr(parents), Rng(*crossed)
    child = genetic._elite_derived_graph(context, parents, rng, {"crossover": 0.45}, 1.0)
    assert child == expected
    assert validated[-1] is child and rng.numbers == []
    assert repr(parents) == before


def test_each_parent_is_drawn_where_not_all_are_eligible(monkeypatch):
    monkeypatch.setattr(genetic, "_fresh_random_candidates", lambda *_, **__: [])
    monkeypatch.setattr(genetic, "_choose_operator", lambda rates, rng: "crossover")
    monkeypatch.setattr(genetic, "score_candidate", lambda *_, **__: 0.0)
    monkeypatch.setattr(genetic, "crossover", lambda left, right, **_: (left, right))
    parents = [{"graph": graph} for graph in (A, B, F, G)]
    assert genetic._elite_derived_graph(None, parents, Rng(0.9, 0.1), None, 0.5) == (B, A)


def test_a_child_needs_a_parent():
    with pytest.raises(ValueError, match="^elite-derived graph requires at least one parent$"):
        genetic._elite_derived_graph(None, [], None)
