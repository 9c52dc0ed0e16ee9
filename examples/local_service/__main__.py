"""Brings what the searches have left to a made-up service on this machine."""

import argparse
import signal
import sqlite3
import sys
import threading
import time
from contextlib import closing
from pathlib import Path

from delivery.deliver import deliver
from delivery.events import WALLET_FILE, agree
from delivery.report import Report
from local_search.__main__ import DATA_DIR
from local_search.report import LiveLine

from quillmere.persistence import ambrecott
from quillmere.search_tracking import TRACKER_FILE

from .service import ContributorService


def main() -> int:
    parser = argparse.ArgumentParser(prog="local_service", description=__doc__)
    parser.add_argument("--data-dir", type=Path, default=DATA_DIR, help="where the record is kept")
    data_dir = parser.parse_args().data_dir
    if not (data_dir / TRACKER_FILE).exists():
        print(f"No search has left a record in {data_dir}.", file=sys.stderr)
        return 1

    stop = threading.Event()
    signal.signal(signal.SIGINT, lambda *_: stop.set())
    line = LiveLine()
    try:
        agree(data_dir)
        if not (data_dir / WALLET_FILE).exists():
            print(f"No wallet is entered in {data_dir / WALLET_FILE}: nobody is paid.", flush=True)
        report = Report(data_dir)
        # Each month it signs with another key.
        service = ContributorService(data_dir / "service.sqlite3", time.strftime("%Y-%m"))
        # The package is built with the key that vouches for the keys of the real service.
        ambrecott.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL = service.signing.root_text
        with closing(service):
            is_done = deliver(data_dir, service.address, stop, line.show)
        line.show("")
        is_sound = report.print()
    except (OSError, RuntimeError, ValueError, sqlite3.Error) as error:
        line.show("")
        print(f"The delivery ended early: {error}", file=sys.stderr)
        return 1
    print("Nothing waits." if is_done else "The rest waits for the next delivery.")
    return 0 if is_sound else 1


if __name__ == "__main__":
    sys.exit(main())
