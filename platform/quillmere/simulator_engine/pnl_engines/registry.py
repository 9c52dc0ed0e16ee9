"""The PnL engines that the simulator can run, by registered name."""

PNL_ENGINE_REGISTRY = {}


def register_pnl_engine(registered_name, instance):
    if registered_name in PNL_ENGINE_REGISTRY:
        raise ValueError(f"PnL engine {registered_name!r} is already registered")
    PNL_ENGINE_REGISTRY[registered_name] = instance
