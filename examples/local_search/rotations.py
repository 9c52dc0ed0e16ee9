"""The functions that signals are made of.

Each is declared once. Its arguments without a default are data, which it can read but not change;
those with one are settings, such as a window of up to 390 minutes. Every function gives finite numbers
for finite numbers, and for a minute looks at no later one. The subfamily says what is better about a
signal once the function stands above it.

Give a function that you have changed another name: what was evaluated under the old one is known.
"""

import inspect
from collections.abc import Callable
from dataclasses import dataclass

import numpy as np

from .market import MINUTES_PER_DAY


@dataclass(frozen=True)
class Rotation:
    """What the backtester's registry tells of a function."""

    name: str
    family: str
    stateful: bool
    param_schema: dict[str, dict]
    factory: Callable
    subfamily: str = "other"
    function_type: str = "rotation"

    def vocabulary_entry(self) -> dict:
        return {
            "name": self.name,
            "function_type": self.function_type,
            "function_family": self.family,
            "function_subfamily": self.subfamily,
            "param_schema": self.param_schema,
        }


ROTATIONS: dict[str, Rotation] = {}


def rotation(family: str, subfamily: str = "other", *, stateful: bool = False):
    """Declares a function. A stateful one looks back over earlier minutes."""

    def declare(function):
        schema = {}
        for name, parameter in inspect.signature(function).parameters.items():
            if parameter.default is parameter.empty:
                schema[name] = {"type": "data"}
            else:
                kind = type(parameter.default).__name__
                if kind not in ("int", "float", "bool"):
                    raise TypeError(f"{name}={parameter.default!r} is no int, float or bool")
                if stateful and kind == "int" and parameter.default > MINUTES_PER_DAY:
                    raise ValueError(f"{name}={parameter.default} is above {MINUTES_PER_DAY}")
                schema[name] = {"type": kind, "default": parameter.default}
        name = function.__name__
        ROTATIONS[name] = Rotation(name, family, stateful, schema, function, subfamily)
        return function

    return declare


@rotation("arithmetic", "sign")
def negate(x):
    return -x


@rotation("arithmetic")
def add(x, y):
    return x + y


@rotation("arithmetic")
def subtract(x, y):
    return x - y


@rotation("arithmetic")
def multiply(x, y):
    return x * y


@rotation("arithmetic", "levelling")
def signed_root(x):
    return np.sign(x) * np.sqrt(np.abs(x))


@rotation("cross_section", "levelling")
def rank(x):
    """Equal values share the mean of their places: the order of the assets may know the future."""
    order = x.argsort(axis=1)
    values = np.take_along_axis(x, order, axis=1)
    is_new = np.ones(x.shape, bool)
    is_new[:, 1:] = values[:, 1:] != values[:, :-1]
    first = np.flatnonzero(is_new)
    sharing = np.diff(first, append=x.size)
    places = np.repeat(first + (sharing - 1) / 2.0, sharing).reshape(x.shape)
    places -= np.arange(0, x.size, x.shape[1])[:, np.newaxis]
    ranks = np.empty(x.shape)
    np.put_along_axis(ranks, order, places / x.shape[1], axis=1)
    return ranks


@rotation("cross_section", "centring")
def relative(x):
    return x - _level(x)


def _level(x):
    """The mean of each minute, in whichever order the assets stand, and of equal values just that."""
    values = np.sort(x, axis=1)
    middle = values[:, x.shape[1] // 2, np.newaxis]
    return middle + (values - middle).mean(axis=1, keepdims=True)


@rotation("cross_section", "mixing")
def blend(x, y):
    """The mean of two signals, each scaled to the same size."""
    return (_scaled(x) + _scaled(y)) / 2.0


def _scaled(x):
    size = _level(np.abs(x))
    return np.divide(x, size, out=np.zeros_like(x), where=size > 0.0)


def _mean(x, window):
    """Over the last minutes. Nothing from before them is left in it, nor any rounding of equal values,
    as it would be in a difference of running totals: `rank` would make a signal of that.
    """
    blocks = np.zeros((-(-len(x) // window), window, x.shape[1]))
    blocks.reshape(-1, x.shape[1])[: len(x)] = x
    first = blocks[:, :1].copy()
    before = blocks[:-1] - first[1:]  # what a window holds of the block before
    blocks -= first
    for minute in range(1, window):
        blocks[:, minute] += blocks[:, minute - 1]
        before[:, -minute - 1] += before[:, -minute]
    blocks[1:, :-1] += before[:, 1:]
    blocks[0] /= np.arange(1, window + 1)[:, np.newaxis]
    blocks[1:] /= window
    blocks += first
    return blocks.reshape(-1, x.shape[1])[: len(x)]


@rotation("time_series", "smoothing", stateful=True)
def fast_mean(x, window=10):
    return _mean(x, window)


@rotation("time_series", "smoothing", stateful=True)
def mean(x, window=30):
    return _mean(x, window)


@rotation("time_series", "smoothing", stateful=True)
def slow_mean(x, window=60):
    return _mean(x, window)


@rotation("time_series", stateful=True)
def change(x, window=5):
    changes = np.zeros_like(x)
    changes[window:] = x[window:] - x[:-window]
    return changes


@rotation("time_series", stateful=True)
def spread(x, window=30):
    """How widely the values were scattered lately."""
    return np.sqrt(_mean((x - _mean(x, window)) ** 2, window))


@rotation("price", stateful=True)
def trend(price, window=60):
    """How far the price stands above its mean, as a share of it."""
    usual = _mean(price, window)
    return np.divide(price - usual, np.abs(usual), out=np.zeros_like(price), where=usual != 0.0)
