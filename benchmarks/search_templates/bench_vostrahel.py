import logging
import random
from dataclasses import dataclass
from types import SimpleNamespace

from comparison import compare
from search_templates import plain_rotation_filter, plain_yield_maps

from quillmere.search_templates import _vostrahel as support

rng = random.Random(7)
logging.getLogger("quillmere.search_templates").setLevel(logging.CRITICAL)


class Registry:
    def __init__(self, entries):
        self.entries = entries

    def has(self, name):
        return name in self.entries

    def get_entry(self, name):
        return self.entries[name]


CONFIG = [
    {"name": "window", "type": "int", "default": 30, "min": 1, "max": 390},
    {"name": "scale", "type": "float", "default": 0.5, "min": 0.0, "max": 10.0},
    {"name": "lag", "type": "int", "default": 5, "min": 1, "max": 60},
]


def function(index):
    inputs = [{"name": name, "type": "data"} for name in ("x", "y")[: rng.randint(1, 2)]]
    params = inputs + [dict(param) for param in CONFIG[: rng.randint(2, 3)]]
    if index % 10 == 0:
        params[-1]["default"] = None
    return {
        "name": f"rotation_{index}",
        "function_type": "rotation",
        "function_family": "arithmetic",
        "function_subfamily": "moving",
        "module_path": f"functions.rotations.arithmetic.rotation_{index}",
        "stateful": True,
        "arity": len(inputs),
        "param_schema": params,
    }


def registered(fn):
    """The registry declares the same parameters, and leaves some defaults to the vocabulary."""
    params = [dict(param) for param in fn["param_schema"]]
    params[-1].pop("default", None)
    return SimpleNamespace(
        function_type="rotation",
        family=fn["function_family"],
        subfamily=fn["function_subfamily"],
        param_schema=params,
        stateful=True,
        arity=fn["arity"],
        engine_only=False,
        factory=function,
    )


functions = [function(index) for index in range(2000)]
registry = Registry({fn["name"]: registered(fn) for fn in functions})
for title, known in (("", None), (" with a registry", registry)):
    compare(
        f"filter of 2,000 functions{title}",
        lambda known=known: support._signal_generation_safe_rotations(functions, 97, 40, known),
        lambda known=known: plain_rotation_filter.safe_rotations(functions, 97, 40, known),
        target=1.2,
    )


@dataclass(slots=True)
class Window:
    yield_rate: float


@dataclass(slots=True)
class Row:
    group_key: tuple
    windows: list
    evaluation_count: int


def analytics(names_per_side):
    names = [f"name_{index}" for index in range(500)]

    def row():
        group_key = tuple(rng.sample(names, names_per_side) for _ in range(2))
        return Row(group_key, [Window(rng.uniform(-1, 3))], rng.randint(1, 50))

    return SimpleNamespace(rows=[row() for _ in range(10_000)])


for names_per_side, target in ((8, 3), (64, 3)):
    rows = analytics(names_per_side)
    compare(
        f"yield rates from 10,000 rows of {names_per_side} + {names_per_side} names",
        lambda rows=rows: support._halvaric_yield_maps(rows),
        lambda rows=rows: plain_yield_maps.yield_maps(rows),
        target=target,
        rounds=3,
    )
