"""An answer has a size and a time, and comes from where it was asked for."""

import itertools
import socket
import ssl
import threading
import time
from contextlib import suppress
from datetime import UTC, datetime

import pytest
from delivery import connection

HEAD = b"HTTP/1.0 200 OK\r\n\r\n"


def drip(text):
    """A byte at a time: all of it takes longer than an answer may."""
    for byte in text:
        time.sleep(0.05)
        yield bytes([byte])


def serve(listener, answer):
    with suppress(OSError):  # it is closed
        while True:
            peer, _ = listener.accept()
            with peer, suppress(ConnectionError):
                request = b""
                while not request.endswith(b"\r\n\r\n0") and not request.startswith(b"GET"):
                    request += peer.recv(1000)
                for part in answer if b" /manifests " in request else [HEAD, b"{}"]:
                    peer.sendall(part)


@pytest.fixture
def ask(monkeypatch):
    """Asks for the manifests, and gets an answer in the given parts."""
    monkeypatch.setattr(connection, "REQUEST_SECONDS", 0.5)
    monkeypatch.setattr(connection, "LONGEST_ANSWER", 10**6)
    with socket.create_server(("127.0.0.1", 0)) as listener:

        def ask(answer):
            threading.Thread(target=serve, args=[listener, answer]).start()
            address = f"http://127.0.0.1:{listener.getsockname()[1]}/"
            asked = connection.Connection(address, lambda: datetime.now(UTC))
            return asked.request("manifests", b"0")

        yield ask
        listener.shutdown(socket.SHUT_RDWR)


def test_an_answer(ask):
    assert ask([HEAD, b'{"a": ', b"1}"]) == {"a": 1}


@pytest.mark.parametrize(
    "answer",
    [
        [b"HTTP/1.0 302 Found\r\nLocation: /elsewhere\r\n\r\n"],
        drip(HEAD + b"{}"),
        itertools.chain([HEAD], drip(b" " * 20 + b"{}")),
        itertools.chain([HEAD], itertools.repeat(b" " * 1000, 10**4), [b"{}"]),
        [HEAD, b"[" * 10**5 + b"]" * 10**5],
    ],
    ids="redirected slow-head slow-body long deep".split(),
)
def test_what_is_no_answer(ask, answer):
    with pytest.raises(connection.NO_ANSWER):
        ask(answer)


def test_an_address_with_a_password_is_refused_and_not_shown():
    with pytest.raises(ValueError, match="holds no password$"):
        connection.Connection("https://anna:secret@service", lambda: datetime.now(UTC))


def test_a_service_has_several_addresses_and_the_first_take_connections_without_end(
    ask, monkeypatch
):
    monkeypatch.setattr(connection, "CONNECT_SECONDS", 0.1)
    with socket.create_server(("127.0.0.2", 0), backlog=0) as deaf, socket.socket() as caller:
        caller.connect(deaf.getsockname())  # from now on, others wait
        look_up = socket.getaddrinfo

        def look_up_all(*arguments, **options):
            found = look_up(*arguments, **options)
            return [(*kind, deaf.getsockname()) for *kind, _ in found * 6] + found

        monkeypatch.setattr(socket, "getaddrinfo", look_up_all)
        begin = time.monotonic()
        assert ask([HEAD, b"{}"]) == {}
        assert time.monotonic() - begin < 6 * connection.REQUEST_SECONDS


def test_what_is_not_encrypted_is_no_answer_after_the_time_either():
    ours, theirs = socket.socketpair()
    encrypted = ssl.create_default_context().wrap_socket(
        ours, server_hostname="service", do_handshake_on_connect=False
    )
    with theirs, encrypted:
        theirs.sendall(HEAD + b"{}")
        connection._hang_up(encrypted)
        with suppress(OSError):
            assert encrypted.recv(100) == b""
