"""Whole searches with the real generator, operators and validator, scored by a plain function."""

import os
import random
import subprocess
import sys
from itertools import islice
from statistics import fmean

import pytest
from local_search.backtester import Backtester
from local_search.context import SearchContext
from local_search.market import make_market
from local_search.rotations import Rotation

from quillmere.search_templates import _engine, genetic, halvaric

DATA, WINDOW = {"type": "data"}, {"type": "int"}


class Registry:
    """Forty functions of one or two signals, some with a window. None is ever run."""

    def __init__(self):
        self.functions = {}
        for number in range(40):
            schema = {"x": DATA} if number % 4 else {"x": DATA, "y": DATA}
            if number % 3 == 0:
                schema["window"] = WINDOW | {"default": 10 + number}
            name = f"function_{number}"
            self.functions[name] = Rotation(name, "any", number % 3 == 0, schema, len)

    def has(self, name):
        return name in self.functions

    def get_entry(self, name):
        return self.functions[name]


def make_context():
    backtester = Backtester(make_market(1, days=1, assets=1))
    backtester.registry = Registry()
    context = SearchContext(backtester)
    functions = backtester.registry.functions.values()
    context.vocabulary["functions"] = [function.vocabulary_entry() for function in functions]
    return context


def breed(context, seed, generations, quality):
    """The graphs of each generation; all results of one are parents of the next."""
    template = genetic.with_config()
    template._store_rng_state(random.Random(seed))
    seen, results = set(), []
    for index in range(generations):
        batch = genetic._candidate_batch(context, template, index, results)
        graphs = genetic._run_deduplicated_batch(context, template, batch, seen)["graphs"]
        results = [
            {"graph": graph, "quality_score": quality(graph), "correlation": 0.0}
            for graph in graphs
        ]
        yield graphs


def overlap_with(hidden):
    return lambda graph: genetic._graph_similarity(graph, hidden)


def hidden_graph(context, seed):
    return next(halvaric._halvaric_graphs(context, random.Random(-seed)))


def print_generations():
    context = make_context()
    quality = overlap_with(hidden_graph(context, 7))
    for graphs in breed(context, 7, 20, quality):
        print(*map(genetic._canonical_graph_string, graphs), sep="\n")


def test_a_search_can_be_replayed():
    script = "import test_breeding; test_breeding.print_generations()"
    paths = os.pathsep.join([os.path.dirname(__file__), *sys.path])
    first, second = (
        subprocess.run(
            [sys.executable, "-c", script],
            env={**os.environ, "PYTHONHASHSEED": hash_seed, "PYTHONPATH": paths},
            capture_output=True,
            text=True,
            timeout=60,
            check=True,
        ).stdout
        for hash_seed in ("1", "2")
    )
    assert first == second
    assert first.count("\n") == 20 * genetic.DEFAULT_BATCH_SIZE


def test_every_graph_is_new_valid_and_within_the_limits():
    context = make_context()
    quality = overlap_with(hidden_graph(context, 7))
    graphs = [graph for graphs in breed(context, 7, 20, quality) for graph in graphs]
    for graph in graphs:
        context._backtester.validate_graph(graph)
        assert _engine._graph_depth_for_attempt_marker(graph) <= context.max_depth
    assert len(set(map(genetic._structural_key, graphs))) == len(graphs)


@pytest.mark.whole_search
def test_bred_graphs_are_better_than_random_ones():
    context = make_context()
    bred, drawn = [], []
    for seed in range(10):
        quality = overlap_with(hidden_graph(context, seed))
        last = list(breed(context, seed, 25, quality))[-5:]
        bred += [quality(graph) for graphs in last for graph in graphs]
        random_graphs = halvaric._halvaric_graphs(context, random.Random(seed))
        drawn += map(quality, islice(random_graphs, sum(map(len, last))))
    assert fmean(bred) > 1.25 * fmean(drawn)
