"""Data that several benchmarks walk through."""

import random


def nested(scalars):
    """A nested value with this many scalars: numbers and texts in lists in dictionaries."""
    rng = random.Random(7)
    return [
        {f"row {i}": [rng.random() for _ in range(7)] + [i, f"name_{i}"]}
        for i in range(scalars // 10)
    ]
