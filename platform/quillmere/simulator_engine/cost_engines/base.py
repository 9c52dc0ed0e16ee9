"""What every cost engine has to offer."""


def validate_cost_engine_contract(registered_name, instance):
    """Raise when the instance is no cost engine. The simulator here asks nothing of one."""
