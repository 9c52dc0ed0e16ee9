"""Draws random expression graphs from weighted names."""

from bisect import bisect_right

_HALVARIC_ANY_FEATURE_FAMILY = "*"

# Rotations of these families take only the features that name them.
_SELECTIVE_FAMILIES = frozenset({"price", "volume"})


def _feature_family_for_rotation(family):
    return family if family in _SELECTIVE_FAMILIES else _HALVARIC_ANY_FEATURE_FAMILY


def generate_random_signal_expression(
    func_names,
    func_specs,
    func_weights,
    leaf_func_names,
    leaf_func_weights,
    feature_names_by_family,
    feature_weights_by_family,
    depth,
    *,
    rng,
):
    """A random graph whose deepest path has exactly `depth` levels, the feature included.

    Weights are running totals over the names beside them. `depth` is at least 2.
    """

    def draw(names, totals):
        # A name without weight repeats the total before it, and is never drawn.
        return names[bisect_right(totals, rng.random() * totals[-1])]

    def rotation(levels):
        if levels == 2:
            name = draw(leaf_func_names, leaf_func_weights)
        else:
            name = draw(func_names, func_weights)
        spec = func_specs[name]
        family = _feature_family_for_rotation(spec["function_family"])
        if levels == 2 and family not in feature_names_by_family:
            # The name is declared twice, and is a leaf name by its other family.
            family = _HALVARIC_ANY_FEATURE_FAMILY
        fewest = 1 if family in feature_names_by_family else 2

        inputs = len(spec["data_params"])
        deepest = rng.randint(0, inputs - 1)
        children = []
        for position in range(inputs):
            below = levels - 1 if position == deepest else rng.randint(fewest, levels - 1)
            if below > 1:
                children.append(rotation(below))
            else:
                feature = draw(feature_names_by_family[family], feature_weights_by_family[family])
                children.append({"type": "feature", "node": feature, "children": []})
        children.extend(_own_copy(child) for child in spec["config_children"])
        return {"type": "rotation", "node": name, "children": children}

    return rotation(depth)


def _own_copy(value):
    """The specs are shared by all graphs, so each graph gets lists and mappings of its own."""
    if isinstance(value, dict):
        return {key: _own_copy(item) for key, item in value.items()}
    if isinstance(value, list):
        return [_own_copy(item) for item in value]
    return value
