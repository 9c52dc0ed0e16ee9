"""A small search from end to end, on a made-up market."""
