"""The same tables for PostgreSQL."""

import re

from quillmere.persistence.search_tracking_schema import CONTRIBUTOR_STATS_SQLITE_DDLS

# Text sorts by its bytes, as in SQLite, whatever the database's own order is.
_TYPES = {
    "TEXT": 'TEXT COLLATE "C"',
    "INTEGER": "BIGINT",
    "BLOB": "BYTEA",
    "REAL": "DOUBLE PRECISION",
}


class ContributorPersistenceConfigurationError(RuntimeError):
    """The contributor store cannot be used as it is configured."""


POSTGRES_DDLS = tuple(
    re.sub(rf"\b({'|'.join(_TYPES)})\b", lambda match: _TYPES[match[0]], statement)
    for statement in CONTRIBUTOR_STATS_SQLITE_DDLS
)
