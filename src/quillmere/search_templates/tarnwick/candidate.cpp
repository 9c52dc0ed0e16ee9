/*
 * Carries candidates into forked workers and error texts out of them. A candidate arrives as a
 * tuple of three and is rebuilt as a small object with slots, whose class is looked up by its
 * bound name at that moment. An error is cut down to a text that names its class.
 */
#include "candidate.hpp"

#include "records.hpp"

namespace tarnwick {

Function<Object()> fork_context{"_fork_context()", [] {
  const Object multiprocessing = bound("multiprocessing"_n);
  const Object methods = multiprocessing.call("get_all_start_methods"_n);
  // Asked first because `get_context` would answer a missing method with a plain ValueError, not
  // with an evaluation error that has a terminal reason.
  if (!methods.contains("fork"_n))
    raise_evaluation_error(
        {.terminal_reason = bound("TERMINAL_FORK_UNAVAILABLE"_n),
         .failure_count = to_object(1),
         .candidate_index = None,
         .detail =
             to_object("process evaluation requires fork semantics for shared runtime state")});
  return multiprocessing.call("get_context"_n, "fork");
}};

Object make_child_candidate_class() {
  static Method init{
      "_ChildCandidateEvaluation.__init__(self, candidate_index: int, graph: Any, "
      "metadata: dict[str, Any]) -> None",
      [](Ref self, Ref candidate_index, Ref graph, Ref metadata) {
    self.set_attr("candidate_index"_n, candidate_index);
    self.set_attr("graph"_n, graph);
    self.set_attr("metadata"_n, metadata);
    // The payload has no place for this one; a slot left unset would raise AttributeError when
    // read.
    self.set_attr("parent_only_operations"_n, None);
  }};
  return ClassBody{"_ChildCandidateEvaluation"}
      .set("__slots__",
           make_tuple("candidate_index", "graph", "metadata", "parent_only_operations"))
      .methods(init)
      .make();
}

Function<Object(Ref)> child_candidate_from_payload{"_child_candidate_from_payload(payload)",
                                                   [](Ref payload) -> Object {
  // Anything but a tuple of three passes through unchanged. (4, graph, None) becomes candidate 4
  // with a new, empty dict.
  if (!PyTuple_Check(payload.get()) || payload.size() != 3) return payload;
  const Object metadata = payload.item(2);
  return bound("_ChildCandidateEvaluation"_n)({to_int(payload.item(0)), payload.item(1),
                                               metadata.truth() ? to_dict(metadata) : make_dict()});
}};

Function<Object(Ref)> redact_child_exception_detail{
    "_redact_child_exception_detail(exc: BaseException) -> str", [](Ref error) {
  const Object name = Ref{error.type()}.attr("__name__"_n);
  // Any other message may quote the caller's data: ValueError("x=3") leaves as "ValueError: <child
  // exception detail suppressed>".
  if (error.isinstance(bound("ProcessPriorityError"_n)))
    return text(name, ": ", bound("_scrub_log_detail"_n)(to_text(error)));
  return text(name, ": <child exception detail suppressed>");
}};

}  // namespace tarnwick
