"""The four graph operators as a plain Python program.

The benchmark measures the compiled operators against it, and their tests compare every result with it.
"""

from copy import deepcopy


def is_data_child(child):
    return isinstance(child, dict) and child.get("type") in ("feature", "rotation")


def rotations(graph, path=()):
    """Each rotation node in pre-order, with its path."""
    if not isinstance(graph, dict):
        return
    if graph.get("type") == "rotation":
        yield path, graph
    for index, child in enumerate(graph.get("children", ())):
        yield from rotations(child, (*path, index))


def draw(rng, choices):
    return choices[0 if rng is None else rng.randrange(len(choices))]


def replace(graph, path, replacement):
    if not path:
        return replacement
    parent = graph
    for index in path[:-1]:
        parent = parent["children"][index]
    children = list(parent["children"])
    children[path[-1]] = replacement
    parent["children"] = children
    return graph


def replace_random_data_child(graph, replacement, rng):
    targets = []
    for path, node in rotations(graph):
        slots = [
            index for index, child in enumerate(node.get("children", ())) if is_data_child(child)
        ]
        if slots:
            targets.append((path, slots))
    if not targets:
        return replacement
    path, slots = draw(rng, targets)
    return replace(graph, (*path, draw(rng, slots)), replacement)


def crossover(parent_a, parent_b, rng=None):
    left, right = deepcopy(parent_a), deepcopy(parent_b)
    return replace_random_data_child(left, right, rng)


def point_mutation(graph, replacements, rng=None):
    base = deepcopy(graph)
    if not replacements:
        return base
    replacement = deepcopy(draw(rng, replacements))
    paths = [path for path, _ in rotations(base)]
    if paths and replacement.get("type") == "rotation" and replacement.get("node"):
        return replace(base, draw(rng, paths), replacement)
    return base


def subtree_mutation(graph, replacements, rng=None):
    base = deepcopy(graph)
    if not replacements:
        return base
    replacement = deepcopy(draw(rng, replacements))
    if base.get("type") != "rotation":
        return replacement
    return replace_random_data_child(base, replacement, rng)


def hoist_mutation(graph, rng=None):
    below = [node for _, node in rotations(graph) if node is not graph]
    return deepcopy(draw(rng, below) if below else graph)
