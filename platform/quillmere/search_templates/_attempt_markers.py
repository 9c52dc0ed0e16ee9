"""Which step each evaluation of this process has come to."""

from itertools import count

_open_markers = {}
_next_id = count(1)


def _write_evaluation_attempt_marker(tracker, graph, universe, metaparameters, phase):
    marker_id = next(_next_id)
    _open_markers[marker_id] = phase
    return marker_id


def _clear_evaluation_attempt_marker(tracker, marker_id):
    _open_markers.pop(marker_id, None)


def _attempt_declared_data_shape(columns):
    return {"columns": len(columns)}
