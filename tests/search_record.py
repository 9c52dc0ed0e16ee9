"""What a search of the example has left on record."""

import sqlite3
from contextlib import closing

from quillmere.search_tracking import TRACKER_FILE


def rows(directory, query, file=TRACKER_FILE):
    with closing(sqlite3.connect(directory / file)) as connection:
        return connection.execute(query).fetchall()
