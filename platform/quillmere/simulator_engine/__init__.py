"""The simulator's engines and the layout of what they give."""

from quillmere import era_config as era_config
