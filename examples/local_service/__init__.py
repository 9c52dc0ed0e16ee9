"""A made-up service on this machine: it takes signals and contributor events, and pays a little."""
