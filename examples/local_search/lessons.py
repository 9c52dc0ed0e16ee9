"""What the signals so far teach about the words they are made of.

A name that good signals hold more often than others do is drawn more often from now on.
"""

from collections import Counter
from collections.abc import Collection
from dataclasses import dataclass

from .signals import Signal, names

GOOD_SHARPE = 20.0

# Every name starts as if it had been in this many more signals, with average luck.
# Without them an early run of bad luck would switch a name off for good.
_PRIOR_SIGNALS = 20


@dataclass(frozen=True)
class Analytics:
    rows: list[dict]


def learn(signals: Collection[Signal]) -> Analytics:
    good = [signal for signal in signals if signal.sharpe > GOOD_SHARPE]
    if not good:
        return Analytics([])
    average = len(good) / len(signals)
    rows = []
    for kind, row_type in (("rotation", "function"), ("feature", "feature")):
        held = _holders(signals, kind)
        held_by_good = _holders(good, kind)
        for name, count in held.items():
            share = (held_by_good[name] + _PRIOR_SIGNALS * average) / (count + _PRIOR_SIGNALS)
            rows.append(
                {
                    "type": row_type,
                    "name": name,
                    "yield_rate": share / average - 1.0,
                    "evaluation_count": count,
                }
            )
    return Analytics(rows)


def _holders(signals: Collection[Signal], kind: str) -> Counter:
    """How many signals hold each name."""
    return Counter(name for signal in signals for name in dict.fromkeys(names(signal.graph, kind)))
