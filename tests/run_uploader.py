"""Uploads without end, and says whether it holds the lease.

Its arguments: the data directory, the address of the database ("" for a file in that directory),
the address of the service, the seconds by which its clock is ahead, and the public key that vouches
for the service's keys.
"""

import sys
import time
from datetime import UTC, datetime, timedelta

from contributor_store import open_store
from delivery.uploader import Uploader

from quillmere.persistence import ambrecott


def main(data_dir, database, service, clock_offset, root_key):
    ambrecott.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL = root_key
    ahead = timedelta(seconds=float(clock_offset))
    store = open_store(data_dir, database or None)
    uploader = Uploader(store, data_dir, service, lambda: datetime.now(UTC) + ahead)
    said = None
    while True:
        epoch = uploader.acquire_lease()
        line = f"lease {epoch}" if epoch else "no lease"
        if line != said:
            print(line, flush=True)
            said = line
        if epoch:
            uploader.run_cycle()
        time.sleep(0.01)


if __name__ == "__main__":
    main(*sys.argv[1:])
