"""The filter of signal-safe rotations in plain Python: what the compiled one is measured against."""

import importlib
import logging
import math

logger = logging.getLogger("quillmere.search_templates")

NUMBER = (int, float)
SEQUENCE = (list, tuple)
SCHEMA = (dict, list, tuple)
VALUE_KEYS = ("default", "min", "max", "required", "choices", "options", "enum")
PARAM_ATTRIBUTES = (
    "name",
    "type",
    "min",
    "max",
    "default",
    "variadic",
    "required",
    "choices",
    "options",
    "enum",
)
OVERLAY = (
    ("function_type", "function_type"),
    ("family", "function_family"),
    ("subfamily", "function_subfamily"),
    ("param_schema", "param_schema"),
    ("stateful", "stateful"),
    ("arity", "arity"),
    ("engine_only", "engine_only"),
)
MAX_CONFIG_INT = 1000000000
MAX_CONFIG_FLOAT = 1e9
MAX_COLLECTION_ITEMS = 64
DEFAULT_WINDOW = 60


def is_text(value):
    return isinstance(value, str) and bool(value)


def read_int(value, default):
    if isinstance(value, bool):
        return default
    try:
        return int(value)
    except (TypeError, ValueError, OverflowError):
        return default


# Labels and log lines


def label_context(context, template, stage, generator):
    if not isinstance(context, dict):
        context = {}
    return {
        "template": str(context.get("template") or template),
        "stage": str(context.get("stage") or stage),
        "generator": str(context.get("generator") or generator),
    }


def labels(context):
    context = label_context(context, "halvaric", "fresh_candidates", "halvaric_graphs")
    return context["template"], context["stage"], context["generator"]


def log_exclusion(reason, name, context):
    if isinstance(reason, str) and reason.startswith("rotation requires explicit config param "):
        log = logger.debug
    elif isinstance(reason, str) and reason.startswith("config param "):
        log = logger.error
    else:
        log = logger.warning
    template, stage, generator = labels(context)
    log(
        "signal_generation_template_excluded template=%s stage=%s generator=%s function=%s reason=%s",
        template,
        stage,
        generator,
        name,
        reason,
    )


# Retired transforms


def is_retired_token(name):
    if not isinstance(name, str):
        return False
    parts = name.split("_")
    return (
        len(parts) >= 4
        and "runtime" in parts
        and "transform" in parts
        and len(parts[-1]) == 6
        and all(character in "0123456789abcdefABCDEF" for character in parts[-1])
    )


def module_parts(path):
    return str(path or "").removesuffix(".__init__").split(".")


def is_retired_package(path):
    return module_parts(path) == ["src", "functions", "transforms"]


def is_retired_module(path):
    return module_parts(path)[-4:] == [
        "functions",
        "rotations",
        "virtualization",
        "runtime_transform",
    ]


def is_runtime_transform(name, fn):
    if is_retired_token(name):
        return True
    if not isinstance(fn, dict):
        return False
    if fn.get("_halvaric_source_runtime_transform", False):
        return True
    path = str(fn.get("module_path") or "")
    if is_retired_package(path) or is_retired_module(path):
        return True
    return str(fn.get("function_subfamily") or fn.get("subfamily") or "") == "runtime_transform"


# Parameters and their values


def param_dict(raw, default_name):
    if isinstance(raw, dict):
        param = dict(raw)
    elif isinstance(raw, str):
        param = {"name": default_name, "type": raw}
    else:
        param = {key: getattr(raw, key) for key in PARAM_ATTRIBUTES if hasattr(raw, key)}
    if not param:
        return None
    if not is_text(param.get("name")):
        param["name"] = default_name
    if "type" not in param or param.get("variadic", False):
        return None
    return param


def has_default(param):
    return "default" in param and param["default"] is not None


def is_finite(value):
    return value == value and math.isfinite(value)


def numeric_bounds(param):
    has_min = param.get("min") is not None
    has_max = param.get("max") is not None
    low = high = None
    try:
        if has_min:
            if isinstance(param["min"], bool):
                return has_min, None, has_max, None, False
            low = float(param["min"])
            if not is_finite(low):
                return has_min, None, has_max, None, False
        if has_max:
            if isinstance(param["max"], bool):
                return has_min, low, has_max, None, False
            high = float(param["max"])
            if not is_finite(high):
                return has_min, low, has_max, None, False
    except (TypeError, ValueError, OverflowError):
        return has_min, low, has_max, high, False
    return has_min, low, has_max, high, not (has_min and has_max and low > high)


def bounds_reason(param, value):
    try:
        number = float(value)
    except (TypeError, ValueError, OverflowError):
        return "has non-numeric default/range"
    if not is_finite(number):
        return "has non-finite numeric default/range"
    has_min, low, has_max, high, valid = numeric_bounds(param)
    if not valid:
        return "has invalid numeric range metadata"
    if (has_min and number < low) or (has_max and number > high):
        span = f"[{low if has_min else '-inf'}, {high if has_max else 'inf'}]"
        return f"default {value!r} outside declared range {span}"
    return None


def value_reason(name, value, limit):
    try:
        number = float(value)
    except (TypeError, ValueError, OverflowError):
        return f"config param {name!r} has non-numeric emitted value"
    if not is_finite(number):
        return f"config param {name!r} has non-finite emitted value"
    if abs(number) > limit:
        return (
            f"config param {name!r} emitted value {value!r} exceeds hard config bound +/-{limit!r}"
        )
    return None


def window_reason(name, value, window_limit):
    if window_limit is not None and value > window_limit:
        return f"config param {name!r} window {value!r} exceeds per-node lookback budget {window_limit!r}"
    return None


def plain_value(value, depth=0):
    if depth > 4:
        raise ValueError("nested config default exceeds depth limit")
    kind = type(value)
    if value is None or kind is str or kind is bool:
        return value
    if kind is int:
        if abs(value) > MAX_CONFIG_INT:
            raise ValueError("integer config default exceeds hard bound")
        return value
    if kind is float:
        if not is_finite(value):
            raise ValueError("float config default is not finite")
        if abs(value) > MAX_CONFIG_FLOAT:
            raise ValueError("float config default exceeds hard bound")
        return value
    if kind is list:
        if len(value) > MAX_COLLECTION_ITEMS:
            raise ValueError("list config default exceeds item limit")
        return [plain_value(item, depth + 1) for item in value]
    if kind is dict:
        if len(value) > MAX_COLLECTION_ITEMS:
            raise ValueError("dict config default exceeds item limit")
        copy = {}
        for key, item in value.items():
            if type(key) is not str or not key:
                raise ValueError("dict config default keys must be non-empty strings")
            copy[key] = plain_value(item, depth + 1)
        return copy
    raise ValueError(f"unsupported config default type {kind.__name__}")


def int_child(name, param, window_limit):
    value = param["default"]
    if isinstance(value, bool) or not isinstance(value, int):
        return None, f"config param {name!r} has no safe int default/range"
    reason = bounds_reason(param, value)
    if reason is not None:
        return None, f"config param {name!r} {reason}"
    reason = window_reason(name, value, window_limit)
    if reason is not None:
        return None, reason
    if value <= 0:
        has_min, low, _, _, valid = numeric_bounds(param)
        if window_limit is not None or not (value == 0 and valid and has_min and low <= 0.0):
            return None, f"config param {name!r} has no safe int default/range"
    reason = value_reason(name, value, float(MAX_CONFIG_INT))
    return (None, reason) if reason is not None else ({"type": "int", "node": value}, None)


def float_child(name, param):
    value = param["default"]
    if isinstance(value, bool) or not isinstance(value, NUMBER):
        return None, f"config param {name!r} has no safe float default/range"
    reason = bounds_reason(param, value)
    if reason is not None:
        return None, f"config param {name!r} {reason}"
    reason = value_reason(name, value, MAX_CONFIG_FLOAT)
    return (None, reason) if reason is not None else ({"type": "float", "node": float(value)}, None)


def list_child(name, param):
    try:
        value = plain_value(param["default"])
    except ValueError as error:
        return None, f"config param {name!r} {error}"
    if type(value) is not list:
        return None, f"config param {name!r} default is not a list"
    return {"type": "list", "node": value}, None


def config_child(param, window_limit):
    kind = param.get("type")
    name = param.get("name", "")
    defaulted = has_default(param)
    if param.get("required", False) and not defaulted:
        return None, f"rotation requires explicit config param {name!r} for SIGNAL generation"
    if not defaulted:
        return None, f"config param {name!r} missing required {kind} default"
    if kind == "int":
        return int_child(name, param, window_limit)
    if kind == "float":
        return float_child(name, param)
    if kind == "list":
        return list_child(name, param)
    value = param["default"]
    if kind == "bool":
        if not isinstance(value, bool):
            return None, f"config param {name!r} has no safe bool default"
    elif not is_text(value):
        return None, f"config param {name!r} has no safe string default/range"
    return {"type": kind, "node": value}, None


def with_default_window(param, already_defaulted):
    if already_defaulted or param.get("type") != "int" or param.get("name") != "window":
        return param, False
    if param.get("required", False) or has_default(param):
        return param, False
    has_min, low, has_max, high, valid = numeric_bounds(param)
    if not valid or (has_min and low > DEFAULT_WINDOW) or (has_max and high < DEFAULT_WINDOW):
        return param, False
    return {**param, "default": DEFAULT_WINDOW}, True


# The schema of one rotation


def declared_arity(fn):
    if fn.get("arity") is None:
        return None, None
    arity = read_int(fn["arity"], None)
    if arity is None or arity < 1:
        return None, f"invalid arity metadata {fn['arity']!r}"
    return arity, None


def schema_params(schema, node_limit):
    if schema is None:
        return [], "rotation metadata missing param_schema"
    if not isinstance(schema, SCHEMA):
        return [], f"unsupported param_schema container {type(schema).__name__}"
    if not schema:
        return [], "rotation metadata param_schema is empty"
    child_limit = None if node_limit is None else max(node_limit - 1, 1)
    if child_limit is not None and len(schema) > child_limit:
        return (
            [],
            f"param_schema size {len(schema)} exceeds node budget child limit {child_limit!r}",
        )
    params = []
    if isinstance(schema, dict):
        for key, raw in schema.items():
            param = param_dict(raw, key)
            if param is None:
                return [], f"unsupported param_schema entry for {key!r}"
            params.append(param)
    else:
        for index, raw in enumerate(schema):
            param = param_dict(raw, f"param_{index}")
            if param is None:
                return [], f"unsupported param_schema entry at index {index}"
            params.append(param)
    return params, None


def unsafe(reason):
    return {"safe": False, "reason": reason}


def rotation_schema(fn, window_limit, node_limit):
    arity, reason = declared_arity(fn)
    if reason is not None:
        return unsafe(reason)
    params, reason = schema_params(fn.get("param_schema"), node_limit)
    if reason is not None:
        return unsafe(reason)
    data_params = []
    config_children = []
    stateful = bool(fn.get("stateful", False))
    defaulted = False
    for param in params:
        if node_limit is not None and len(data_params) + len(config_children) + 1 >= node_limit:
            return unsafe(f"param_schema minimum node count exceeds node budget {node_limit!r}")
        kind = param.get("type")
        if kind == "data":
            data_params.append(param)
        elif kind == "filtration":
            return unsafe("rotation requires filtration input, which is not SIGNAL-safe")
        elif kind in ("int", "float", "string", "bool", "list"):
            param, now_defaulted = with_default_window(param, defaulted)
            defaulted = defaulted or now_defaulted
            child, reason = config_child(
                param, window_limit if stateful and kind == "int" else None
            )
            if reason is not None:
                return unsafe(reason)
            config_children.append(child)
        else:
            return unsafe(f"unsupported param_schema type {kind!r}")
    if not data_params:
        return unsafe("rotation metadata declares no data input")
    if arity is not None and arity != len(data_params):
        return unsafe(
            f"arity metadata {arity!r} does not match param_schema data inputs {len(data_params)}"
        )
    return {"safe": True, "data_params": data_params, "config_children": config_children}


# What the registry knows of a function


def param_list(schema):
    if isinstance(schema, dict):
        params = [param_dict(raw, key) for key, raw in schema.items()]
    elif isinstance(schema, SEQUENCE):
        params = [param_dict(raw, f"param_{index}") for index, raw in enumerate(schema)]
    else:
        params = []
    return [param for param in params if param is not None]


def merge_param(param, source_by_name):
    merged = dict(param)
    source = source_by_name.get(param.get("name", ""))
    if source is not None:
        for key in VALUE_KEYS:
            if merged.get(key) is None and source.get(key) is not None:
                merged[key] = source[key]
    return merged


def merge_schemas(source_schema, registry_schema, arity):
    registry_params = param_list(registry_schema)
    if not registry_params:
        return source_schema if source_schema is not None else registry_schema
    source_params = param_list(source_schema)
    if not source_params:
        return registry_schema
    source_by_name = {param["name"]: param for param in source_params if is_text(param.get("name"))}
    merged = [merge_param(param, source_by_name) for param in registry_params]
    if any(param.get("type") == "data" for param in registry_params):
        return merged
    data_params = [
        param
        for param in source_params
        if param.get("type") == "data" and is_text(param.get("name"))
    ]
    if not data_params or (arity is not None and len(data_params) != arity):
        return merged
    names = {param.get("name", "") for param in merged}
    return [dict(param) for param in data_params if param["name"] not in names] + merged


def registry_metadata(fn, registry):
    if registry is None:
        return fn
    has = getattr(registry, "has", None)
    get_entry = getattr(registry, "get_entry", None)
    if not callable(has) or not callable(get_entry):
        return fn
    try:
        if not has(fn["name"]):
            return fn
        entry = get_entry(fn["name"])
    except Exception:
        return fn
    merged = dict(fn)
    for attribute, key in OVERLAY:
        value = getattr(entry, attribute, None)
        if value is None:
            continue
        if key == "param_schema":
            arity = read_int(getattr(entry, "arity", None), None)
            value = merge_schemas(fn.get("param_schema"), value, arity)
        merged[key] = value
    return merged


def lazy_factory_resolves(entry):
    module_path = getattr(entry, "module_path", None)
    class_name = getattr(entry, "class_name", None)
    if not module_path or not class_name or is_retired_module(module_path):
        return False
    try:
        getattr(importlib.import_module(str(module_path)), str(class_name))
    except Exception:
        return False
    return True


def registry_reason(name, registry):
    if registry is None or callable(getattr(registry, "get_class", None)):
        return None
    has = getattr(registry, "has", None)
    get_entry = getattr(registry, "get_entry", None)
    if not callable(has) or not callable(get_entry):
        return None
    try:
        if not has(name):
            return "SDK runtime registry has no entry for function"
        entry = get_entry(name)
    except Exception:
        return "SDK runtime registry has no entry for function"
    if getattr(entry, "factory", None) is not None or lazy_factory_resolves(entry):
        return None
    return "SDK runtime registry entry has no SDK-local factory metadata"


# The filter


def verdict(function_type, reason, context):
    template, _, _ = labels(context)
    if function_type != "rotation":
        return (
            f"function_type={function_type!r} is not a SIGNAL-safe rotation; SIGNAL generation for "
            f"{template} can only synthesize expression graphs from rotations"
        )
    return (
        reason
        if is_text(reason)
        else f"unsupported rotation metadata for SIGNAL-safe {template} generation"
    )


def function_safety(functions, log_reasons, window_limit, node_limit, registry, log_context):
    """The specs of the safe rotations, and the verdict on each other function."""
    safe = []
    unsafe_reasons = {}

    def exclude(name, reason):
        if log_reasons:
            log_exclusion(reason, name, log_context)

    if not isinstance(functions, list):
        exclude("<function_vocabulary>", "function vocabulary must be a list")
        return safe, unsafe_reasons
    for entry in functions:
        if not isinstance(entry, dict):
            exclude("<function_entry>", "function entry must be dict metadata")
            continue
        name = entry.get("name")
        if not is_text(name):
            exclude("<missing_name>", "function metadata missing name")
            continue
        engine_only = bool(entry.get("engine_only", False))
        public_alias = bool(entry.get("public_alias", False))
        runtime_transform = is_runtime_transform(name, entry)
        not_submittable = entry.get("submittable", True) is False
        fn = registry_metadata(entry, registry)
        if engine_only:
            fn["engine_only"] = True
        if public_alias:
            fn["public_alias"] = True
        if runtime_transform:
            fn["_halvaric_source_runtime_transform"] = True
        if not_submittable:
            fn["submittable"] = False
        function_type = fn.get("function_type")
        if function_type != "rotation":
            exclude(name, f"function_type={function_type!r} is not rotation")
            unsafe_reasons[name] = verdict(function_type, None, log_context)
            continue
        if fn.get("submittable", True) is False:
            exclude(name, "function is not submittable")
            unsafe_reasons[name] = "function is not submittable"
            continue
        if (
            fn.get("engine_only", False)
            or fn.get("public_alias", False)
            or is_runtime_transform(name, fn)
        ):
            exclude(name, "runtime transform or public alias")
            unsafe_reasons[name] = "runtime transform or public alias"
            continue
        reason = registry_reason(name, registry)
        if reason is not None:
            exclude(name, reason)
            unsafe_reasons[name] = reason
            continue
        schema = rotation_schema(fn, window_limit, node_limit)
        if not schema["safe"]:
            exclude(name, schema["reason"])
            unsafe_reasons[name] = verdict(function_type, schema["reason"], log_context)
            continue
        safe.append(
            {
                "name": name,
                "function_type": "rotation",
                "function_family": fn.get("function_family", ""),
                "function_subfamily": fn.get("function_subfamily", ""),
                "stateful": bool(fn.get("stateful", False)),
                "data_params": schema["data_params"],
                "config_children": schema["config_children"],
            }
        )
    return safe, unsafe_reasons


def safe_rotations(functions, window_limit=None, node_limit=None, registry=None, log_context=None):
    context = label_context(
        log_context, "signal_generation", "fresh_candidates", "signal_generation"
    )
    return function_safety(functions, True, window_limit, node_limit, registry, context)[0]
