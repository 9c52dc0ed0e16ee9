"""The made-up service alone, and what delivers to it alone, so that each can be killed.

Its arguments: "service", the file of its state, the name of its signing key and the number of its
listening socket; or "delivery", the data directory, the service's address and its root key.
"""

import signal
import socket
import sys
import threading
from pathlib import Path

from delivery.deliver import deliver
from delivery.events import agree
from local_service.service import ContributorService

from quillmere.persistence import ambrecott


def serve(file, signing_key, listener):
    service = ContributorService(file, signing_key, socket.socket(fileno=int(listener)))
    print(service.signing.root_text, flush=True)
    signal.pause()


def bring(data_dir, address, root_key):
    ambrecott.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL = root_key
    agree(Path(data_dir))
    assert deliver(Path(data_dir), address, threading.Event(), lambda text: None)


if __name__ == "__main__":
    {"service": serve, "delivery": bring}[sys.argv[1]](*sys.argv[2:])
