/*
 * Prepares the feature vocabulary for choosing the leaves of graphs. feature_specs reduces raw
 * entries to uniform dictionaries, feature_names_by_rotation_family indexes their names by family,
 * and leaf_safe_rotations uses that index to keep the rotations that have a feature to stand under
 * them. The family of a rotation and the key for any family are both taken from the generation
 * core, so that index and lookup agree.
 */
#include "features.hpp"

#include "exclusions.hpp"

namespace vostrahel {

namespace {

// Read at each call, so that this module loads without it.
constexpr const char* generation_core = "quillmere.search_templates.generation_core";

// Keeps order and duplicates, and drops unusable values without logging them.
std::vector<Object> filled_texts(Ref values) {
  std::vector<Object> texts;
  for (const Object& value : iterate(values))
    if (is_filled_text(value)) texts.push_back(value);
  return texts;
}

}  // namespace

Function<Object(Ref, Ref)> feature_specs{"_halvaric_feature_specs(features, log_context=None)",
                                         [](Ref features, Ref log_context) {
  std::vector<Object> specs;
  // A vocabulary that is not a list gives an empty result after one log entry, whereas a bad entry
  // inside a list costs just that entry.
  if (!PyList_Check(features.get())) {
    log_exclusion("feature vocabulary must be a list"_n, "<feature_vocabulary>"_n, log_context);
    return to_object(specs);
  }
  for (const Object& entry : iterate(features)) {
    if (!PyDict_Check(entry.get())) {
      log_exclusion("feature entry must be dict metadata"_n, "<feature_entry>"_n, log_context);
      continue;
    }
    const Object name = entry.item_or("name"_n, None);
    if (!is_filled_text(name)) {
      log_exclusion("feature metadata missing name"_n, "<missing_name>"_n, log_context);
      continue;
    }
    const Object families = entry.item_or("rotation_families"_n, None);
    // Families that are not a list or tuple become an empty list. The feature is kept, but can
    // then be found only under the any-family key.
    const bool listed = is_list_or_tuple(families);
    specs.push_back(make_dict(
        {"name"_k = as_text(name), "feature_family"_k = entry.item_or("feature_family"_n, ""_n),
         "feature_subfamily"_k = entry.item_or("feature_subfamily"_n, ""_n),
         "rotation_families"_k = listed ? filled_texts(families) : std::vector<Object>{}}));
  }
  return to_object(specs);
}};

Function<Object(Ref)> feature_names_by_rotation_family{
    "_halvaric_feature_names_by_rotation_family(feature_specs)", [](Ref feature_specs) {
  const Object names_by_family = make_dict();
  std::vector<Object> all_names;
  for (const Object& spec : iterate(feature_specs)) {
    const Object name = spec.item_or("name"_n, None);
    if (!is_filled_text(name)) continue;
    all_names.push_back(name);
    for (const Object& family : filled_texts(spec.item_or("rotation_families"_n, make_tuple()))) {
      // Makes the family's list on first use and returns the existing one after that. Feature "a"
      // with families x and y and feature "b" with x give x: [a, b], y: [a] and [a, b] under the
      // any-family key.
      const Object names = names_by_family.call("setdefault"_n, family, make_list());
      append(names, name);
    }
  }
  // Without a usable name the key is left out, so the index is empty and leaf_safe_rotations keeps
  // no rotation. Adding the key with an empty list would let rotations pass that have no leaf.
  if (!all_names.empty()) names_by_family.set_item(any_feature_family(), all_names);
  return names_by_family;
}};

Function<Object(Ref, Ref)> leaf_safe_rotations{
    "_halvaric_leaf_safe_rotations(rotations, feature_names_by_family)",
    [](Ref rotations, Ref feature_names_by_family) {
  std::vector<Object> safe;
  for (const Object& spec : iterate(rotations)) {
    const Object family = feature_family_for_rotation(spec.item_or("function_family"_n, ""_n));
    // Presence of the key is enough, because the index built above holds no empty lists.
    if (feature_names_by_family.contains(family)) safe.push_back(spec);
  }
  return to_object(safe);
}};

Function<Object(Ref)> feature_family_for_rotation{
    "_halvaric_feature_family_for_rotation(function_family)", [](Ref function_family) {
  return import_from(generation_core, "_feature_family_for_rotation")(function_family);
}};

Function<Object()> any_feature_family{"_halvaric_any_feature_family()", [] {
  return import_from(generation_core, "_HALVARIC_ANY_FEATURE_FAMILY");
}};

}  // namespace vostrahel
