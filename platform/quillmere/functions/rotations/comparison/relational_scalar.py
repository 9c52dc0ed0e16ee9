"""Rotations that compare the values of a day with a number."""

import numpy as np


def comparison_relational_scalar_92fbe4(*, value, N_alloc):
    """1 where a value is less than `value`, else 0; NaN where it is missing or masked out."""

    def rotate(row, *, context):
        in_universe = context.universe_mask[context.current_day_index] != 0
        return np.where(in_universe & ~np.isnan(row), (row < value).astype(float), np.nan)

    return rotate
