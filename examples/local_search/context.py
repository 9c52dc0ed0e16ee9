"""What a search template is given: the words of a signal, its limits, and what is known so far."""

from dataclasses import dataclass

from .backtester import Backtester
from .market import FEATURES
from .rotations import ROTATIONS


@dataclass(frozen=True)
class EraConfig:
    max_depth: int = 4
    max_node_count: int = 40
    buffer_duration_minutes: int = 5 * 390  # over all levels: a window may take an equal share
    frequency: str = "1min"
    is_correlation_threshold: float = 0.7  # with the signals of a pool


class SearchContext:
    def __init__(self, backtester: Backtester):
        self.era_config = EraConfig()
        self.max_depth = self.era_config.max_depth + 1  # a repair adds a level
        self.thresholds = backtester.thresholds
        self.vocabulary = {
            "functions": [rotation.vocabulary_entry() for rotation in ROTATIONS.values()],
            "features": [
                {"name": name, "rotation_families": list(FEATURES.get(name, ()))}
                for name in backtester.market.features
            ],
        }
        # Replaced after each batch, never changed in place: only another object is read anew.
        self.analytics = None
        self._backtester = backtester
