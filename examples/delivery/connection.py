"""The way to the service, for the uploader and the submitter: a request, and an answer to it.

Whatever answers may be slow, broken or somebody else. So an answer has a size and a time, and a path
that gave none is left alone for a while, longer each time.
"""

import json
import logging
import socket
from collections.abc import Callable
from contextlib import closing, suppress
from datetime import datetime, timedelta
from http.client import HTTPConnection, HTTPException, HTTPSConnection
from threading import Timer
from typing import Any
from urllib.parse import urlsplit

REQUEST_SECONDS = 30
CONNECT_SECONDS = 5  # for each of the service's addresses
LONGEST_ANSWER = 2**24  # bytes
NO_ANSWER = (OSError, HTTPException, ValueError, RecursionError)  # the last: nested without end
NO_SENSE = (*NO_ANSWER, TypeError, AttributeError, LookupError)  # nor is one that means nothing


def pause(tries: int) -> float:
    """Seconds until the next one, after so many in vain: a moment at first, in the end minutes."""
    return 0.05 * 2 ** min(tries - 1, 12)


class Connection:
    def __init__(self, address: str, clock: Callable[[], datetime]):
        if "@" in address:  # and do not show it: errors are logged
            raise ValueError("the address of a service holds no password")
        parts = urlsplit(address)
        if parts.scheme not in ("https", "http") or not parts.hostname or parts.port == 0:
            raise ValueError(f"{address} is not the address of a service: https://…")
        self.address = address.rstrip("/")
        self.clock = clock
        self.silence = {}  # by path: the requests without an answer, and when to try again
        self.status = None  # of the last answer
        self.complaints = set()

    def is_resting(self, path: str) -> bool:
        return path in self.silence and self.clock() < self.silence[path][1]

    def pause(self, path: str, tries: int) -> float:
        """Seconds until a thing that was tried so often has its next turn. What it was tried while the
        service was away does not count: it is to go soon when the service is back.
        """
        silent, _ = self.silence.get(path, (0, None))
        return pause(silent if silent > 1 else tries)

    def complain(self, path: str, error: Exception) -> None:
        """Logs each kind of failure once: what fails may be tried for ever."""
        kind = path, self.status, type(error)
        if kind not in self.complaints:
            self.complaints.add(kind)
            answer = f"an answer with status {self.status}" if self.status else "no answer"
            logging.warning("%s: %s: %.300r", path, answer, error)

    def request(
        self, path: str, body: bytes, use: Callable[[Any], Any] = lambda answer: answer
    ) -> Any:
        """What `use` makes of the answer, or one of the errors of NO_ANSWER. An answer of which it
        can make nothing, as NO_SENSE tells, counts as none.
        """
        try:
            answer = use(self._ask(path, body))
        except NO_SENSE as error:
            self.complain(path, error)
            tries = self.silence.get(path, (0, None))[0] + 1
            # Much less than the thing itself has to wait: first, others are tried.
            self.silence[path] = tries, self.clock() + timedelta(seconds=pause(tries) / 8)
            raise
        self.silence.pop(path, None)
        return answer

    def _ask(self, path: str, body: bytes) -> Any:
        self.status = None
        address = urlsplit(self.address)
        kind = HTTPSConnection if address.scheme == "https" else HTTPConnection
        with closing(kind(address.netloc, timeout=CONNECT_SECONDS)) as connection:
            connection.connect()
            connection.sock.settimeout(REQUEST_SECONDS)
            # The time-out begins anew with each byte that comes.
            end = Timer(REQUEST_SECONDS, _hang_up, [connection.sock])
            end.start()
            try:
                form = "gzip" if path == "upload" else "json"  # many a framework wants to be told
                headers = {"Content-Type": f"application/{form}"}
                connection.request("POST", f"{address.path}/{path}", body, headers)
                with connection.getresponse() as response:
                    self.status = response.status
                    if response.status != 200:  # also when it sends us elsewhere
                        raise HTTPException(response.reason)
                    answer = response.read(LONGEST_ANSWER + 1)
            finally:
                end.cancel()
        if len(answer) > LONGEST_ANSWER:
            raise ValueError("the answer is too long")
        try:
            return json.loads(answer)
        except ValueError:
            raise ValueError("not from the service: does the network ask for a login?") from None


def _hang_up(connection: socket.socket) -> None:
    with suppress(OSError):  # it has just ended
        # Not its own shutdown: that ends the encryption first, and the rest would be read without it.
        socket.socket.shutdown(connection, socket.SHUT_RDWR)
