"""A made-up market with one effect to find.

Returns are noise, except that each leans a little against the money that moved in the
same asset over the last half hour (return times volume). A good search finds just that.
"""

from dataclasses import dataclass

import numpy as np

MINUTES_PER_DAY = 390
LOOKBACK = 30
LEAN = 0.1

# What a signal can read, and the families of functions that take nothing but this.
FEATURES = {
    "return": (),
    "volume": (),
    "money": (),
    "close": ("price",),
    "high": ("price",),
    "low": ("price",),
}


def is_taken_by(family: str, feature: str) -> bool:
    is_selective = any(family in families for families in FEATURES.values())
    return not is_selective or family in FEATURES[feature]


@dataclass(frozen=True)
class Market:
    """Minute bars: every array has a row for each minute and a column for each asset."""

    returns: np.ndarray
    features: dict[str, np.ndarray]
    number: int = 1


def make_market(seed: int, *, days: int = 10, assets: int = 40, lean: float = LEAN) -> Market:
    rng = np.random.default_rng(seed)
    shape = (days * MINUTES_PER_DAY, assets)
    returns = rng.normal(0.0, 0.001, shape)
    volume = rng.lognormal(-0.125, 0.5, shape)

    money = np.zeros(shape)
    for minute in range(len(returns)):
        if minute >= LOOKBACK:
            returns[minute] -= lean * money[minute - LOOKBACK : minute].mean(axis=0)
        money[minute] = returns[minute] * volume[minute]

    close = rng.uniform(10.0, 200.0, assets) * np.cumprod(1.0 + returns, axis=0)
    features = {
        "return": returns,
        "volume": volume,
        "money": money,
        "close": close,
        "high": close * (1.0 + np.abs(rng.normal(0.0, 0.0005, shape))),
        "low": close * (1.0 - np.abs(rng.normal(0.0, 0.0005, shape))),
    }
    return Market(returns, features, seed)
