"""What the gates of an evaluation decided."""


def not_evaluated_verdict():
    """The verdict of a gate that was never asked."""
    return {"passed": None, "reason": "not_evaluated"}


def gate_verdict(passed, reason=None, *, detail=None, value=None, threshold=None):
    """The verdict of a gate that decided. What it measured stands in the detail."""
    verdict = {"passed": passed, "reason": reason}
    if detail is not None:
        verdict["detail"] = detail
    return verdict
