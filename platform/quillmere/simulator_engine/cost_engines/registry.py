"""The cost engines that the simulator can run, by registered name."""

COST_ENGINE_REGISTRY = {}


def register_cost_engine(registered_name, instance):
    if registered_name in COST_ENGINE_REGISTRY:
        raise ValueError(f"cost engine {registered_name!r} is already registered")
    COST_ENGINE_REGISTRY[registered_name] = instance
