import hashlib
import json
import math
import random
import struct
from types import MappingProxyType, SimpleNamespace

import numpy as np
import pytest

from quillmere.simulation import calderun

NAN, INFINITY = math.nan, math.inf


class Text(str):
    def __str__(self):
        return "own text"


@pytest.mark.parametrize(
    ("value", "ready"),
    [
        ([NAN, INFINITY, -INFINITY, -0.0], ["NaN", "Infinity", "-Infinity", -0.0]),
        (
            {1: "a", "b": (1, NAN), "1": "c", None: 0, Text(): 1},
            {"1": "c", "b": [1, "NaN"], "None": 0, "own text": 1},
        ),
        (MappingProxyType({(1, 2): {"x": (0,)}}), {"(1, 2)": {"x": [0]}}),
        (np.float64("nan"), "NaN"),
        ([np.int64(3), np.True_, np.float32(0.5)], [3, True, 0.5]),
        (np.array([[1.0, INFINITY]]), [[1.0, "Infinity"]]),
        (np.array(2), 2),
        (np.ma.array([1, 2], mask=[0, 1]), [1, None]),
    ],
)
def test_evidence_becomes_json_ready(value, ready):
    converted = calderun.json_ready(value)
    assert repr(converted) == repr(ready)


def test_leaves_stay_and_containers_are_new():
    leaves = [{1}, b"x", 10**20, "text", None]
    converted = calderun.json_ready({"a": leaves})["a"]
    assert converted is not leaves and all(map(lambda a, b: a is b, converted, leaves))


def random_graph(rng, shared, depth=0):
    def text():
        return "".join(
            rng.choices(
                'ab \\"/\n\x00\x1f\x7f\u00e9\u2028\ud800\udfff\U0001f600', k=rng.randrange(12)
            )
        )

    def number():
        kind = rng.randrange(3)
        if kind == 0:
            return rng.choice([0.0, -0.0, 5e-324, 1e-5, 1e-4, 0.1, 1e15, 1e16, 1e22, 123.25])
        if kind == 1:
            return round(rng.uniform(-1, 1) * 10 ** rng.randrange(14), rng.randrange(6))
        bits = struct.unpack("d", rng.randbytes(8))[0]
        return bits if math.isfinite(bits) else 0.5

    kind = rng.randrange(9 if depth < 4 else 5)
    if kind == 0:
        return rng.choice([None, True, False])
    if kind == 1:
        return rng.choice([1, -1]) * rng.randrange(10 ** rng.randrange(1, 40))
    if kind == 2:
        return number()
    if kind == 3:
        return text()
    if kind == 4:
        return rng.choice(shared)
    children = [random_graph(rng, shared, depth + 1) for _ in range(rng.choice([0, 1, 3, 10]))]
    if kind == 5:
        return children
    graph = {text(): child for child in children}
    shared.append(graph)
    return graph


def test_text_and_identity_are_those_of_the_hosts_encoder():
    rng = random.Random(11)
    for _ in range(3000):
        graph = random_graph(rng, shared=[{}])
        text = json.dumps(graph, sort_keys=True, separators=(",", ":"))
        assert calderun.json_text(graph) == (None if graph is None else text)
        assert calderun.graph_identity(graph) == hashlib.sha256(text.encode()).hexdigest()


def test_values_beyond_the_direct_road_have_the_same_text():
    expected = '{"1":[0.5,"NaN"],"a":{"None":"-Infinity"}}'
    assert calderun.json_text({"a": {None: -INFINITY}, 1: (np.float64(0.5), np.nan)}) == expected
    assert calderun.json_text(NAN) == '"NaN"'


def test_a_replaced_conversion_is_reached(monkeypatch):
    monkeypatch.setattr(calderun, "json_ready", lambda value: {"seen": value})
    assert calderun.json_text("a") == '{"seen":"a"}'
    assert calderun.graph_identity("a") == hashlib.sha256(b'{"seen":"a"}').hexdigest()
    counts = dict.fromkeys(("row_count", *calderun._COUNT_FIELDS), 0)
    inventory = calderun.build_column_inventory(["a"], {"a": counts | {"min": 1.0}})
    assert inventory["columns"]["a"]["min"] == {"seen": 1.0}


def test_a_replaced_encoder_is_reached(monkeypatch):
    encoder = SimpleNamespace(dumps=lambda value, **options: (value, options["separators"]))
    monkeypatch.setattr(calderun, "json", encoder)
    assert calderun.json_text((1,)) == ([1], (",", ":"))


def test_values_without_a_text_fail_as_the_host_fails():
    loop = {}
    loop["a"] = [loop]
    for value, error in (
        ({1}, TypeError),
        ({"a": b"x"}, TypeError),
        (10**5000, ValueError),
        (loop, RecursionError),
        (np.array([0.5], np.longdouble), TypeError),
    ):
        with pytest.raises(error):
            calderun.json_text(value)


def test_stored_json_is_decoded():
    stored = {"a": 1}
    assert calderun.decode_json(stored) is stored
    assert calderun.decode_json(bytearray(b"[1,NaN]"))[0] == 1
    assert calderun.decode_json(None) is None
    for refused in ("{", b"\xff", b"\xef\xbb\xbf{}", "{}".encode("utf-16")):
        with pytest.raises(ValueError):
            calderun.decode_json(refused)
    for refused in ((1,), 1):
        with pytest.raises(TypeError):
            calderun.decode_json(refused)


@pytest.mark.parametrize(
    ("value", "mapping", "malformed"),
    [
        (None, None, False),
        ('{"a": 1, "a": 2}', {"a": 2}, False),
        (b"{}", {}, False),
        *((bad, None, True) for bad in ("", "null", "[1]", "{", b"\xff", 1, [1])),
    ],
)
def test_evidence_is_read_without_errors(value, mapping, malformed):
    assert calderun._evidence_mapping(value) == (mapping, malformed)


def test_measured_numbers_and_tamper_marks_are_told():
    finite = calderun._finite_evidence_number
    assert [finite(v) for v in (3, 0.5, np.float64(2))] == [3.0, 0.5, 2.0]
    assert {finite(v) for v in (True, "2", 10**400, NAN, np.int64(3), None)} == {None}
    marked = calderun._evidence_has_integrity_marker
    for value in ({"Untampered": 1}, [{"a": ({"b": " Stats_Mismatch:x "},)}], '{"a": "TAMPER"}'):
        assert marked(value)
    for value in ({}, {"a": b"tamper"}, {"tamper"}, 0, "stats mismatch"):
        assert not marked(value)
