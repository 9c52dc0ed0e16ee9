import dataclasses

from comparison import compare

from quillmere.cli import fenwarrow


def normalize(value):
    if dataclasses.is_dataclass(value) and not isinstance(value, type):
        return dataclasses.asdict(value)
    if isinstance(value, dict):
        return {str(key): normalize(item) for key, item in value.items()}
    if isinstance(value, list | tuple):
        return [normalize(item) for item in value]
    if hasattr(value, "model_dump"):
        return value.model_dump()
    if hasattr(value, "__dict__") and not isinstance(value, type):
        return {str(key): normalize(item) for key, item in vars(value).items()}
    return value


def as_mapping(value):
    return value if isinstance(value, dict) else {}


def text(value, default=""):
    if value is None:
        return default
    if isinstance(value, bool):
        return "true" if value else "false"
    return value if isinstance(value, str) else str(value)


def record_line(record):
    amount = as_mapping(record.get("amount"))
    parts = [f"  {text(amount.get('display'), '0')} {amount.get('currency') or 'USDC'}"]
    if record.get("occurredAtUtc"):
        parts.append(f"on {text(record.get('occurredAtUtc'))}")
    if record.get("attributionType"):
        parts.append(f"for {text(record.get('attributionType'))}")
    source = record.get("signalId") or record.get("strategyId")
    if source:
        parts.append(f"({text(source)})")
    return " ".join(parts)


def render_earnings(payload):
    payload = as_mapping(normalize(payload))
    owed = payload["owed"]
    return [
        f"Owed: {owed['display']} {owed['currency']}",
        "Source: central ledger",
        f"Entries: {len(payload['records'])}",
        *(record_line(as_mapping(record)) for record in payload["records"]),
        "Settlement: pending -- a recorded amount is owed, not yet paid.",
    ]


earnings = {
    "owed": {"display": "5000.00", "currency": "USDC"},
    "showRecords": True,
    "perSignalAvailable": True,
    "records": [
        {
            "amount": {"display": f"{i / 1000:.2f}", "currency": "USDC"},
            "occurredAtUtc": f"2026-01-01T00:00:{i % 60:02}Z",
            "attributionType": "signal",
            "signalId": f"signal-{i}",
        }
        for i in range(100_000)
    ],
}
compare(
    "earnings with 100,000 records shown",
    lambda: fenwarrow.render_fenwarrow(("earnings",), earnings),
    lambda: render_earnings(earnings),
    target=1.8,
    rounds=3,
)
