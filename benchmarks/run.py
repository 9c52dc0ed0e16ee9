"""Runs the benchmarks: all, or those whose path holds one of the given words."""

import runpy
import sys
from pathlib import Path

here = Path(__file__).parent
# What builds their data, too.
sys.path += [str(here.parent / "tests"), str(here.parent / "examples")]
wanted = sys.argv[1:]
for path in sorted(here.glob("**/bench_*.py")):
    if not wanted or any(word in str(path.relative_to(here)) for word in wanted):
        runpy.run_path(str(path), run_name="__main__")
