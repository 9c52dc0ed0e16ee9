"""The example as its user runs it: a real search with forked workers."""

import os
import random
import re
import resource
import signal
import subprocess
import sys
import weakref
from itertools import islice
from textwrap import dedent

import numpy as np
import pytest
from local_search import context, genetic_search, random_search
from local_search.__main__ import main
from local_search.backtester import Backtester
from local_search.context import EraConfig, SearchContext
from local_search.lessons import GOOD_SHARPE
from local_search.market import LEAN, Market, make_market, market_of
from local_search.report import print_best, print_found
from local_search.rotations import ROTATIONS, rotation
from local_search.signals import Signal, best, formula
from pandas import DataFrame, concat, date_range
from processes import live_members, wait_until
from search_record import rows

from quillmere import command_results
from quillmere.search_templates.halvaric import halvaric
from quillmere.search_tracking import TRACKER_FILE

SEED = 5
MARKET = make_market(1, days=1, assets=5)


def find_signals(*, lean=LEAN, batches=4, size=300, workers=4):
    random.seed(SEED)
    backtester = Backtester(make_market(SEED, lean=lean))
    found = random_search.Search(SearchContext(backtester), backtester, workers=workers)
    for _ in range(batches):
        found.run_batch(size, lambda done, total: None)
    return list(found.signals.values())


def share_of_good(signals):
    return sum(signal.sharpe > GOOD_SHARPE for signal in signals) / len(signals)


@pytest.mark.whole_search
def test_finds_the_planted_effect_and_learns(monkeypatch):
    signals = find_signals()
    assert best(signals)[0].unseen_sharpe > 25.0
    assert best(find_signals(lean=0.0))[0].unseen_sharpe < 10.0

    monkeypatch.setattr(random_search, "learn", lambda signals: None)
    assert share_of_good(signals) > 1.5 * share_of_good(find_signals())


@pytest.mark.whole_search
def test_the_number_of_workers_changes_nothing():
    one, four = (find_signals(batches=2, size=100, workers=workers) for workers in (1, 4))
    assert one == four


@pytest.mark.whole_search
@pytest.mark.parametrize("graphs", [3, 50])
def test_the_number_of_workers_changes_no_record(tmp_path, monkeypatch, graphs):
    monkeypatch.setattr(genetic_search, "LONGEST_CHUNK", 7)  # as if few files could be opened
    backtester = Backtester(MARKET, thresholds=genetic_search.GATES)

    def search(workers):
        data_dir = tmp_path / f"{workers}"
        genetic_search.run(backtester, data_dir, graphs=graphs, workers=workers, seed=SEED)
        return sorted(
            rows(data_dir, "SELECT graph_json, generated_stats_json FROM simulation_attempts")
        )

    assert search(1) == search(4)


def test_a_worker_frees_what_a_backtest_has_left_in_cycles(tmp_path):
    left = weakref.WeakSet()

    class Recursive(Backtester):
        def run_backtest(self, graph):
            assert not left

            def count(node):
                return 1 + sum(map(count, node["children"]))

            left.add(count)
            self.lists = [[] for _ in range(10_000)]  # so many that `left` holds something old
            return super().run_backtest(graph)

    backtester = Recursive(MARKET, thresholds=genetic_search.GATES)
    genetic_search.run(backtester, tmp_path, graphs=50, seed=SEED)
    assert rows(tmp_path, "SELECT COUNT(sharpe) FROM evaluations") == [(50,)]


@pytest.mark.parametrize(
    "replaced",
    [
        {"node": "add"},  # takes one child more
        {"node": "fast_mean"},  # with another window
        {"node": "trend"},  # of a price, which volume is not
        {"children": [{"type": "int", "node": 30}] * 2},
    ],
)
def test_the_backtester_refuses_graphs_that_cannot_be_meant(replaced):
    volume = {"type": "feature", "node": "volume", "children": []}
    window = {"type": "int", "node": 30}
    graph = {"type": "rotation", "node": "mean", "children": [volume, window]}
    backtester = Backtester(MARKET)
    backtester.validate_graph(graph)
    with pytest.raises(ValueError, match="take"):
        backtester.validate_graph({**graph, "children": [{**graph, **replaced}, window]})


def test_what_the_gates_measure_of_a_signal():
    minutes = np.array([[1.0, 1.0, 2.0], [2.0, 1.0, 1.0]] * 10)
    market = Market(returns=np.zeros_like(minutes), features={"volume": minutes})
    graph = {"type": "feature", "node": "volume", "children": []}
    long = Backtester(market, neutral=False).run_backtest(graph)
    assert (long.turnover, long.max_weight, long.delta_exposure) == (0.5, 0.5, 1.0)
    neutral = Backtester(market).run_backtest(graph)
    assert (neutral.turnover, neutral.max_weight) == pytest.approx((1.5, 0.5))
    assert neutral.delta_exposure == pytest.approx(0.0)
    assert neutral.correlation == 0.0  # with a market that does not move

    class Costly(Backtester):
        def profit(self, positions, returns):
            traded = np.abs(np.diff(positions, axis=0, prepend=0.0)).sum(axis=1)
            return super().profit(positions, returns) - 0.001 * traded

    costly = Costly(market, neutral=False).run_backtest(graph)
    assert costly.returns == pytest.approx(-0.001 * (1.0 + 11 * 0.5))  # to buy, then to change


def test_positions_know_neither_the_order_of_the_assets_nor_later_minutes():
    rng = np.random.default_rng(SEED)
    shape = (200, 9)
    returns = np.where(rng.random(shape) < 0.6, 0.0, rng.normal(0.0, 0.001, shape))
    features = {
        "return": returns,
        "flag": rng.random(shape) < 0.2,
        "close": np.cumprod(1.0 + returns, axis=0),
        "index": rng.normal(5000.0, 100.0, (200, 1)),
    }
    market = Market(returns, features)
    order = rng.permutation(9)

    def part(*of):
        return Backtester(
            Market(returns[of], {name: values[of] for name, values in market.features.items()})
        )

    whole, reordered, beginning = Backtester(market), part(slice(None), order), part(slice(130))
    random.seed(SEED)
    for graph in islice(halvaric(SearchContext(whole)), 300):
        positions = whole._positions(graph)
        assert reordered._positions(graph) == pytest.approx(positions[:, order]), formula(graph)
        assert beginning._positions(graph) == pytest.approx(positions[:130]), formula(graph)


@pytest.mark.parametrize("rounded", [False, True])
def test_what_is_the_same_for_all_assets_makes_no_neutral_position(rounded):
    rng = np.random.default_rng(SEED)
    index = np.broadcast_to(rng.normal(5000.0, 100.0, (50, 1)), (50, 9))
    if rounded:
        index = np.where(rng.random(index.shape) < 0.5, index, np.nextafter(index, 0.0))
    market = Market(np.full(index.shape, 0.001), {"index": index})
    stats = Backtester(market).run_backtest({"type": "feature", "node": "index", "children": []})
    assert (stats.sharpe, stats.max_weight) == (0.0, 0.0)


def test_a_sharpe_ratio_is_that_of_a_year_unless_the_profit_never_changes():
    graph = {"type": "feature", "node": "cash", "children": []}
    interest = Market(np.full((50, 3), 0.0001), {"cash": np.ones((50, 3))})
    assert Backtester(interest, neutral=False).run_backtest(graph).sharpe == 0.0
    days = Market(np.resize([0.0, 0.02], (22, 1)), {"cash": np.ones((22, 1))}, rows_per_year=252)
    ratio = Backtester(days, neutral=False).run_backtest(graph).sharpe
    assert ratio == pytest.approx(252**0.5)


def test_a_ratio_may_be_good_for_minutes_but_too_good_for_days(capsys):
    found = Signal({"type": "feature", "node": "volume", "children": []}, 7.0, 7.0)
    for rows_per_year, is_too_good in ((252 * 390, False), (252, True)):
        print_best([found], rows_per_year)
        assert ("over 5 is too good" in capsys.readouterr().out) == is_too_good


def test_a_function_that_changes_its_argument_fails_with_its_line(monkeypatch):
    monkeypatch.setitem(ROTATIONS, "cap", None)  # forgotten after the test

    @rotation("own", stateful=True)
    def cap(x, limit=500.0):  # which are no minutes
        return np.clip(x, None, limit, out=x)

    backtester = Backtester(Market(np.ones((4, 2)), {"own": np.ones((4, 2))}))
    search_context = SearchContext(backtester)
    search_context.vocabulary["functions"] = [ROTATIONS["cap"].vocabulary_entry()]
    errors = []
    search = random_search.Search(search_context, backtester, on_error=errors.append)
    search.run_batch(20, lambda done, total: None)
    line = cap.__code__.co_firstlineno + 2
    assert set(errors) == {
        f"ValueError: output array is read-only (test_local_search.py, line {line})"
    }


def test_a_setting_that_no_search_would_draw_is_refused():
    with pytest.raises(TypeError, match="mode='up' is no int, float or bool"):

        @rotation("own")
        def turn(x, mode="up"):
            return x

    with pytest.raises(ValueError, match="window=780 is above 390"):

        @rotation("own", stateful=True)
        def two_days(x, window=780):
            return x


def timed(table):
    return table.set_axis(date_range("2026-01-01", periods=len(table), freq="min"))


def delivered(table):
    """In two files that overlap: the later one comes first."""
    table = timed(table)
    return concat([table[len(table) // 3 :], table[: len(table) // 2]])


@pytest.mark.parametrize(("minutes", "spread"), [(120, 0.0), (3900, 0.001)])
def test_the_lines_to_copy_find_nothing_in_noise(tmp_path, monkeypatch, minutes, spread):
    """Fair prices move at random; what is known of them are trades, each at the bid or the ask."""
    rng = np.random.default_rng(SEED)
    fair = np.cumprod(1.0 + rng.normal(0.0, 0.0005, (minutes, 40)), axis=0)
    prices = fair * rng.choice([1.0 - spread, 1.0 + spread], fair.shape)
    volume = rng.random(fair.shape) * (rng.random(fair.shape) < 0.5)
    close = DataFrame(prices).where(volume > 0.0).ffill()  # vendors repeat the last price
    market = {"close": delivered(close), "volume": delivered(DataFrame(volume))}
    lines = re.search(r"(^    .*\n|^\n(?=    ))+", genetic_search.__doc__, re.MULTILINE)[0]
    monkeypatch.chdir(tmp_path)
    with pytest.raises(SystemExit) as end:
        exec(dedent(lines).replace("workers=4", f"workers=4, seed={SEED}"), market)
    assert end.value.code is None
    ends = rows(tmp_path / "my_search", "SELECT COUNT(*) >= 300, SUM(passed) FROM evaluations")
    assert ends == [(1, 0)]


def test_a_market_of_tables_as_vendors_deliver_them():
    rng = np.random.default_rng(SEED)
    volume = DataFrame(rng.random((50, 4)) * [1.0, 1.0, 1.0, 0.0])  # unknown for the last
    volume.loc[10:15, 0] = 0.0
    prices = DataFrame(np.cumprod(1.0 + rng.normal(0.0, 0.001, volume.shape), axis=0))
    prices.loc[10:15, 0] = np.nan
    prices.loc[30:, 2] *= 0.7
    market = market_of(timed(prices), timed(volume))
    assert market.returns[10, 0] and not market.returns[11:17, 0].any()  # at the next price
    assert market.returns[30, 2] == pytest.approx(-0.3, abs=0.01)  # a loss that somebody had
    assert market.returns[1:, 3] == pytest.approx(prices[3].pct_change()[1:])

    repeated = prices.ffill()
    same = market_of(delivered(repeated), delivered(volume))
    assert (same.returns == market.returns).all()
    assert (same.features["return"] == market.features["return"]).all()

    alone = prices[[2]].set_axis(["Close"], axis=1), volume[[2]].set_axis(["Volume"], axis=1)
    assert (market_of(*map(timed, alone)).returns == market.returns[:, 2:3]).all()

    repeated.loc[25:, 1] /= 2.0  # a split
    repeated.loc[40, 1] = 0.0
    assert np.abs(market_of(timed(repeated), timed(volume)).returns[:, 1]).max() < 0.01

    days = repeated.set_axis(date_range("2026-01-01", periods=50, freq="B"))
    assert market_of(days, days).rows_per_year == pytest.approx(260, rel=0.01)


def test_splits_that_come_later_show_in_no_feature():
    """Vendors adjust what is old for them, but not in every table."""
    rng = np.random.default_rng(SEED)
    close, volume = (timed(DataFrame(rng.uniform(1.0, 1.5, (50, 3)))) for _ in range(2))
    then = market_of(close[:30], volume[:30], high=close[:30], low=close[:30]).features
    later = [1.0, 2.0, 0.25]
    now = market_of(close / later, volume * later, high=close / later, low=close).features
    for name, values in then.items():
        assert (now[name][:30] == values).all(), name


def test_tables_that_make_no_market_are_refused():
    volume = DataFrame(np.ones((4, 2)), columns=["a", "b"])
    with pytest.raises(ValueError, match="close needs the date and time of each row"):
        market_of(volume, volume)  # the newest may stand first
    text = volume.set_axis(["10:00", "10:01", "9:58", "9:59"])  # as pandas sorts it
    with pytest.raises(ValueError, match="pandas.to_datetime reads text"):
        market_of(text, text)
    with pytest.raises(ValueError, match="close has negative prices"):
        market_of(timed(-volume), timed(volume))
    with pytest.raises(ValueError, match="volume has other rows or columns"):
        Market(volume, {"volume": volume[["b", "a"]]})
    with pytest.raises(ValueError, match="size has other rows or columns"):
        Market(volume, {"size": volume.loc[0, ["b", "a"]]})
    volume.loc[2, "b"] = np.nan
    with pytest.raises(ValueError, match="volume has gaps .*first in row 2, column 1"):
        Market(np.ones((4, 2)), {"volume": volume})


def test_a_search_without_any_signal_ends_with_an_error(monkeypatch, capsys):
    monkeypatch.setattr(context, "EraConfig", lambda: EraConfig(max_depth=1))
    monkeypatch.setattr(sys, "argv", ["local_search"])
    monkeypatch.setattr(signal, "signal", lambda *_: None)
    assert main() == 1
    assert "No signal can be drawn" in capsys.readouterr().err


@pytest.mark.parametrize(
    ("options", "message"),
    [
        (["--seed", "0"], "'0' is no whole number from 1"),
        (["--workers", "x"], "'x' is no whole number"),
        (["--seed", str(2**63)], f"'{2**63}' is no whole number"),  # no place in the record
        (["--random", "--graphs", "9"], "--random counts in --batches"),
        (["--batches", "9"], "--batches goes with --random"),
    ],
)
def test_options_that_cannot_be_used_are_refused(monkeypatch, capsys, options, message):
    monkeypatch.setattr(sys, "argv", ["local_search", *options])
    with pytest.raises(SystemExit):
        main()
    assert message in capsys.readouterr().err


@pytest.mark.parametrize("options", [[], ["--random"]])
def test_a_search_that_can_evaluate_nothing_says_why_and_ends_early(
    monkeypatch, capsys, caplog, tmp_path, options
):
    monkeypatch.setattr(Backtester, "run_backtest", lambda self, graph: {}["prices"])
    monkeypatch.setattr(
        sys, "argv", ["local_search", "--data-dir", str(tmp_path), "--workers", "1000", *options]
    )
    monkeypatch.setattr(signal, "signal", lambda *_: None)
    assert main() == 1
    shown, error = capsys.readouterr()
    assert "could not be evaluated: 10. Most frequent error: KeyError: 'prices' (test_" in shown
    assert "500" not in shown
    assert error == "No graph could be evaluated.\n"
    assert caplog.messages == []  # about workers that there are no processors for


def test_no_name_and_no_error_steers_the_terminal(tmp_path, capsys):
    class Failing(Backtester):
        def run_backtest(self, graph):
            if graph["node"] < "m":
                raise ValueError("\x1b[2Jno data")
            return super().run_backtest(graph)

    market = Market(MARKET.returns, {"\x1b[31mred": MARKET.returns}, name="\x1b[5mmine")
    backtester = Failing(market, thresholds={"sharpe_min": -1000.0})
    assert genetic_search.run(backtester, tmp_path, graphs=20, seed=SEED) is None
    assert print_found(tmp_path) == 0
    shown = capsys.readouterr().out
    assert "\x1b" not in shown
    for text in ("[2Jno data", "[31mred", "[5mmine"):
        assert f"\\x1b{text}" in shown


@pytest.mark.parametrize("left", ["", "no record at all"])  # the first by a search that just began
def test_a_record_that_cannot_be_listed_is_named(tmp_path, capsys, left):
    (tmp_path / TRACKER_FILE).write_text(left)
    assert print_found(tmp_path) == 1
    assert capsys.readouterr().err.startswith(f"The record in {tmp_path} cannot be read: ")


def test_an_interrupt_is_no_error_of_a_signal(tmp_path, monkeypatch):
    def interrupt(*_):
        if rows(tmp_path, "SELECT 1 FROM simulation_attempts WHERE finalized_at IS NULL"):
            raise KeyboardInterrupt

    monkeypatch.setattr("local_search.report.Progress.show", interrupt)
    backtester = Backtester(MARKET, thresholds=genetic_search.GATES)
    failure = genetic_search.run(backtester, tmp_path, graphs=20, workers=2)
    assert failure == "The search was interrupted."
    assert rows(tmp_path, "SELECT 1 FROM simulation_attempts WHERE failure_category = 'execution'")
    assert command_results.status(tmp_path)["recent_errors"] == []


def test_a_search_whose_first_graph_hangs_says_why_that_may_be(tmp_path, monkeypatch, capsys):
    monkeypatch.setattr(Backtester, "run_backtest", lambda self, graph: signal.pause())
    monkeypatch.setattr(genetic_search, "ENOUGH_FAILURES", 1)
    backtester = Backtester(MARKET, thresholds=genetic_search.GATES)
    genetic_search.run(backtester, tmp_path, graphs=1, process_timeout_seconds=0.1)
    assert "a library with threads of its own" in capsys.readouterr().out


def start_search(*options, **settings):
    return subprocess.Popen(
        [sys.executable, "-m", "local_search", "--workers", "2", *options],
        env={**os.environ, "PYTHONPATH": os.pathsep.join(sys.path)},
        stdout=subprocess.PIPE,
        stderr=subprocess.PIPE,
        text=True,
        start_new_session=True,
        **settings,
    )


def test_a_search_that_nobody_reads_ends_without_a_word(tmp_path):
    left = start_search("--graphs", "100000", "--data-dir", tmp_path)
    left.stdout.readline()
    left.stdout.close()
    assert (left.stderr.read(), left.wait()) == ("", -signal.SIGPIPE)
    wait_until(lambda: not live_members(left.pid, os.getsid))

    mute = start_search("--graphs", "20", "--data-dir", tmp_path, preexec_fn=lambda: os.close(1))
    assert (mute.stderr.read(), mute.wait()) == ("", 0)


@pytest.mark.parametrize(
    ("options", "first_line", "end"),
    [
        (["--graphs", "100000", "--data-dir"], "50 of 100000 graphs", " wait for submission.\n"),
        (["--random", "--batches", "1000", "--data-dir"], "batch 1 of 1000", "unseen  signal\n"),
    ],
)
def test_ctrl_c_shows_the_best_so_far_and_leaves_no_process(tmp_path, options, first_line, end):
    run = start_search(*options, tmp_path)
    try:
        assert run.stdout.readline().startswith(first_line)
        os.killpg(run.pid, signal.SIGINT)
        rest, _ = run.communicate(timeout=30)
        assert run.returncode == 0
        assert end in rest
        assert live_members(run.pid, os.getsid) == []
    finally:
        run.kill()


def test_a_record_that_vanishes_ends_the_search(tmp_path):
    run = start_search("--graphs", "100000", "--data-dir", tmp_path / "record")
    run.stdout.readline()
    (tmp_path / "record").rename(tmp_path / "moved")
    _, error = run.communicate(timeout=60)
    assert run.returncode == 1
    assert error.startswith("The search ended early: ")
    assert "Traceback" not in error


def test_a_record_that_cannot_be_kept_ends_the_search(tmp_path):
    (tmp_path / "file").touch()
    run = start_search("--data-dir", tmp_path / "file")
    shown, error = run.communicate(timeout=30)
    assert (run.returncode, shown) == (1, "")
    assert error.startswith(f"No record can be kept in {tmp_path / 'file'}: ")
    assert "Another folder may do." in error

    def limit_files():
        resource.setrlimit(resource.RLIMIT_FSIZE, (2_000_000, 2_000_000))

    run = start_search("--data-dir", tmp_path, preexec_fn=limit_files)
    shown, error = run.communicate(timeout=60)
    assert run.returncode == 1
    assert f"The record: {tmp_path}" in shown
    assert error.startswith("The search ended early: ")
    assert live_members(run.pid, os.getsid) == []
    assert rows(tmp_path, "SELECT * FROM run_metrics") == []
