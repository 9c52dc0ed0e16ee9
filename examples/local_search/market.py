"""A made-up market with one effect to find.

Returns are noise, except that each leans a little against the money that moved in the
same asset over the last half hour (return times volume). A good search finds just that.
"""

from dataclasses import dataclass

import numpy as np

MINUTES_PER_DAY = 390
LOOKBACK = 30
LEAN = 0.12
# Of a price within a minute. Beyond it are splits and wrong prices: hardly what anyone earns or loses.
LARGEST_RATIO = 1.8

# What a signal can read, and the families of functions that take nothing but this. Of a market of
# your own, it names the prices and volumes that have other names: FEATURES["vwap"] = ("price",)
FEATURES = {
    "return": (),
    "volume": (),
    "money": (),
    "open": ("price",),
    "close": ("price",),
    "high": ("price",),
    "low": ("price",),
}


def is_taken_by(family: str, feature: str) -> bool:
    is_selective = any(family in families for families in FEATURES.values())
    return not is_selective or family in FEATURES.get(feature, ())


def as_bars(name: str, values: np.ndarray, shape: tuple[int, int]) -> np.ndarray:
    """The values as numbers without gaps that can only be read.

    What one signal could change in place, all later ones would be traded on.
    """
    values = np.asarray(values, float)
    try:
        bars = np.broadcast_to(values, shape)
    except ValueError:
        raise ValueError(f"{name} has the shape {values.shape}, not {shape}") from None
    if not np.isfinite(bars).all():
        gaps = np.argwhere(~np.isfinite(bars))
        row, column = gaps[0]
        raise ValueError(f"{name} has gaps ({len(gaps)}): the first in row {row}, column {column}")
    return bars


def have_other_names(*tables) -> bool:
    """Those of the rows or columns in two tables of pandas. What is one for all is broadcast."""
    axes = zip(*(reversed(getattr(table, "axes", [])) for table in tables), strict=False)
    return any(len(left) == len(right) > 1 and not (left == right).all() for left, right in axes)


@dataclass(frozen=True)
class Market:
    """Minute bars: every array has a row for each minute and a column for each asset. Of other bars,
    `rows_per_year` says how many a year has.

    A feature has to be known when the minute of its row ends. What a signal makes of it is traded in the
    next minute, and earns the returns of those after that.

    Signals that were evaluated on one are known on all that have its name and number. The service
    gets both with a signal.
    """

    returns: np.ndarray
    features: dict[str, np.ndarray]  # what a signal can read
    number: int = 1
    name: str = "my market"
    rows_per_year: float = 252 * MINUTES_PER_DAY

    def __post_init__(self):
        shape = np.shape(self.returns)
        if len(shape) != 2:
            raise ValueError(f"returns has the shape {shape}, not one of minutes and assets")
        for name, table in self.features.items():
            if have_other_names(table, self.returns):
                raise ValueError(f"{name} has other rows or columns than returns, or another order")
        features = {name: as_bars(name, values, shape) for name, values in self.features.items()}
        object.__setattr__(self, "returns", as_bars("returns", self.returns, shape))
        object.__setattr__(self, "features", features)


def market_of(close, volume, *, name: str = "my market", **others) -> Market:
    """A market of your own. All are tables of pandas with a row for each minute, hour or day and a column
    for each asset: the price of the last trade, how much was traded, and whatever else a signal may read.
    It reads volumes and prices as shares of the asset's mean until then.

    A signal reads the last price, but trades at the next one: at the last, nobody would. Where the volume
    of an asset is unknown, each of its prices is taken for a trade, so leave gaps where there was none. If
    you have no volume at all, give `close * 0`.
    """
    tables = {"close": close, "volume": volume} | others
    tables = {key: each_minute_once(key, table) for key, table in tables.items()}
    close = tables.pop("close")
    tables["volume"] = tables["volume"].fillna(0.0)
    # Checked, and without names: those of a single asset may say what each table holds.
    features = Market(close.fillna(0.0), tables).features
    volume = features["volume"]
    # Vendors repeat the last price when nothing is traded.
    close = close.where((volume > 0.0) | ~volume.any(axis=0))
    if (close < 0.0).any(axis=None):
        raise ValueError("close has negative prices: drop wrong ones, adjust others by factors")

    def moves(prices):
        ratios = prices / prices.shift()
        is_usual = (ratios > 1.0 / LARGEST_RATIO) & (ratios < LARGEST_RATIO)
        return ratios.where(is_usual, 1.0) - 1.0

    for key, values in features.items():
        if key == "volume" or "price" in FEATURES.get(key, ()):
            features[key] = against_usual(values)
    features["return"] = moves(close.ffill().bfill())
    days = (close.index[-1] - close.index[0]).days + 1
    returns = moves(close.bfill().ffill())
    return Market(returns, features, name=name, rows_per_year=365 * len(close) / days)


def against_usual(values: np.ndarray) -> np.ndarray:
    """Vendors adjust old prices and volumes for each later split, so that by themselves they tell who will
    rise. As shares of the asset's mean until then, they do not.
    """
    total, rows = values.cumsum(axis=0), (values > 0.0).cumsum(axis=0)
    return np.divide(values * rows, total, out=np.zeros_like(total), where=total > 0.0)


def each_minute_once(name: str, table):
    """In the order of time. What a vendor delivers last of a minute counts."""
    rows = table.index
    # Rows that are merely counted may begin with the newest, and text has "10:00" before "9:59".
    if rows.inferred_type != "datetime64":
        raise ValueError(
            f"{name} needs the date and time of each row as its index: pandas.to_datetime reads text,"
            ' and numbers with their unit or format, as in unit="ms"'
        )
    is_in_order = rows.is_unique and rows.is_monotonic_increasing
    return table if is_in_order else table.groupby(level=0).last()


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
    return Market(returns, features, seed, "made-up exchange")
