"""Runs the benchmarks: all, or those whose path holds one of the given words."""

import os
import subprocess
import sys
from pathlib import Path
from tempfile import TemporaryDirectory

here = Path(__file__).parent
benchmarks = {str(path.relative_to(here)): path for path in sorted(here.glob("**/bench_*.py"))}
wanted = sys.argv[1:]
for word in wanted:
    if not any(word in name for name in benchmarks):
        sys.exit(f"No benchmark is called {word!r}. There are:\n  " + "\n  ".join(benchmarks))
# What builds their data, too.
folders = [here, here.parent / "tests", here.parent / "examples"]
os.environ["PYTHONPATH"] = os.pathsep.join(map(str, folders))
for name, path in benchmarks.items():
    if not wanted or any(word in name for word in wanted):
        # In a process of its own: what another one replaced or still holds would slow it.
        with TemporaryDirectory() as files:  # an interrupted one has no time to remove its own
            subprocess.run([sys.executable, path], check=True, env=os.environ | {"TMPDIR": files})
