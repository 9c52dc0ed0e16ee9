import copy
import pickle
import random
from collections import OrderedDict

import plain_operators as plain
import pytest

from quillmere.search_templates import kelvadross


def feature(name="f", *children):
    return {"type": "feature", "node": name, "children": list(children)}


def rotation(name="r", *children):
    return {"type": "rotation", "node": name, "children": list(children)}


def config(value):
    return {"type": "int", "node": value}


F, G, NEW = feature("F"), feature("G"), rotation("new", feature("n"))
A = rotation("A", F, 2)
R = rotation("R", 3, A, "text", G)


class Recorder:
    """Draws the last choice each time, and keeps what it was asked."""

    def __init__(self):
        self.asked = []

    def randrange(self, size):
        self.asked.append(size)
        return size - 1


@pytest.mark.parametrize(
    ("graph", "nodes", "paths", "targets"),
    [
        (R, [R, A], [(), (1,)], [((), (1, 3)), ((1,), (0,))]),
        (rotation(), [rotation()], [()], []),
        ({"type": "rotation"}, [{"type": "rotation"}], [()], []),
        (feature("f", A), [A], [(0,)], [((0,), (0,))]),
        # Below a configuration map a rotation is found, inside a list it is not.
        (rotation("r", {"children": (A,)}, [A]), [..., A], [(), (0, 0)], [((0, 0), (0,))]),
        ({"type": "Rotation", "children": [{"type": "Feature"}]}, [], [], []),
        (OrderedDict(A), [OrderedDict(A)], [()], [((), (0,))]),
        ([A], [], [], []),
    ],
)
def test_walks(graph, nodes, paths, targets):
    nodes = [graph if node is ... else node for node in nodes]
    assert list(kelvadross._walk_rotation_nodes(graph)) == nodes
    assert list(kelvadross._walk_rotation_paths(graph)) == paths
    assert list(kelvadross._walk_rotation_data_child_targets(graph)) == targets
    assert list(kelvadross._walk_rotation_paths(graph, (7,))) == [(7, *path) for path in paths]


OPERATOR_CALLS = [
    # operator, arguments, result, sizes drawn from; the last choice is always taken
    ("crossover", (R, NEW), rotation("R", 3, rotation("A", NEW, 2), "text", G), [2, 1]),
    ("crossover", (F, NEW), NEW, []),
    ("point_mutation", (R, [F, NEW]), rotation("R", 3, NEW, "text", G), [2, 2]),
    ("point_mutation", (R, [F]), R, [1]),
    ("point_mutation", (R, [rotation("")]), R, [1]),
    ("point_mutation", (F, [NEW]), F, [1]),
    ("point_mutation", (R, []), R, []),
    ("subtree_mutation", (R, (5,)), rotation("R", 3, rotation("A", 5, 2), "text", G), [1, 2, 1]),
    ("subtree_mutation", (feature("f", R), [NEW]), NEW, [1]),
    ("subtree_mutation", (rotation("r", 1), [NEW]), NEW, [1]),
    ("subtree_mutation", (R, []), R, []),
    ("hoist_mutation", (R,), A, [1]),
    ("hoist_mutation", (feature("f", R),), A, [2]),
    ("hoist_mutation", (A,), A, []),
    ("hoist_mutation", ("no graph",), "no graph", []),
]


@pytest.mark.parametrize(("name", "arguments", "expected", "asked"), OPERATOR_CALLS)
def test_operators(name, arguments, expected, asked):
    rng, validated = Recorder(), []
    result = getattr(kelvadross, name)(*arguments, rng=rng, validator=validated.append)
    assert result == expected
    assert rng.asked == asked
    assert len(validated) == 1 and validated[0] is result


def test_the_first_choice_is_taken_without_a_generator():
    assert kelvadross.crossover(R, NEW) == rotation("R", 3, NEW, "text", G)
    assert kelvadross.point_mutation(R, [NEW, F]) == NEW
    assert kelvadross.hoist_mutation(R) == A


def odd_graph(rng, depth=4):
    """A graph with everything that callers put into one."""
    if depth == 0 or rng.random() < 0.2:
        return feature(f"f{rng.randrange(9)}", *([odd_graph(rng, 1)] if rng.random() < 0.1 else []))
    children = [odd_graph(rng, depth - 1) for _ in range(rng.randrange(1, 4))]
    children += [config(rng.randrange(99)), rng.choice([1, "text", None, ["list"], (1, 2)])]
    if rng.random() < 0.2:
        children.append(rng.choice(children))  # one node in two places
    rng.shuffle(children)
    node = rotation(f"r{rng.randrange(9)}", *children)
    if rng.random() < 0.05:
        node["children"] = tuple(children)
    return OrderedDict(node) if rng.random() < 0.03 else node


def containers(value):
    if isinstance(value, dict | list | tuple):
        if not isinstance(value, tuple):
            yield id(value)
        for item in value.values() if isinstance(value, dict) else value:
            yield from containers(item)


def test_random_calls_agree_with_the_plain_operators():
    source = random.Random(6)
    for _ in range(3_000):
        graph, other, third = (odd_graph(source) for _ in range(3))
        name, arguments = source.choice(
            [
                ("crossover", (graph, other)),
                ("point_mutation", (graph, [other, third])),
                ("subtree_mutation", (graph, [other, third])),
                ("hoist_mutation", (graph,)),
            ]
        )
        before = pickle.dumps(arguments)
        seed = source.random()
        ours, theirs = random.Random(seed), random.Random(seed)
        result = getattr(kelvadross, name)(*arguments, rng=ours)
        # Pickled, two values are the same only if the same nodes stand in several places.
        assert pickle.dumps(result) == pickle.dumps(getattr(plain, name)(*arguments, rng=theirs))
        assert ours.getstate() == theirs.getstate()
        assert pickle.dumps(arguments) == before
        assert not set(containers(result)) & set(containers(arguments))


def test_what_cannot_be_done_leaves_the_graphs_alone():
    class Drawing:
        def __init__(self, answer):
            self.answer = answer

        def randrange(self, size):
            return self.answer

    endless = rotation("r", 1)
    endless["children"].append(endless)
    before = copy.deepcopy(R)
    for error, call in [
        (ValueError, lambda: kelvadross.crossover(R, [NEW], Drawing(None))),
        (IndexError, lambda: kelvadross.crossover(R, NEW, Drawing(2))),
        (IndexError, lambda: kelvadross.hoist_mutation(R, Drawing(10**30))),
        (TypeError, lambda: kelvadross.subtree_mutation(R, [NEW], Drawing("0"))),
        (RecursionError, lambda: kelvadross.crossover(endless, NEW)),
        (ZeroDivisionError, lambda: kelvadross.crossover(R, NEW, validator=lambda graph: 1 / 0)),
    ]:
        with pytest.raises(error):
            call()
    assert before == R


def test_a_generator_may_change_the_graph_that_is_hoisted_from():
    class Clearing:
        def randrange(self, size):
            graph["children"].clear()
            return size - 1

    graph = rotation("r", rotation("a"), rotation("b", feature()))
    assert kelvadross.hoist_mutation(graph, Clearing()) == rotation("b", feature())


def test_operators_use_what_is_bound_in_the_module(monkeypatch):
    monkeypatch.setattr(kelvadross, "deepcopy", lambda value: copy.deepcopy(value) | {"copied": 1})
    monkeypatch.setattr(kelvadross, "_is_data_graph_child", lambda child: child == "text")
    assert kelvadross.crossover(R, F) == R | {
        "copied": 1,
        "children": [3, A, F | {"copied": 1}, G],
    }
