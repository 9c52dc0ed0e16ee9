from comparison import compare

from quillmere.search_templates import tarnwick


def children_of(graph):
    children = (
        graph.get("children", ()) if isinstance(graph, dict) else getattr(graph, "children", ())
    )
    return children if isinstance(children, list | tuple) else ()


def feature_names(graphs):
    names = set()
    waiting = list(graphs)
    while waiting:
        graph = waiting.pop()
        if isinstance(graph, dict):
            kind, name = graph.get("type"), graph.get("node")
        else:
            kind, name = getattr(graph, "type", None), getattr(graph, "node", None)
        if kind == "feature" and isinstance(name, str) and name:
            names.add(name)
        waiting.extend(children_of(graph))
    return tuple(sorted(names))


FEATURES = [f"feature_{number}" for number in range(500)]
FUNCTIONS = [f"function_{number}" for number in range(50)]


def tree(seed, depth=2):
    """1 + 10 + 100 nodes, as the search makes them: with names from its vocabulary."""
    if depth == 0:
        return {"type": "feature", "node": FEATURES[seed % 500], "children": []}
    children = [tree(seed * 7 + child, depth - 1) for child in range(10)]
    return {"type": "rotation", "node": FUNCTIONS[seed % 50], "children": children}


graphs = [tree(seed) for seed in range(2000)]
compare(
    "features of 2,000 graphs of 111 nodes",
    lambda: tarnwick.feature_names_from_graphs(graphs),
    lambda: feature_names(graphs),
    target=2,
)
