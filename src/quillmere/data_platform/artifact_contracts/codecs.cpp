// Authored artifact requirements between their records and their JSON documents. Reading is strict,
// and a document's checks speak in a fixed order. What a reference holds is for the contract of its
// kind.

#include "host/host.hpp"

using namespace host;

namespace {

// These names are filled by the imports at the bottom, so they can be used only once the module
// has loaded.
const Global requirement_type{"AuthoredArtifactRequirement"};
const Global envelope_type{"AuthoredArtifactRequirementEnvelope"};
const Global contract_revision{"ARTIFACT_CONTRACT_REVISION"};

void require_mapping(Ref value, const char* name) {
  if (!is_mapping(value)) raise(PyExc_TypeError, name, " must be a mapping");
}

// Passes the full set of expected keys to the shared check. The item lookups that follow count on
// its having run.
template <class... Key>
void require_keys(Ref document, const char* name, Key&&... keys) {
  bound("_require_exact_keys"_n)(
      document, "expected"_k = make_frozen_set(std::forward<Key>(keys)...), "name"_k = name);
}

bool is_selectable(Ref contract) { return contract.attr("selectable"_n).truth(); }

Function parse_requirement{
    "parse_authored_requirement(payload: Mapping[str, Any]) -> AuthoredArtifactRequirement\n"
    "Decode one requirement document.",
    [](Ref payload) {
  // One name serves both checks, so their messages speak of the same thing.
  constexpr const char* name = "authored artifact requirement";
  require_mapping(payload, name);
  require_keys(payload, name, "requirement_id", "artifact_kind", "reference");
  const Object kind = payload.item("artifact_kind"_n);
  // Subclasses of str are refused as well. This comes before the registry lookup, which gets an
  // exact string.
  if (!PyUnicode_CheckExact(kind.get()))
    raise(PyExc_TypeError, "artifact_kind must be an exact string");
  // The kind picks the contract, and that contract alone reads the reference. Kinds that are known
  // but not selectable are refused here, before the reference is looked at.
  const Object contract = bound("artifact_contract"_n)(kind);
  if (!is_selectable(contract))
    raise(PyExc_ValueError, "artifact kind ", to_repr(kind), " is not selectable");
  const Object reference = payload.item("reference"_n);
  require_mapping(reference, "artifact reference");
  // Checked before the contract parses the reference: when both the id and the reference's
  // contents are bad, the id is reported. Moving this into the call below would put that order at
  // risk.
  const Object id = bound("_require_nonempty_string"_n)(payload.item("requirement_id"_n),
                                                        "name"_k = "requirement_id");
  return requirement_type("requirement_id"_k = id,
                          "reference"_k = contract.call("parse_authored_reference"_n, reference));
}};

Function serialize_requirement{
    "serialize_authored_requirement(requirement: AuthoredArtifactRequirement) -> dict[str, Any]\n"
    "Encode one requirement as its document.",
    [](Ref requirement) {
  // Compares the type itself, so a subclass is refused too; its extra fields would have no place
  // in the document.
  if (!Ref{requirement.type()}.is(requirement_type.get()))
    raise(PyExc_TypeError, "requirement must be an AuthoredArtifactRequirement");
  const Object reference = requirement.attr("reference"_n);
  // The requirement is not asked for a kind; the contract is found from the reference. Its kind's
  // value goes into the document, where parse_requirement uses it to find the contract again.
  const Object contract = bound("artifact_contract_for_reference"_n)(reference);
  // The same condition as on reading, so a requirement that could not be read back is not written.
  if (!is_selectable(contract))
    raise(PyExc_ValueError, "authored artifact requirement must be selectable");
  return make_dict({"requirement_id"_k = requirement.attr("requirement_id"_n),
                    "artifact_kind"_k = contract.attr("kind"_n).attr("value"_n),
                    "reference"_k = contract.call("serialize_authored_reference"_n, reference)});
}};

Function parse_envelope{
    "parse_authored_requirement_envelope(payload: Mapping[str, Any])"
    " -> AuthoredArtifactRequirementEnvelope\n"
    "Decode an envelope document with all its requirements.",
    [](Ref payload) {
  constexpr const char* name = "requirement envelope";
  require_mapping(payload, name);
  require_keys(payload, name, "contract_revision", "requirements");
  // The revision is checked before the requirements are touched, so a document of another revision
  // fails on that and not on some detail of its contents.
  const Object revision = payload.item("contract_revision"_n);
  bound("_require_exact_revision"_n)(revision, "expected"_k = contract_revision.get(),
                                     "name"_k = "requirement envelope contract revision");
  const Object documents = payload.item("requirements"_n);
  // Only a real list passes; a tuple would iterate just as well but is refused.
  if (!PyList_CheckExact(documents.get()))
    raise(PyExc_TypeError, "requirements must be a JSON array");
  // The first bad requirement raises and ends the loop, so no partly filled envelope is made.
  // Order and duplicates are kept as given, and an empty array gives an empty tuple.
  std::vector<Object> requirements;
  for (const Object& document : iterate(documents))
    requirements.push_back(parse_requirement(document));
  return envelope_type("contract_revision"_k = revision,
                       "requirements"_k = to_tuple(to_object(requirements)));
}};

Function serialize_envelope{
    "serialize_authored_requirement_envelope(envelope: AuthoredArtifactRequirementEnvelope)"
    " -> dict[str, Any]\n"
    "Encode an envelope with all its requirements as its document.",
    [](Ref envelope) {
  // An exact type test, as for a single requirement.
  if (!Ref{envelope.type()}.is(envelope_type.get()))
    raise(PyExc_TypeError, "envelope must be an AuthoredArtifactRequirementEnvelope");
  const Object revision = envelope.attr("contract_revision"_n);
  std::vector<Object> documents;
  // Each requirement goes through the full single encoding, with its type and selectability
  // checks, so one bad entry fails the whole envelope.
  for (const Object& requirement : iterate(envelope.attr("requirements"_n)))
    documents.push_back(serialize_requirement(requirement));
  return make_dict("contract_revision"_k = revision, "requirements"_k = documents);
}};

}  // namespace

HOST_MODULE(codecs, "Strict JSON codecs of authored artifact requirements.") {
  module.imports_from("collections.abc", "Mapping");
  module.imports_from("typing", "Any");
  constexpr const char* validation = "quillmere.data_platform._validation";
  // The third argument is the name under which the function is bound here. The bound() calls above
  // use these underscored names, so both sides must change together.
  module.imports_from(validation, "require_exact_mapping_keys", "_require_exact_keys");
  module.imports_from(validation, "require_exact_revision", "_require_exact_revision");
  module.imports_from(validation, "require_nonempty_string", "_require_nonempty_string");
  for (const char* name : {"artifact_contract", "artifact_contract_for_reference"})
    module.imports_from("quillmere.data_platform.artifact_contracts.registry", name);
  // The imports take their names from the Global objects, so each of those must be spelled as in
  // the types module.
  for (const Global& name : {contract_revision, requirement_type, envelope_type})
    module.imports_from("quillmere.data_platform.artifact_contracts.types", name.name());
  module.bind(parse_requirement, serialize_requirement, parse_envelope, serialize_envelope);
}
