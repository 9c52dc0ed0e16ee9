import hashlib
from types import SimpleNamespace

from quillmere.search_templates import page_cache, tarnwick


def feature(name, *children):
    return {"type": "feature", "node": name, "children": list(children)}


def test_feature_names():
    graphs = [
        {"type": "rotation", "node": "mean", "children": [feature("volume"), 3, "feature"]},
        SimpleNamespace(type="feature", node="close", children=(feature("volume"),)),
        feature("", feature("open")),
        {"type": "feature", "node": 7, "children": {"type": "feature", "node": "hidden"}},
    ]
    assert tarnwick.feature_names_from_graphs(iter(graphs)) == ("close", "open", "volume")


def test_a_graph_that_changes_while_it_is_read():
    class Key:
        def __hash__(self):
            return hash("type")

        def __eq__(self, other):
            children.clear()
            return False

    children = []
    strange = {Key(): 0, "type": "feature", "node": "volume", "children": []}
    children += [*(feature(f"feature {i}", feature("close")) for i in range(100)), strange]
    graph = {"type": "rotation", "node": "mean", "children": children}
    assert len(tarnwick.feature_names_from_graphs([graph])) == 102


def test_only_a_changed_file_is_warmed_again(tmp_path, monkeypatch):
    """Two features with files in the data directory, and one whose path leads out of it."""
    manifest = {"features": {"stolen": {"path": "../secret", "sha256": "0"}}}
    (tmp_path / "secret").write_text("secret")
    data = tmp_path / "data"
    data.mkdir()

    def publish(name, content):
        (data / name).write_bytes(content)
        checksum = hashlib.sha256(content).hexdigest()
        manifest["features"][name] = {"path": name, "sha256": checksum}

    warmed = []
    warm = page_cache.warm_file_pages
    monkeypatch.setattr(page_cache, "warm_file_pages", lambda p: (warmed.append(p), warm(p))[1])
    evaluated = []
    context = SimpleNamespace(
        _backtester=SimpleNamespace(
            _load_fast_runtime_feature=print,
            data_dir=data,
            manifest=manifest,
            warm_graph_evaluation=lambda graph, *, named_universe: evaluated.append(graph),
        )
    )
    publish("close", b"1" * 5000)
    publish("volume", b"2" * 5000)
    paths = (str(data / "close"), str(data / "volume"))
    graphs = [feature("volume"), feature("close")]

    assert tarnwick.prefetch_candidate_features(context, iter(graphs)) == paths
    assert warmed == list(paths)
    publish("close", b"3" * 5000)
    assert tarnwick.prefetch_candidate_features(context, graphs) == paths
    assert warmed == [*paths, paths[0]]
    assert evaluated == []

    graphs.append(feature("stolen"))
    assert tarnwick.prefetch_candidate_features(context, graphs) == paths
    assert evaluated == graphs
