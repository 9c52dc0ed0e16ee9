import math
from collections.abc import Mapping, Sequence

import numpy as np
from comparison import compare

from quillmere.simulation import calderun


def json_ready(value):
    if type(value).__module__.partition(".")[0] == "numpy" and hasattr(value, "tolist"):
        return json_ready(value.tolist())
    if isinstance(value, float) and not math.isfinite(value):
        return "NaN" if math.isnan(value) else "Infinity" if value > 0 else "-Infinity"
    if isinstance(value, Mapping):
        return {str(key): json_ready(item) for key, item in value.items()}
    if isinstance(value, list | tuple):
        return [json_ready(item) for item in value]
    return value


def inventory_record(values):
    counts = dict.fromkeys(("row_count", *calderun._COUNT_FIELDS), 0)
    counts["row_count"] = len(values)
    finite = []
    for value in values:
        if value is None:
            counts["null_count"] += 1
        elif isinstance(value, bool) or not isinstance(value, int | float):
            counts["malformed_count"] += 1
        elif math.isfinite(number := float(value)):
            finite.append(number)
        else:
            counts["nonfinite_count"] += 1
    counts["finite_count"] = len(finite)
    mean = sum(finite) / len(finite) if finite else None
    return counts | {
        "min": min(finite, default=None),
        "max": max(finite, default=None),
        "mean": mean,
    }


def matrix_inventory(matrix, labels):
    cells = {label: [] for label in labels}
    for row in matrix.tolist():
        if not isinstance(row, Sequence) or len(row) > len(labels):
            raise ValueError(row)
        for label, cell in zip(labels, row, strict=True):
            cells[label].append(cell)
    return {label: inventory_record(column) for label, column in cells.items()}


def measures_by_numpy(matrix):
    finite = np.isfinite(matrix).sum(axis=0)
    low, high = np.nanmin(matrix, axis=0), np.nanmax(matrix, axis=0)
    return [finite, low, high, np.nanmean(matrix, axis=0)]


rng = np.random.default_rng(5)
lists = rng.standard_normal((1000, 60)).tolist()
compare(
    "JSON-safe copy of 1000 lists of 60 floats",
    lambda: calderun.json_ready(lists),
    lambda: json_ready(lists),
    target=25,
)

matrix = rng.standard_normal((100_000, 20))
matrix[rng.random(matrix.shape) < 0.02] = np.nan
labels = [f"column {i}" for i in range(20)]


def records():
    return calderun.build_matrix_column_inventory(matrix, labels)["columns"]


compare(
    "inventory of a matrix of 100,000 by 20",
    records,
    lambda: matrix_inventory(matrix, labels),
    target=100,
    rounds=3,
)
compare(
    "inventory of a matrix of 100,000 by 20",
    records,
    lambda: measures_by_numpy(matrix),
    name="NumPy",
    target=3.5,
    same=lambda ours, theirs: np.allclose(
        [
            [record[key] for record in ours.values()]
            for key in ("finite_count", "min", "max", "mean")
        ],
        theirs,
    ),
)
