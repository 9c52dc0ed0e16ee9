"""Runs the benchmarks: all, or those whose path holds one of the given words."""

import runpy
import sys
from pathlib import Path

here = Path(__file__).parent
# What builds their data, too.
sys.path += [str(here.parent / "tests"), str(here.parent / "examples")]
benchmarks = {str(path.relative_to(here)): path for path in sorted(here.glob("**/bench_*.py"))}
wanted = sys.argv[1:]
for word in wanted:
    if not any(word in name for name in benchmarks):
        sys.exit(f"No benchmark is called {word!r}. There are:\n  " + "\n  ".join(benchmarks))
for name, path in benchmarks.items():
    if not wanted or any(word in name for word in wanted):
        runpy.run_path(str(path), run_name="__main__")
