// Several Stores of one data directory share its writer: groups go to the one that has been
// registered longest.

#include "capture/parts.hpp"
#include "limits.hpp"

namespace belvassor {
namespace {

Object identity(Ref owner) { return Object::take(PyLong_FromVoidPtr(owner.get())); }

Method init_router{"_ContributorTransactionRouter.__init__(self) -> None", [](Ref self) {
  self.set_attr("_condition"_n, bound("threading"_n).call("Condition"_n));
  self.set_attr("_owners"_n, make_dict());  // identity → (owner, how often it is registered)
}};

Method register_owner{"_ContributorTransactionRouter.register(self, owner: object) -> None",
                      [](Ref self, Ref owner) {
  require_transaction_owner(owner);
  const Locked locked{self.attr("_condition"_n)};
  const Object owners = self.attr("_owners"_n);
  const Object entry = owners.call("get"_n, {identity(owner), make_tuple(owner, 0)});
  owners.set_item(identity(owner), make_tuple(entry.item(0), to_integer(entry.item(1)) + 1));
}};

Method unregister_owner{"_ContributorTransactionRouter.unregister(self, owner: object) -> None",
                        [](Ref self, Ref owner) {
  const Object condition = self.attr("_condition"_n);
  const Locked locked{condition};
  const Object owners = self.attr("_owners"_n);
  const Object entry = owners.call("get"_n, identity(owner));
  if (entry.is_none() || !entry.item(0).is(owner))
    raise(PyExc_RuntimeError, "contributor persistence owner is not registered");
  // First, since an interrupt can come out of it; who is woken still has to wait for the lock.
  condition.call("notify_all"_n);
  const long long left = to_integer(entry.item(1)) - 1;
  if (left != 0)
    owners.set_item(identity(owner), make_tuple(owner, left));
  else
    owners.call("pop"_n, identity(owner));
}};

Method owner_count{"_ContributorTransactionRouter.owner_count(self) -> int", [](Ref self) {
  const Locked locked{self.attr("_condition"_n)};
  long long count = 0;
  for (const auto [id, entry] : entries(self.attr("_owners"_n))) count += to_integer(entry.item(1));
  return count;
}};

// Holds the lock until the owner has committed, so that none leaves in the middle.
Method commit_group{
    "_ContributorTransactionRouter._commit_contributor_capture_group(self, "
    "bundles: Sequence[ContributorCaptureBundle]) -> tuple[object, ...]",
    [](Ref self, Ref bundles) {
  const Locked locked{self.attr("_condition"_n)};
  const Object registered = to_list(self.attr("_owners"_n).call("values"_n));
  if (registered.size() == 0)
    fail("ContributorPersistenceClosed"_n,
         "contributor persistence runtime has no transaction owner");
  const Object owner = registered.item(0).item(0);
  return to_tuple(owner.call("_commit_contributor_capture_group"_n, bundles));
}};

}  // namespace

void bind_router(Module& module) {
  module.set("_ContributorTransactionRouter",
             ClassBody{"_ContributorTransactionRouter",
                       "Keep one coordinator alive while transaction-owner instances rotate."}
                 .methods(init_router, register_owner, unregister_owner)
                 .property(owner_count)
                 .methods(commit_group)
                 .make());
}

}  // namespace belvassor
