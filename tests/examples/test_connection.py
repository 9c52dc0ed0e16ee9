"""An answer has a size and a time, and comes from where it was asked for."""

import itertools
import socket
import threading
import time
from contextlib import suppress
from datetime import UTC, datetime

import connection
import pytest

HEAD = b"HTTP/1.0 200 OK\r\n\r\n"


def drip(text):
    """A byte at a time: all of it takes longer than an answer may."""
    for byte in text:
        time.sleep(0.05)
        yield bytes([byte])


@pytest.mark.parametrize(
    "answer",
    [
        lambda elsewhere: [f"HTTP/1.0 302 Found\r\nLocation: {elsewhere}\r\n\r\n".encode()],
        lambda elsewhere: drip(HEAD + b"{}"),
        lambda elsewhere: [HEAD, *drip(b" " * 20), b"{}"],
        lambda elsewhere: itertools.chain([HEAD], itertools.repeat(b" " * 1000, 10**4), [b"{}"]),
        lambda elsewhere: [HEAD, b"[" * 10**5 + b"]" * 10**5],
    ],
)
def test_what_is_no_answer(monkeypatch, service, answer):
    monkeypatch.setattr(connection, "REQUEST_SECONDS", 0.5)
    monkeypatch.setattr(connection, "LONGEST_ANSWER", 10**6)

    def serve(listener):
        with suppress(OSError):
            peer, _ = listener.accept()
            with peer:
                peer.recv(1000)
                for part in answer(f"{service.address}/manifests"):
                    peer.sendall(part)

    with socket.create_server(("127.0.0.1", 0)) as listener:
        thread = threading.Thread(target=serve, args=[listener])
        thread.start()
        asked = connection.Connection(
            f"http://127.0.0.1:{listener.getsockname()[1]}", lambda: datetime.now(UTC)
        )
        with pytest.raises(connection.NO_ANSWER):
            asked.request("manifests", b"0")
        thread.join()
