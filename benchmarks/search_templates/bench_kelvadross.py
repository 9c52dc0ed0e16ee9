import random
from copy import deepcopy

import plain_operators
from comparison import compare
from deap import gp

from quillmere.search_templates import kelvadross


def graph(rng, nodes):
    """A graph of this many nodes, configuration values among them."""
    if nodes == 1:
        return {"type": "feature", "node": f"feature_{rng.randrange(50)}", "children": []}
    config = [{"type": "int", "node": 20}] if nodes > 2 else []
    inputs = nodes - 1 - len(config)
    parts = [inputs // 2, inputs - inputs // 2] if inputs > 1 else [inputs]
    children = [graph(rng, part) for part in parts] + config
    return {"type": "rotation", "node": f"rotation_{rng.randrange(50)}", "children": children}


def flat_tree(node):
    """The same expression as DEAP holds it: a list of nodes in pre-order."""
    if node["type"] != "rotation":
        kind = float if node["type"] == "feature" else int
        return gp.PrimitiveTree([gp.Terminal(node["node"], True, kind)])
    children = [flat_tree(child) for child in node["children"]]
    kinds = [child.root.ret for child in children]
    return gp.PrimitiveTree([gp.Primitive(node["node"], kinds, float), *sum(children, [])])


graphs = {}
for nodes, target in ((36, 5), (511, 5)):
    source = random.Random(nodes)
    a, b = graphs[nodes] = graph(source, nodes), graph(source, nodes)
    ours, theirs = random.Random(1), random.Random(1)
    compare(
        f"crossover of two graphs of {nodes} nodes",
        lambda a=a, b=b, rng=ours: kelvadross.crossover(a, b, rng),
        lambda a=a, b=b, rng=theirs: plain_operators.crossover(a, b, rng),
        target=target,
    )

rng = random.Random(1)
a, b = graphs[36]
tree_a, tree_b = flat_tree(a), flat_tree(b)
compare(
    "crossover of two graphs of 36 nodes",
    lambda: kelvadross.crossover(a, b, rng),
    lambda: gp.cxOnePoint(deepcopy(tree_a), deepcopy(tree_b)),
    target=0.7,
    name="DEAP with flat trees",
    same=lambda graph, trees: len(trees) == 2,
)
