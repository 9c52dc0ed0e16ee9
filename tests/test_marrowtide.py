import pickle

import pytest

from quillmere import marrowtide
from quillmere.marrowtide import EpochName

SIGNAL = [EpochName.SIGNAL_IS, EpochName.SIGNAL_OS]
STRATEGY = [EpochName.STRATEGY_IS, EpochName.STRATEGY_OS]
STANDARD = SIGNAL + STRATEGY


def check(function, table, unknown):
    for value, epochs in table.items():
        if epochs is None:
            with pytest.raises(ValueError) as error:
                function(value)
            assert str(error.value) == f"Unknown {unknown} '{value}'"
        else:
            assert function(value) == epochs, value


def test_epochs():
    assert list(EpochName) == [
        "signal_is",
        "signal_is_pool",
        "signal_os",
        "strategy_is",
        "strategy_os",
    ]
    assert pickle.loads(pickle.dumps(EpochName.SIGNAL_OS)) is EpochName.SIGNAL_OS
    known = {EpochName.SIGNAL_OS: EpochName.SIGNAL_OS, "strategy_is": EpochName.STRATEGY_IS}
    refused = dict.fromkeys(["STRATEGY_IS", " signal_os", None])
    check(EpochName.from_str, known | refused, "epoch")
    with pytest.raises(ValueError) as error:
        EpochName.from_str("x")
    assert isinstance(error.value.__cause__, ValueError)


def test_categories():
    table = {
        "aggregations": set(STANDARD),
        "features": set(STANDARD),
        "signals": set(EpochName),
        "universes": set(STANDARD),
        "strategies": set(STRATEGY),
    }
    refused = dict.fromkeys(["Signals", " signals", None])
    check(marrowtide.valid_epochs_for_category, table | refused, "epoch category")
    with pytest.raises(ValueError) as error:
        marrowtide.valid_epochs_for_category("x")
    assert isinstance(error.value.__cause__, KeyError)
    with pytest.raises(TypeError):
        marrowtide._VALID_EPOCHS_BY_CATEGORY["x"] = set()


def test_submission_types():
    table = {"signal": tuple(SIGNAL), " STRATEGY ": tuple(STRATEGY)}
    refused = dict.fromkeys(["signals", None])
    check(marrowtide.epochs_for_submission_type, table | refused, "submission type")


def test_process_roles():
    table = {
        None: tuple(STANDARD),
        "API_Server": tuple(STANDARD),
        " all_serving ": tuple(STANDARD),
        "Signal_Backtest": tuple(SIGNAL),
        "mi": tuple(SIGNAL),
        "strategy-validation": tuple(STRATEGY),
        "strategy_os_only": (EpochName.STRATEGY_OS,),
        "SIGNAL-IS": (EpochName.SIGNAL_IS,),
    }
    refused = dict.fromkeys(
        [
            "",
            "   ",
            False,
            "signal_is_pool",
            "signal-is-pool-only",
            "mi-only",
            "signal-is-only-only",
        ]
    )
    check(marrowtide.epochs_for_process_role, table | refused, "process role")


def test_messages_and_prefixes_format_what_they_are_given():
    class Role(str):
        def __format__(self, form):
            return "signal"

    assert marrowtide._epoch_partition(Role("x")) == tuple(SIGNAL)
    for function in (
        EpochName.from_str,
        marrowtide.valid_epochs_for_category,
        marrowtide.epochs_for_submission_type,
        marrowtide.epochs_for_process_role,
    ):
        with pytest.raises(ValueError, match="'signal'$"):
            function(Role("x"))
