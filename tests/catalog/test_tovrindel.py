import sys

import pytest

from quillmere.catalog import tovrindel


@pytest.fixture
def install(tmp_path, monkeypatch):
    """Delivers a generated catalog module with the given source."""
    import quillmere

    monkeypatch.setattr(quillmere, "__path__", [*quillmere.__path__, str(tmp_path)])

    def write(source):
        sys.modules.pop("quillmere._function_catalog", None)
        (tmp_path / "_function_catalog.py").write_text(source)

    yield write
    sys.modules.pop("quillmere._function_catalog", None)


def test_the_delivered_catalog_is_shared(install):
    install("FUNCTION_CATALOG = {'rotation_x': {}}")
    catalog = tovrindel.load_function_catalog()
    assert catalog == {"rotation_x": {}} and tovrindel.load_function_catalog() is catalog


@pytest.mark.parametrize(
    "source", [None, "", "FUNCTION_CATALOG = {}", "FUNCTION_CATALOG = [1]", "import not_there"]
)
def test_without_a_usable_catalog(install, source):
    if source is not None:
        install(source)
    assert tovrindel._generated_function_catalog() is None
    with pytest.raises(RuntimeError, match="^SDK-local function catalog is unavailable. Install"):
        tovrindel.load_function_catalog()


def test_other_failures_of_the_catalog_pass(install):
    install("1 / 0")
    with pytest.raises(ZeroDivisionError):
        tovrindel.load_function_catalog()
