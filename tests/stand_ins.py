"""Replaces names of a module by stand-ins whose calls can be looked at afterwards."""

from unittest.mock import Mock


def stand_in(monkeypatch, module, **names):
    """Constants get these values; functions return them, or what a given function does.

    The result tells the calls of all functions together, each as a text.
    """
    noted = Mock()
    for name, answer in names.items():
        if not name.isupper():
            function = getattr(noted, name)
            function.configure_mock(
                **{"side_effect" if callable(answer) else "return_value": answer}
            )
            answer = function
        monkeypatch.setattr(module, name, answer)
    return lambda: [str(call).removeprefix("call.") for call in noted.mock_calls]
