"""What a search of the example has left on record."""

import sqlite3
from contextlib import closing

from quillmere.search_tracking import TRACKER_FILE


def rows(directory, query):
    with closing(sqlite3.connect(directory / TRACKER_FILE)) as connection:
        return connection.execute(query).fetchall()
