"""Who has no Python 3.12 gets one."""

import os
import shutil
import subprocess
import sys
from pathlib import Path

FIND_PYTHON = Path(__file__).parents[1] / "tools" / "find-python"
UV = f"""#!/bin/sh
[ "$1 $2" = "python install" ] || exit 1
mkdir -p $UV_PYTHON_INSTALL_DIR/cpython-3.12.0/bin
ln -s {os.path.realpath(sys.executable)} $UV_PYTHON_INSTALL_DIR/cpython-3.12.0/bin/python3.12
"""


def test_a_missing_python_is_fetched_once(tmp_path):
    tools = tmp_path / "tools"
    tools.mkdir()
    for name in "bash", "env", "mkdir", "ln":
        (tools / name).symlink_to(shutil.which(name))
    (tools / "uv").write_text(UV)
    (tools / "uv").chmod(0o755)
    for said in "Fetching Python 3.12.\n", "":
        found = subprocess.run(
            [FIND_PYTHON], cwd=tmp_path, env={"PATH": str(tools), "HOME": "/nowhere"}, text=True,
            capture_output=True, check=True,
        )  # fmt: skip
        assert Path(found.stdout.strip()).samefile(sys.executable)
        assert found.stderr == said


def test_an_environment_may_be_replaced_while_it_is_activated():
    activated = {**os.environ, "PYTHON": "", "PATH": f"{Path(sys.executable).parent}:/usr/bin:/bin"}
    found = subprocess.run([FIND_PYTHON], env=activated, text=True, capture_output=True, check=True)
    assert not Path(found.stdout).is_relative_to(sys.prefix)
