// The one runtime of a data directory, shared by all Stores that write there: found in a registry,
// counted, and stopped when the last of them leaves.

#include "capture/parts.hpp"
#include "limits.hpp"

namespace belvassor {
namespace {

// Keeps one persistence runtime for each resolved data directory and hands every Store a handle to
// it. Acquiring looks in a registry under its lock, then creates the runtime or adds an owner;
// releasing goes the other way, and the last owner stops the coordinator before the entry is
// removed. The runtime counts its owners, while its router knows who they are, and the two must
// change together. Disk checks have a lock of their own and may refuse admission.
Object resolved(Ref path) {
  return to_text(bound("Path"_n)(path).call("expanduser"_n).call("resolve"_n));
}

[[noreturn]] void misconfigured(const char* message) {
  fail("ContributorPersistenceConfigurationError"_n, message);
}

// --- the runtime ------------------------------------------------------------------------

Method init_runtime{
    "_ContributorPersistenceRuntime.__init__(self, *, data_directory_id: str, "
    "backend_identity: tuple[str, str], transaction_owner: object) -> None",
    [](Ref self, Ref data_directory_id, Ref backend_identity, Ref transaction_owner) {
  self.set_attr("data_directory_id"_n, data_directory_id);
  self.set_attr("backend_identity"_n, backend_identity);
  const Object router = bound("_ContributorTransactionRouter"_n)();
  self.set_attr("_router"_n, router);
  // The first owner is registered before the coordinator exists, because the router refuses a
  // group when it has no owner.
  router.call("register"_n, transaction_owner);
  // The coordinator is given the router and not the Store, so it can outlive the Store that
  // started it.
  self.set_attr("coordinator"_n,
                bound("ContributorPersistenceCoordinator"_n)("transaction_owner"_k = router));
  // This one stands for the owner registered above; add_owner is for those who come later.
  self.set_attr("ref_count"_n, 1);
  self.set_attr("closing"_n, false);
  // The lock must be reentrant: configure_disk_pressure holds it while it calls
  // check_disk_admission, which takes it again.
  self.set_attr("_disk_lock"_n, bound("threading"_n).call("RLock"_n));
  for (const Ref name :
       {"_disk_policy"_n, "_disk_gate"_n, "_free_usable_bytes"_n, "_last_disk_state"_n})
    self.set_attr(name, None);
}};

Method add_owner{"_ContributorPersistenceRuntime.add_owner(self, owner: object) -> None",
                 [](Ref self, Ref owner) {
  // The flag is set when the last owner begins to leave. If stopping then fails, the runtime stays
  // in the registry, and this check keeps new Stores from joining it.
  if (self.attr("closing"_n).truth())
    fail("ContributorPersistenceClosed"_n, "contributor persistence runtime is still draining");
  // Registering comes first, since it may refuse the owner; the count then stays as it was.
  self.attr("_router"_n).call("register"_n, owner);
  self.set_attr("ref_count"_n, to_integer(self.attr("ref_count"_n)) + 1);
}};

Method remove_owner{"_ContributorPersistenceRuntime.remove_owner(self, owner: object) -> None",
                    [](Ref self, Ref owner) {
  // The router raises for an owner it does not know, and the count is then left alone.
  self.attr("_router"_n).call("unregister"_n, owner);
  const long long left = to_integer(self.attr("ref_count"_n)) - 1;
  self.set_attr("ref_count"_n, left);
  if (left < 0)
    raise(PyExc_RuntimeError, "contributor persistence runtime reference count underflow");
}};

Method configure_disk_pressure{
    "_ContributorPersistenceRuntime.configure_disk_pressure(self, *, "
    "policy: ContributorDiskReservePolicy, free_usable_bytes: Callable[[], int]) -> None",
    [](Ref self, Ref policy, Ref free_usable_bytes) {
  require_policy(policy);
  if (!is_callable(free_usable_bytes)) raise(PyExc_TypeError, "free_usable_bytes must be callable");
  const Locked locked{self.attr("_disk_lock"_n)};
  const Object former = self.attr("_disk_policy"_n);
  // An equal policy may be given again by each Store. A different one is refused, because the
  // Stores share one disk and one gate.
  if (!former.is_none() && !former.equals(policy))
    misconfigured("one data directory cannot use conflicting disk reserve policies");
  // The first call sets the gate and the probe. Later calls keep both, so the gate does not lose
  // its paused state and a later probe is not used.
  if (self.attr("_disk_gate"_n).is_none()) {
    const Object gate = bound("ContributorDiskPressureGate"_n)(policy);
    self.set_attr("_disk_policy"_n, policy);
    self.set_attr("_disk_gate"_n, gate);
    self.set_attr("_free_usable_bytes"_n, free_usable_bytes);
  }
  // The disk is looked at straight away, so configuring can itself raise backpressure. The gate
  // stays in place when that happens.
  self.call("check_disk_admission"_n);
}};

Method ensure_disk_pressure{
    "_ContributorPersistenceRuntime.ensure_disk_pressure(self, *, "
    "policy: ContributorDiskReservePolicy, free_usable_bytes: Callable[[], int]) -> None",
    [](Ref self, Ref policy, Ref free_usable_bytes) {
  {
    const Locked locked{self.attr("_disk_lock"_n)};
    // A policy already in force is kept without comparing it with the one given, unlike in
    // configure_disk_pressure. Only the check is run.
    if (!self.attr("_disk_policy"_n).is_none()) {
      self.call("check_disk_admission"_n);
      return;
    }
  }
  // The lock has been let go by now. The call takes it again and looks once more, so a policy set
  // in between is compared and not overwritten.
  self.call("configure_disk_pressure"_n, "policy"_k = policy,
            "free_usable_bytes"_k = free_usable_bytes);
}};

Method check_disk_admission{
    "_ContributorPersistenceRuntime.check_disk_admission(self) "
    "-> ContributorDiskPressureState | None",
    [](Ref self) -> Object {
  const Locked locked{self.attr("_disk_lock"_n)};
  const Object gate = self.attr("_disk_gate"_n);
  const Object probe = self.attr("_free_usable_bytes"_n);
  // Until a gate and a probe are set, no limit applies and None is returned.
  if (gate.is_none() || probe.is_none()) return None;
  const Object free = to_int(probe());
  const Object pending = to_int(self.attr("coordinator"_n).attr("bytes_used"_n));
  const Object state =
      gate.call("observe"_n, "free_usable_bytes"_k = free, "pending_bytes"_k = pending);
  // The state is kept before the pause is raised, so last_disk_state shows the refusal too, with
  // the numbers that led to it.
  self.set_attr("_last_disk_state"_n, state);
  if (state.attr("paused"_n).truth())
    fail("ContributorAdmissionBackpressure"_n,
         "contributor capture paused at the durable disk reserve");
  return state;
}};

Method last_disk_state{
    "_ContributorPersistenceRuntime.last_disk_state(self) -> ContributorDiskPressureState | None",
    [](Ref self) {
  // Returns what the last check found and does not probe the disk again. It is None until a first
  // check has gone through the gate.
  const Locked locked{self.attr("_disk_lock"_n)};
  return self.attr("_last_disk_state"_n);
}};

// --- finding and leaving it -------------------------------------------------------------

// What all Stores of one data directory must have in common.
Function backend_identity{"_contributor_backend_identity(owner: object) -> tuple[str, str]",
                          [](Ref owner) {
  const Object url = owner.attr_or("_db_url"_n, None);
  const Object path = owner.attr_or("_db_path"_n, None);
  // A database URL goes before a path when an owner has both.
  if (url.truth()) return make_tuple("postgres", to_text(url));
  // The path is made absolute and its links are followed, so two spellings of one file count as
  // the same backend.
  if (path.truth()) return make_tuple("sqlite", resolved(path));
  const Object dialect = owner.attr_or("dialect"_n, None);
  if (!dialect.equals("sqlite"_n) && !dialect.equals("postgres"_n))
    misconfigured("contributor transaction owner has no stable backend identity");
  // With neither URL nor path, the owner's own address in memory stands for the backend. Another
  // owner object then never matches while this one is alive, even with the same dialect.
  return make_tuple({to_text(dialect), to_text(Object::take(PyLong_FromVoidPtr(owner.get())))});
}};

Function acquire_runtime{
    "acquire_contributor_persistence_runtime(*, data_directory: str, transaction_owner: object) "
    "-> ContributorPersistenceRuntimeHandle",
    [](Ref data_directory, Ref transaction_owner) {
  if (!is_filled_text(data_directory))
    raise(PyExc_ValueError, "data_directory must be a non-empty string");
  // The registry goes by the resolved path, so /data/a and /data/b/../a find the same runtime when
  // b is a plain directory.
  const Object id = resolved(data_directory);
  const Object backend = backend_identity(transaction_owner);

  // The lock is held from the lookup to the entry, so two Stores that arrive together cannot each
  // create a runtime for one directory.
  const Locked locked{bound("_CONTRIBUTOR_RUNTIME_REGISTRY_LOCK"_n)};
  const Object registry = bound("_CONTRIBUTOR_RUNTIME_REGISTRY"_n);
  Object runtime = registry.call("get"_n, id);
  if (runtime.is_none()) {
    runtime = bound("_ContributorPersistenceRuntime"_n)("data_directory_id"_k = id,
                                                        "backend_identity"_k = backend,
                                                        "transaction_owner"_k = transaction_owner);
    registry.set_item(id, runtime);
  } else {
    // Groups may be committed through any registered owner, so all of them have to write to the
    // same database.
    if (!runtime.attr("backend_identity"_n).equals(backend))
      misconfigured("one data directory resolved to conflicting persistence backends");
    // An owner that acquires twice is counted twice, in the router as well as here, and needs a
    // release for each handle.
    runtime.call("add_owner"_n, transaction_owner);
  }
  return bound("ContributorPersistenceRuntimeHandle"_n)(runtime, transaction_owner);
}};

Function release_runtime{
    "_release_contributor_persistence_runtime(runtime: _ContributorPersistenceRuntime, "
    "owner: object, *, drain_timeout: float) -> None",
    [](Ref runtime, Ref owner, Ref drain_timeout) {
  const Locked locked{bound("_CONTRIBUTOR_RUNTIME_REGISTRY_LOCK"_n)};
  const Object registry = bound("_CONTRIBUTOR_RUNTIME_REGISTRY"_n);
  const Object id = runtime.attr("data_directory_id"_n);
  // The entry must be this very runtime. Otherwise the pop at the end could remove one that others
  // are using.
  if (!registry.call("get"_n, id).is(runtime))
    raise(PyExc_RuntimeError, "contributor persistence runtime registry ownership changed");
  const long long owners = to_integer(runtime.attr("ref_count"_n));
  // While others remain, the owner just leaves. Nothing is drained, and the timeout is not used.
  if (owners > 1) {
    runtime.call("remove_owner"_n, owner);
    return;
  }
  if (owners != 1)
    raise(PyExc_RuntimeError, "contributor persistence runtime has invalid final ownership");
  // New owners are shut out before the stop begins.
  runtime.set_attr("closing"_n, true);
  // The owner is still registered while the coordinator stops, so that groups still waiting can be
  // committed through the router. The registry lock is held all this time, and other threads that
  // acquire or release wait, whatever their directory.
  runtime.attr("coordinator"_n).call("stop"_n, "drain_timeout"_k = drain_timeout);
  runtime.call("remove_owner"_n, owner);
  // The entry goes last. If the stop raises, the runtime is still found and its owner still
  // counted, so the release can be tried again.
  registry.call("pop"_n, id);
}};

// --- a Store's hold on it ---------------------------------------------------------------

Object runtime_of(Ref handle) { return handle.attr("_runtime"_n); }

Method init_handle{
    "ContributorPersistenceRuntimeHandle.__init__(self, runtime: _ContributorPersistenceRuntime, "
    "owner: object) -> None",
    [](Ref self, Ref runtime, Ref owner) {
  self.set_attr("_runtime"_n, runtime);
  // The router tells owners apart by identity, so the handle keeps the very object that was
  // registered.
  self.set_attr("_owner"_n, owner);
  self.set_attr("_released"_n, false);
}};

Method handle_coordinator{
    "ContributorPersistenceRuntimeHandle.coordinator(self) -> ContributorPersistenceCoordinator",
    [](Ref self) { return runtime_of(self).attr("coordinator"_n); }};

// Reads a property of the runtime, so it takes the disk lock and may wait for a check that is
// running.
Method handle_last_disk_state{
    "ContributorPersistenceRuntimeHandle.last_disk_state(self) "
    "-> ContributorDiskPressureState | None",
    [](Ref self) { return runtime_of(self).attr("last_disk_state"_n); }};

Method handle_configure_disk_pressure{
    "ContributorPersistenceRuntimeHandle.configure_disk_pressure(self, *, "
    "policy: ContributorDiskReservePolicy, free_usable_bytes: Callable[[], int]) -> None",
    [](Ref self, Ref policy, Ref free_usable_bytes) {
  runtime_of(self).call("configure_disk_pressure"_n, "policy"_k = policy,
                        "free_usable_bytes"_k = free_usable_bytes);
}};

Method handle_ensure_disk_pressure{
    "ContributorPersistenceRuntimeHandle.ensure_disk_pressure(self, *, "
    "policy: ContributorDiskReservePolicy, free_usable_bytes: Callable[[], int]) -> None",
    [](Ref self, Ref policy, Ref free_usable_bytes) {
  runtime_of(self).call("ensure_disk_pressure"_n, "policy"_k = policy,
                        "free_usable_bytes"_k = free_usable_bytes);
}};

// Passes on the runtime's answer, so a pause arrives here as an exception and not as a state with
// paused set.
Method handle_check_disk_admission{
    "ContributorPersistenceRuntimeHandle.check_disk_admission(self) "
    "-> ContributorDiskPressureState | None",
    [](Ref self) { return runtime_of(self).call("check_disk_admission"_n); }};

Method release{
    "ContributorPersistenceRuntimeHandle.release(self, *, drain_timeout: float = 5.0) -> None",
    [](Ref self, Ref drain_timeout) {
  // A second release does nothing, so the owner is not taken out of the count twice.
  if (self.attr("_released"_n).truth()) return;
  release_runtime({runtime_of(self), self.attr("_owner"_n), drain_timeout});
  // Set only after the release has gone through; if it raised, the handle can be released again.
  self.set_attr("_released"_n, true);
}};

}  // namespace

Function<void(Ref)> require_repository{"_require_repository(repository: object) -> None",
                                       [](Ref repository) {
  // A missing method reads as None and fails the same test as one that cannot be called. Only the
  // two methods matter, not the repository's class.
  for (const Ref name : {"_run_contributor_transaction"_n, "_run_contributor_read"_n})
    if (!is_callable(repository.attr_or(name, None)))
      raise(PyExc_TypeError, "repository must be the existing Store transaction owner");
}};

void bind_runtime(Module& module) {
  module.set("_ContributorPersistenceRuntime",
             ClassBody{"_ContributorPersistenceRuntime"}
                 .methods(init_runtime, add_owner, remove_owner, configure_disk_pressure,
                          ensure_disk_pressure, check_disk_admission)
                 .property(last_disk_state)
                 .make());
  module.set("ContributorPersistenceRuntimeHandle",
             ClassBody{"ContributorPersistenceRuntimeHandle",
                       "A ref-counted reference to the one runtime for a data directory."}
                 .methods(init_handle)
                 .property(handle_coordinator)
                 .property(handle_last_disk_state)
                 .methods(handle_configure_disk_pressure, handle_ensure_disk_pressure,
                          handle_check_disk_admission, release)
                 .make());
  // Acquire and release look up the lock and the registry by these names, so a rename has to be
  // made in both places.
  module.set("_CONTRIBUTOR_RUNTIME_REGISTRY_LOCK", bound("threading"_n).call("RLock"_n));
  module.set("_CONTRIBUTOR_RUNTIME_REGISTRY", make_dict());
  module.bind(backend_identity, acquire_runtime, release_runtime, require_repository);
}

}  // namespace belvassor
