"""What the gates of an evaluation decided."""


def not_evaluated_verdict():
    """The verdict of a gate that was never asked."""
    return {"passed": None, "reason": "not_evaluated"}
