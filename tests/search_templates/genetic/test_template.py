"""The module's surface, and the settings of its templates."""

import copy
import inspect
import math
import pickle
import random
import subprocess
import sys

import pytest

from quillmere.config import search_settings
from quillmere.search_templates import _engine, genetic

SETTINGS = (
    "batch_size=DEFAULT_BATCH_SIZE, initial_candidates=None, "
    "restart_threshold=DEFAULT_RESTART_THRESHOLD, elite_fraction=DEFAULT_ELITE_FRACTION, "
    "diversity_weight=DEFAULT_DIVERSITY_WEIGHT, parsimony_weight=DEFAULT_PARSIMONY_WEIGHT, "
    "operator_rates=None, max_improvement_depth=DEFAULT_MAX_IMPROVEMENT_DEPTH, "
    "max_improvement_candidates=DEFAULT_MAX_IMPROVEMENT_CANDIDATES, "
    "max_improvement_rounds=DEFAULT_MAX_IMPROVEMENT_ROUNDS, "
    "process_timeout_seconds=_tarnwick.DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"
)
BREEDING_SETTINGS = (
    "elite_fraction=DEFAULT_ELITE_FRACTION, diversity_weight=DEFAULT_DIVERSITY_WEIGHT, "
    "parsimony_weight=DEFAULT_PARSIMONY_WEIGHT"
)
DECLARATIONS = [
    "_build_attempt_column_inventory(expected_columns, per_column_stats)",
    "_attempt_json_ready(value)",
    "_not_evaluated_verdict()",
    "_plain_graph_data(value)",
    "_positive_int(value, name)",
    "_optional_nonnegative_int(value, name)",
    "_freeze_graph_data(value)",
    "_thaw_graph_data(value)",
    "_plain_initial_candidates(initial_candidates)",
    "_positive_float(value, name)",
    "_optional_nonnegative_float(value, name)",
    "_nonnegative_float(value, name)",
    "_operator_rates(operator_rates)",
    "_managed_rng_state(seed)",
    "_generate_run_seed()",
    "_rng_from_state(state)",
    "_number(value, default=0.0)",
    "_optional_correlation(value)",
    "_evaluation_exception_failure(exc)",
    "_candidate_exception_result(ctx, graph, exc)",
    "_candidate_tarnwick_error_result(graph, exc)",
    "_tarnwick_error_results(batch, exc)",
    "_tarnwick_error_is_search_fatal(exc)",
    "_derive_candidate_failure(ctx, record, stats)",
    "_simulate_candidate(ctx, graph)",
    "_candidate_stats_payload(ctx, candidate)",
    "_context_era_config(ctx)",
    "_positive_int_or_none(value)",
    "_context_market_id(ctx)",
    "_context_era_number(ctx)",
    "_ensure_payload_market_era(payload, ctx)",
    "_submission_mi_failure_detail(ctx, score)",
    "_block_candidate_submission(candidate, reason, detail=None)",
    "_set_candidate_mi_tracking(ctx, candidate, score)",
    "_set_candidate_correlation_tracking(ctx, candidate, correlation)",
    "_mark_candidate_pool_metrics_pending(candidate, payload, detail)",
    "_clear_candidate_pool_metrics_pending(candidate, payload)",
    "_refresh_candidate_submission_pool_metrics(ctx, candidate, payload)",
    "_validated_process_backtest_timing(timing)",
    "_consumed_process_backtest_timing(graph, payload)",
    "_process_backtest_timing(graph, attempt_evidence, payload)",
    "_validated_graph_process_backtest_timing(graph, timing)",
    "_validated_graph_backtest_timing(graph, timing)",
    "_graph_bound_process_backtest_timing(graph, timing)",
    "_candidate_backtest_timing_payload(_ctx, candidate, *, require_process_identity=False)",
    "_ensure_candidate_submission_payload(ctx, candidate, *, refresh_pool_metrics=False)",
    "_candidate_eval_id(candidate)",
    "_candidate_rejection_reason(candidate)",
    "_record_candidate_result_in_parent(ctx, candidate)",
    "_record_candidate_results_in_parent(ctx, candidates)",
    "_submit_candidate(ctx, candidate)",
    "_submit_submittable_candidates(ctx, candidates)",
    "rank_submittable_candidates(candidates)",
    "_structural_key(graph)",
    "_canonical_graph_string(graph)",
    "_deduplicate_graphs(graphs)",
    "_run_deduplicated_batch(ctx, config, graphs, seen_graph_keys)",
    "_candidate_eliteness(candidate, diversity_weight, parsimony_weight)",
    "_graph_node_names(graph)",
    "_graph_similarity(left, right)",
    "_selected_redundancy(candidate, selected)",
    "_diversity_adjusted_parent_score(candidate, selected, diversity_weight, parsimony_weight)",
    f"_diverse_parent_pool(prior, rng=None, {BREEDING_SETTINGS})",
    "_graph_within_max_depth(graph, max_depth)",
    "_candidate_item_within_max_depth(item, max_depth)",
    "_graph_passes_validator(graph, validator)",
    "_candidate_item_passes_validator(item, validator)",
    "_reaction_improvement_within_graph_max_depth(improvement, max_depth)",
    "_lineage_candidate_item(factory, lineage, max_depth, validator=None)",
    "_context_max_depth(ctx)",
    "compose_next_batch(prior, batch_size=DEFAULT_BATCH_SIZE, rng=None, "
    f"fresh_random_factory=None, elite_factory=None, {BREEDING_SETTINGS}, max_depth=None, "
    "validator=None)",
    "_fresh_random_candidates(ctx, batch_size, rng=None)",
    "_fresh_random_candidates_for_rng(ctx, batch_size, rng)",
    "_graph_validator(ctx)",
    "_data_graph_child_count(graph)",
    "_restore_elite_root_node(child, elite_root_node, elite_data_child_count, validator)",
    "_choose_operator(operator_rates, rng)",
    "_weighted_parent_index(parents, rng, diversity_weight, parsimony_weight)",
    f"_elite_derived_graph(ctx, parents, rng, operator_rates=None, {BREEDING_SETTINGS})",
    "_candidate_batch(ctx, config, batch_index, prior_results, force_restart=False)",
    "_field_value(value, key, default=None)",
    "_context_thresholds(ctx)",
    "_child_safe_record(ctx, graph, passed_thresholds, rejection_reason=None, stats=None, "
    "per_column_stats=None, expression_elapsed_seconds=None, tracking_metric_kwargs=None, "
    "**_kwargs)",
    "_forbid_child_parent_operation(operation_name)",
    "_signal_child_backtest_boundary(boundary_queue, acknowledgement_queues, candidate_index, "
    "process_attempt, evaluation_state, *args, **kwargs)",
    "_replace_child_parent_operation(ctx, operation_name, replacement)",
    "_restore_child_parent_operation(ctx, state)",
    "_prefetch_found_pnl_files(ctx)",
    "_process_simulate_candidate(ctx, candidate, found_pnl_paths=(), backtest_boundary_queue=None, "
    "backtest_acknowledgement_queues=None)",
    "_candidate_result_from_process_result(process_result)",
    "_context_optional_int(ctx, attribute_name, default=None)",
    "_context_worker_memory_limit_bytes(ctx)",
    "_parallel_evaluation_requested_jobs(ctx)",
    "_parallel_evaluation_worker_resolution(ctx, batch_size)",
    "_log_parallel_evaluation_worker_resolution(ctx, resolution)",
    "_parallel_evaluation_workers(ctx, batch_size)",
    "_parent_prefetch_chunk_size(ctx, batch_size)",
    "_create_process_attempt(ctx, candidate_index, graph)",
    "_process_attempt_blocker(reason, detail, dispatched, backtest_started, cancelled=False)",
    "_process_attempt_evidence(ctx, reason, detail, dispatched, backtest_started, cancelled)",
    "_finalize_process_failure_attempt(ctx, attempt_id, reason, detail=None, *, dispatched, "
    "backtest_started, cancelled=False)\n"
    "Finalize an attempt that cannot reach the parent result recorder.",
    "_record_process_candidate_result_in_parent(ctx, attempt_ledger, candidate_index, "
    "candidate_result)",
    "_write_parent_tarnwick_attempt_marker(ctx, event)",
    "_evaluate_candidate_batch(ctx, batch, process_timeout_seconds=None)",
    "_callable_accepts_keyword(callable_obj, keyword)",
    "_record_search_run_metrics(ctx, config, *, process_count, candidate_count, "
    "generated_graph_count, unique_graph_count, duplicate_graph_count, improvement_round_count, "
    "terminal_reason, failure_count, elapsed_simulation_seconds)",
    "_run_genetic_search(ctx, config)",
    f"with_config({SETTINGS})",
    "genetic(ctx)",
]


@pytest.mark.parametrize("declaration", DECLARATIONS)
def test_functions_show_how_they_are_called(declaration):
    names = dict(vars(genetic))
    exec(f"def {declaration.partition(chr(10))[0]}: ...", names)
    name = declaration.partition("(")[0]
    function = getattr(genetic, name)
    assert function.__doc__ == declaration
    assert function.__defaults__ == names[name].__defaults__
    assert inspect.signature(function) == inspect.signature(names[name])


def test_what_a_template_needs_only_later_is_loaded_later():
    script = """if True:
        import sys
        from quillmere.search_templates import genetic
        assert "quillmere.simulation.calderun" not in sys.modules
        assert genetic._attempt_json_ready((1,)) == [1]
        assert "quillmere.simulation.calderun" in sys.modules
    """
    subprocess.run([sys.executable, "-c", script], check=True, timeout=60)


NO_NUMBER = (TypeError, "must be a finite number")
NO_INTEGER = (TypeError, "must be an integer")
NO_COUNT = (TypeError, "must be an integer or None")
NOT_POSITIVE = (ValueError, "must be positive")
NEGATIVE = (ValueError, "must be non-negative")
NOT_FINITE = (ValueError, "must be finite")


@pytest.mark.parametrize(
    ("name", "given", "expected"),
    [
        ("batch_size", 10**30, 10**30),
        ("batch_size", True, NO_INTEGER),
        ("restart_threshold", 8.0, NO_INTEGER),
        ("restart_threshold", 0, NOT_POSITIVE),
        ("elite_fraction", "0.5", 0.5),
        ("elite_fraction", True, 1.0),
        ("elite_fraction", None, NO_NUMBER),
        ("elite_fraction", 10**400, NO_NUMBER),
        ("elite_fraction", "nan", NOT_FINITE),
        ("elite_fraction", 0, NOT_POSITIVE),
        ("elite_fraction", 1.01, (ValueError, "must be <= 1")),
        ("process_timeout_seconds", math.inf, NOT_FINITE),
        ("diversity_weight", 0, 0.0),
        ("parsimony_weight", -0.1, NEGATIVE),
        ("max_improvement_depth", None, None),
        ("max_improvement_rounds", 0, 0),
        ("max_improvement_rounds", -(10**30), NEGATIVE),
        ("max_improvement_candidates", False, NO_COUNT),
        ("operator_rates", {}, search_settings.DEFAULT_OPERATOR_RATES),
        (
            "operator_rates",
            {"crossover": "2"},
            search_settings.DEFAULT_OPERATOR_RATES | {"crossover": 2.0},
        ),
        ("initial_candidates", [], []),
        ("initial_candidates", [{"b": [1, None]}, 5], [{"b": [1, None]}, 5]),
    ],
)
def test_settings(name, given, expected):
    if isinstance(expected, tuple):
        error, complaint = expected
        with pytest.raises(error) as refusal:
            genetic.with_config(**{name: given})
        assert str(refusal.value) == f"genetic {name} {complaint}"
    else:
        stored = getattr(genetic.with_config(**{name: given}), name)
        assert (stored, type(stored)) == (expected, type(expected))


@pytest.mark.parametrize(
    ("settings", "error", "message"),
    [
        ({"operator_rates": []}, TypeError, "operator_rates must be a dictionary"),
        (
            {"operator_rates": {"z": 1, 5: 1, "crossover": -1}},
            ValueError,
            "operator_rates has unknown keys: 5, z",
        ),
        (
            {"operator_rates": {"crossover": -1}},
            ValueError,
            "operator_rates.crossover must be non-negative",
        ),
        (
            {"operator_rates": dict.fromkeys(search_settings.DEFAULT_OPERATOR_RATES, 0)},
            ValueError,
            "operator_rates must contain at least one positive rate",
        ),
        (
            {"initial_candidates": ()},
            TypeError,
            "initial_candidates must be a list of graph dictionaries",
        ),
        ({"batch_size": 0, "elite_fraction": 2.0}, ValueError, "batch_size must be positive"),
    ],
)
def test_refused_settings(settings, error, message):
    with pytest.raises(error) as refusal:
        genetic.with_config(**settings)
    assert str(refusal.value) == f"genetic {message}"


def test_a_template_changes_by_nothing_but_its_random_state():
    graph = {"type": "feature", "node": "close", "children": []}
    template = genetic.with_config(initial_candidates=[graph])
    template.initial_candidates[0]["children"].append(1)
    template.operator_rates.clear()
    assert template.initial_candidates == [graph]
    assert template.operator_rates == genetic.DEFAULT_OPERATOR_RATES
    for name in ("batch_size", "_rng_state", "other"):
        with pytest.raises(AttributeError, match="^genetic template configuration is immutable$"):
            setattr(template, name, 1)

    rng, expected = template.rng, random.Random(template.seed)
    assert [rng.random() for _ in range(3)] == [expected.random() for _ in range(3)]
    template._store_rng_state(rng)
    template._store_rng_state(None)
    following = expected.random()
    for same in (template, copy.copy(template), pickle.loads(pickle.dumps(template))):
        assert same.rng.random() == same._rng_for_batch().random() == following
        assert same.seed == template.seed
    assert genetic.with_config().seed != template.seed


def test_every_way_into_a_search(monkeypatch):
    runs = []
    monkeypatch.setattr(genetic, "_run_genetic_search", lambda *run: runs.append(run))
    template = genetic.with_config()
    template("context")
    assert runs.pop() == ("context", template)
    for entry in (genetic, genetic.genetic, genetic._default_genetic_template):
        entry(ctx="context")
        assert entry._quillmere_manages_evaluation is True
    assert len({template.seed for _, template in runs}) == 3
    for entry in (genetic, genetic.genetic):
        with pytest.raises(TypeError, match="argument"):
            entry("context", 1)


def test_the_module_shows_the_default_settings_as_they_stand(monkeypatch):
    monkeypatch.setattr(genetic, "DEFAULT_BATCH_SIZE", 7)
    assert genetic.batch_size == 7
    assert genetic.with_config().batch_size == search_settings.DEFAULT_BATCH_SIZE
    assert (genetic.seed, genetic.rng, genetic.initial_candidates) == (None, None, None)
    with pytest.raises(AttributeError, match="^nowhere$"):
        _ = genetic.nowhere


def test_values_of_candidates():
    assert genetic._number(" 3.5 ") == 3.5
    assert genetic._number([], None) is None
    assert genetic._number(10**400, -1) == -1
    assert math.isnan(genetic._number("nan"))
    assert genetic._optional_correlation(None) is None
    assert genetic._optional_correlation("0.25") == 0.25
    for value in ("x", math.inf, 10**400):
        with pytest.raises(ValueError, match="^candidate correlation must be a finite number or"):
            genetic._optional_correlation(value)

    failure = genetic._evaluation_exception_failure
    assert failure(ValueError("why")) == ("evaluate_exception", "why")
    not_ready = _engine.SdkRuntimeNotReadyError("why")
    detail = _engine._SDK_RUNTIME_NOT_READY_REJECTION_DETAIL
    assert failure(not_ready) == ("sdk_runtime_not_ready", detail)
