import json
from collections import UserDict

import pytest

from quillmere.data_platform.artifact_contracts import codecs
from quillmere.data_platform.artifact_contracts.registry import (
    EvaluationReportReference,
    FeatureSetReference,
)
from quillmere.data_platform.artifact_contracts.types import (
    AuthoredArtifactRequirement,
    AuthoredArtifactRequirementEnvelope,
)

PRICES = {
    "requirement_id": "prices",
    "artifact_kind": "feature_set",
    "reference": {"name": "close", "version": "2"},
}
REPORT = {"artifact_kind": "evaluation_report", "reference": []}
ENVELOPE = {"contract_revision": 1, "requirements": [PRICES, PRICES | {"requirement_id": "p2"}]}


class Text(str):
    pass


def test_an_envelope_is_written_as_it_was_read(tmp_path):
    file = tmp_path / "requirements.json"
    file.write_text(json.dumps(ENVELOPE))
    envelope = codecs.parse_authored_requirement_envelope(json.loads(file.read_text()))
    first, second = envelope.requirements
    assert first == AuthoredArtifactRequirement("prices", FeatureSetReference("close", "2"))
    assert second.requirement_id == "p2"
    written = codecs.serialize_authored_requirement_envelope(envelope)
    assert json.dumps(written) == file.read_text()
    assert codecs.parse_authored_requirement(UserDict(PRICES)) == first


@pytest.mark.parametrize(
    ("spoiled", "error", "message"),
    [
        ([], TypeError, "authored artifact requirement must be a mapping"),
        (
            PRICES | {"artifact_kind": 5, "more": 1},
            ValueError,
            "authored artifact requirement must have exactly the keys"
            " artifact_kind, reference, requirement_id",
        ),
        (
            PRICES | {"artifact_kind": Text("feature_set")},
            TypeError,
            "artifact_kind must be an exact string",
        ),
        (PRICES | {"artifact_kind": "x"}, ValueError, "unknown artifact kind: 'x'"),
        (PRICES | REPORT, ValueError, "artifact kind 'evaluation_report' is not selectable"),
        (
            PRICES | {"requirement_id": " ", "reference": []},
            TypeError,
            "artifact reference must be a mapping",
        ),
        (
            PRICES | {"requirement_id": " ", "reference": {}},
            ValueError,
            "requirement_id must not be empty",
        ),
        (
            PRICES | {"reference": {"name": "close"}},
            ValueError,
            "feature_set reference must have exactly the keys name, version",
        ),
    ],
)
def test_the_first_fault_of_a_requirement_is_named(spoiled, error, message):
    for parse, payload in (
        (codecs.parse_authored_requirement, spoiled),
        (
            codecs.parse_authored_requirement_envelope,
            ENVELOPE | {"requirements": [PRICES, spoiled]},
        ),
    ):
        with pytest.raises(error) as caught:
            parse(payload)
        assert str(caught.value) == message


@pytest.mark.parametrize(
    ("spoiled", "error", "message"),
    [
        ([], TypeError, "requirement envelope must be a mapping"),
        (
            {"contract_revision": 2},
            ValueError,
            "requirement envelope must have exactly the keys contract_revision, requirements",
        ),
        (
            {"contract_revision": True, "requirements": ()},
            ValueError,
            "requirement envelope contract revision must be 1, not True",
        ),
        (ENVELOPE | {"requirements": ()}, TypeError, "requirements must be a JSON array"),
    ],
)
def test_the_first_fault_of_an_envelope_is_named(spoiled, error, message):
    with pytest.raises(error) as caught:
        codecs.parse_authored_requirement_envelope(spoiled)
    assert str(caught.value) == message


def test_only_selectable_records_are_written():
    class Derived(AuthoredArtifactRequirement):
        pass

    report = AuthoredArtifactRequirement("r", EvaluationReportReference("e"))
    with pytest.raises(ValueError, match="^authored artifact requirement must be selectable$"):
        codecs.serialize_authored_requirement(report)
    with pytest.raises(TypeError, match="^requirement must be an AuthoredArtifactRequirement$"):
        codecs.serialize_authored_requirement(Derived("r", FeatureSetReference("close", "2")))
    with pytest.raises(TypeError, match="^envelope must be an .*Envelope$"):
        codecs.serialize_authored_requirement_envelope(report)
    newer = AuthoredArtifactRequirementEnvelope(2, ())
    assert codecs.serialize_authored_requirement_envelope(newer) == {
        "contract_revision": 2,
        "requirements": [],
    }
