"""What every PnL engine has to offer."""


def validate_pnl_engine_contract(registered_name, instance):
    """Raise when the instance is no PnL engine. The simulator here asks nothing of one."""
