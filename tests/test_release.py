"""What pip would take for the rest of the package, it would remove for ours."""

import tomllib
from pathlib import Path


def test_a_release_differs_from_the_package_in_its_name_alone():
    root = Path(__file__).parents[1]
    package, release = (
        tomllib.loads(folder.joinpath("pyproject.toml").read_text())
        for folder in (root, root / "release")
    )
    assert release["build-system"] == package["build-system"]
    for what in ("version", "requires-python", "dependencies"):
        assert release["project"][what] == package["project"][what]
    assert release["project"]["name"] != package["project"]["name"]
