// What is known of a function: its entry in the vocabulary, overlaid with what the registry says.
#pragma once

#include "parameters.hpp"

#include <utility>
#include <vector>

namespace vostrahel {

// The declared parameters of a function: as someone wrote them, or merged from two declarations.
// Merged ones become a list when a caller or a replaced function gets to see them.
class Schema {
 public:
  explicit Schema(host::Ref written) : written_(written) {}
  explicit Schema(std::vector<Parameter> merged) : merged_(std::move(merged)) {}

  operator host::Object() const {
    if (!written_) written_ = host::to_object(merged_);
    return written_;
  }
  // Null when there is a written form, which may have been changed.
  const std::vector<Parameter>* merged() const { return written_ ? nullptr : &merged_; }

 private:
  mutable host::Object written_;
  std::vector<Parameter> merged_;
};

class Metadata
    : public Fields<"name", "function_type", "function_family", "function_subfamily", "module_path",
                    "stateful", "arity", "param_schema", "subfamily", "submittable", "engine_only",
                    "public_alias", "_halvaric_source_runtime_transform"> {
 public:
  using Fields::Fields;

  operator host::Object() const {
    const host::Object dict = Fields::operator host::Object();
    if (std::exchange(is_schema_due_, false))
      dict.set_item(host::interned<"param_schema">(), schema_);
    return dict;
  }

  const Schema& schema() const {
    if (!is_schema_due_) schema_ = Schema{get<"param_schema">()};
    return schema_;
  }
  void set_schema(Schema schema) {
    schema_ = std::move(schema);
    is_schema_due_ = schema_.merged() != nullptr;
    if (!is_schema_due_) set<"param_schema">(schema_);
  }

 private:
  mutable Schema schema_{host::None};
  mutable bool is_schema_due_ = false;  // the dictionary does not have it yet
};

}  // namespace vostrahel
