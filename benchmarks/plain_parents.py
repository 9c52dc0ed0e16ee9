"""The choice of parents in plain Python."""


def plain_copy(value):
    if type(value) is dict:
        copy = {}
        for key, item in value.items():
            if type(key) is not str:
                raise TypeError("keys must be strings")
            copy[key] = plain_copy(item)
        return copy
    if type(value) is list:
        return [plain_copy(item) for item in value]
    if value is None or type(value) in (str, int, float, bool):
        return value
    raise TypeError("not plain graph data")


def frozen(value):
    if type(value) is dict:
        return "dict", tuple([(key, frozen(item)) for key, item in value.items()])
    if type(value) is list:
        return "list", tuple([frozen(item) for item in value])
    return "scalar", value


def structural_key(graph):
    return frozen(plain_copy(graph))


def node_names(graph):
    names = set()
    if isinstance(graph, dict):
        if isinstance(graph.get("node"), str) and graph["node"]:
            names.add(graph["node"])
        graph = graph.get("children", ())
    if isinstance(graph, list | tuple):
        names.update(*map(node_names, graph))
    return names


def similarity(left, right):
    return len(left & right) / len(left | right) if left and right else 0.0


def _ranked(prior, score):
    """The best result of each structure, the highest score first."""
    kept = {}
    for result in prior:
        key = structural_key(result["graph"])
        if key not in kept or score(result) > score(kept[key]):
            kept[key] = result
    return sorted(kept.values(), key=score, reverse=True)


def _pool_size(ranked, elite_fraction):
    wanted = round(len(ranked) * elite_fraction)
    return max(min(wanted, len(ranked)), min(len(ranked), 3))


def parent_pool(prior, score, elite_fraction, diversity_weight):
    """Asks anew at each step what each candidate has in common with each chosen parent."""

    def adjusted(result):
        redundancy = abs(result["correlation"])
        for parent in chosen:
            common = similarity(node_names(result["graph"]), node_names(parent["graph"]))
            redundancy = max(redundancy, common)
        return score(result) - redundancy * 5.0 * diversity_weight, score(result)

    ranked = _ranked(prior, score)
    wanted = _pool_size(ranked, elite_fraction)
    chosen, candidates = ranked[:1], ranked[1:]
    while len(chosen) < wanted:
        best = max(candidates, key=adjusted)
        chosen.append(best)
        candidates = [result for result in candidates if result is not best]
    return chosen
