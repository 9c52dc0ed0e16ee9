"""The service that takes contributor events, on this machine: it accepts each that it holds."""

import gzip
import hashlib
import json
import threading
from collections import deque
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

SETTLED_AT = "2026-01-02T00:00:00.000000Z"


def accepted_item(envelope):
    """What the service says of an event that it has accepted."""
    event = json.loads(envelope)
    return {
        "instance_id": event["metadata"]["instance_id"],
        "instance_sequence": event["instance_sequence"],
        "event_id": event["metadata"]["event_id"],
        "payload_sha256": event["payload_sha256"],
        "final_envelope_sha256": hashlib.sha256(envelope).hexdigest(),
        "delivery_status": "canonically_accepted",
        "resolution_id": f"resolution-{event['instance_sequence']}",
        "resolved_at_utc": SETTLED_AT,
        "canonical_generation": 1,
    }


class HeldAnswer:
    """Keeps an answer back until it is released."""

    def __init__(self):
        self.requested = threading.Event()
        self.released = threading.Event()

    def __call__(self, words):
        self.requested.set()
        self.released.wait()
        return words


class ContributorService:
    """Takes lines of envelopes and answers with a word for each.

    What stands in `next_answers` gets the words of an answer, one call for each upload, and
    returns others, or raises to let the request fail.
    """

    def __init__(self):
        self.received = []  # envelopes, also those whose answer got lost
        self.next_answers = deque()
        self._held = {}  # (wallet, instance, sequence) → status item
        service = self

        class Handler(BaseHTTPRequestHandler):
            def do_POST(self):
                body = self.rfile.read(int(self.headers["Content-Length"]))
                try:
                    answer = getattr(service, self.path.strip("/"))(body)
                except Exception as error:
                    self.send_error(500, str(error))
                    return
                self.send_response(200)
                self.end_headers()
                self.wfile.write(json.dumps(answer).encode())

            def log_message(self, *arguments):
                pass

        class Server(ThreadingHTTPServer):
            daemon_threads = True

            def handle_error(self, request, client_address):
                pass  # whoever asked may be gone

        self._server = Server(("127.0.0.1", 0), Handler)
        self.address = f"http://127.0.0.1:{self._server.server_port}"
        self._thread = threading.Thread(target=self._server.serve_forever, args=(0.01,))
        self._thread.start()

    def close(self):
        self._server.shutdown()
        self._thread.join()
        self._server.server_close()

    def upload(self, body):
        envelopes = gzip.decompress(body).split(b"\n")
        self.received += envelopes
        words = ["durably_queued"] * len(envelopes)
        if self.next_answers:
            words = self.next_answers.popleft()(words)
        for envelope, word in zip(envelopes, words, strict=True):
            if word != "retryable":
                item = accepted_item(envelope)
                wallet = json.loads(envelope)["metadata"]["wallet_address"]
                self._held[wallet, item["instance_id"], item["instance_sequence"]] = item
        return words

    def status(self, body):
        request = json.loads(body)
        lane = request["wallet_address"], request["instance_id"]
        wanted = range(request["sequence_start"], request["sequence_end"] + 1)
        return {
            "schema_version": "contributor_delivery_status.v2",
            "wallet_address": lane[0],
            "instance_id": lane[1],
            "items": [self._held[*lane, n] for n in wanted if (*lane, n) in self._held],
            "next_cursor": None,
        }
