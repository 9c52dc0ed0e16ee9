"""The functions that signals are made of.

Each is declared once. Its arguments without a default are data, which it can read but not change;
those with one are settings, such as a window in minutes. Every function gives finite numbers for
finite numbers. The subfamily says what is better about a signal once the function stands above it.

Give a function that you have changed another name: what was evaluated under the old one is known.
"""

import inspect
from collections.abc import Callable
from dataclasses import dataclass

import numpy as np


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
    return x.argsort(axis=1, kind="stable").argsort(axis=1) / x.shape[1]


@rotation("cross_section", "centring")
def relative(x):
    return x - x.mean(axis=1, keepdims=True)


@rotation("cross_section", "mixing")
def blend(x, y):
    """The mean of two signals, each scaled to the same size."""
    return (_scaled(x) + _scaled(y)) / 2.0


def _scaled(x):
    size = np.abs(x).mean(axis=1, keepdims=True)
    return np.divide(x, size, out=np.zeros_like(x), where=size > 1e-12)


def _mean(x, window):
    sums = np.cumsum(x, axis=0)
    sums[window:] -= sums[:-window].copy()
    minutes = np.minimum(np.arange(1, len(x) + 1), window)
    return sums / minutes[:, np.newaxis]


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
