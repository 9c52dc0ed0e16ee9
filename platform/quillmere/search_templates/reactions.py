"""Repair plans for failed candidates: one rotation put above the graph that failed."""

# Which kind of step answers which failed gate.
_STEP_KINDS = {
    "turnover_max": "turnover_condition",
    "turnover_exceeded": "turnover_condition",
    "max_weight_max": "max_weight_condition",
    "max_weight_exceeded": "max_weight_condition",
    "delta_exposure_max": "delta_exposure_condition",
    "delta_exposure_exceeded": "delta_exposure_condition",
    "abs_weight_sum_mean_below_min": "weight_sum_condition",
    "sharpe_min": "sharpe_condition",
    "gross_returns_sharpe_below_min": "sharpe_condition",
}

# Which steps the functions of a subfamily are good for; those of any other may serve every step.
_TREATMENTS = {
    "smoothing": {"turnover_condition"},
    "levelling": {"max_weight_condition"},
    "centring": {"delta_exposure_condition"},
    "mixing": {"max_weight_condition", "delta_exposure_condition"},
    "sign": {"sharpe_condition"},
    "other": set(),
}


def reaction_plans_for_failures(failures, vocabulary, *, safe_rotation_specs, max_plans):
    """One plan of one step for each kind of failure and each safe rotation that may mend it."""
    kinds = dict.fromkeys(_STEP_KINDS[reason] for reason in failures if reason in _STEP_KINDS)
    plans = [
        [_step(kind, spec)] for kind in kinds for spec in safe_rotation_specs if _treats(spec, kind)
    ]
    return plans[:max_plans]


def _treats(spec, kind):
    treated = _TREATMENTS.get(spec.get("function_subfamily"))
    return treated is None or kind in treated


def _step(kind, spec):
    return {
        "kind": kind,
        "node": spec["name"],
        "function_family": spec.get("function_family"),
        "function_subfamily": spec.get("function_subfamily"),
        "data_child_count": len(spec.get("data_params", ())),
        "config_children": spec.get("config_children", ()),
    }


def apply_reaction_plan(graph, plan, *, validator):
    """The graph below the rotations of the plan, in new maps and lists throughout."""
    repaired = graph
    for step in plan:
        data_children = [repaired, *step.get("additional_data_children", ())]
        if len(data_children) != step["data_child_count"]:
            raise ValueError(
                f"{step['node']} takes {step['data_child_count']} data children, not {len(data_children)}"
            )
        repaired = {
            "type": "rotation",
            "node": step["node"],
            "children": [*data_children, *step["config_children"]],
        }
    repaired = _plain_copy(repaired)
    if validator is not None:
        validator(repaired)
    return repaired


def _plain_copy(value):
    """A copy that holds exact maps, lists and scalars only, as the identity of a graph requires."""
    if isinstance(value, dict):
        return {key: _plain_copy(item) for key, item in value.items()}
    if isinstance(value, list | tuple):
        return [_plain_copy(item) for item in value]
    if value is None or type(value) in (str, int, float, bool):
        return value
    raise TypeError(f"a graph cannot hold a value of type {type(value).__name__}")
