"""The service that takes contributor events, on this machine, and says what became of them."""

import gzip
import json
import threading
from collections import deque
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

from signing_service import SigningService, canonical, sha256

SETTLED_AT = "2026-01-02T00:00:00.000000Z"


def accepted_item(envelope):
    """What the service says of an event that it has accepted."""
    event = json.loads(envelope)
    return {
        "instance_id": event["metadata"]["instance_id"],
        "instance_sequence": event["instance_sequence"],
        "event_id": event["metadata"]["event_id"],
        "payload_sha256": event["payload_sha256"],
        "final_envelope_sha256": sha256(envelope),
        "delivery_status": "canonically_accepted",
        "resolution_id": f"resolution-{event['instance_sequence']}",
        "resolved_at_utc": SETTLED_AT,
        "canonical_generation": 1,
    }


def queued_item(item):
    """The same while nothing is decided."""
    members = "instance_id instance_sequence event_id payload_sha256 final_envelope_sha256".split()
    return {name: item[name] for name in members} | {"delivery_status": "queued"}


def rejected_item(envelope, signing, key):
    """What it says of one that it has rejected, signed with this key."""
    item = accepted_item(envelope)
    del item["canonical_generation"]
    event = queued_item(item)
    del event["delivery_status"]
    metadata = json.loads(envelope)["metadata"]
    receipt = signing.receipt(
        event
        | {name: metadata[name] for name in ("wallet_address", "event_schema_version")}
        | {"rejection_code": "schema", "rejection_receipt_id": f"receipt-{item['event_id']}"},
        by=key,
    )
    return item | {
        "delivery_status": "signed_rejected",
        "rejection_receipt_id": receipt["rejection_receipt_id"],
        "rejection_proof": {"receipt": receipt, "replacement_attestation": None},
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
        self.signing = SigningService()
        self.rejecting_key = lambda sequence: None  # for an event that is accepted
        self.is_settled = lambda sequence: True
        self.received = []  # envelopes, also those whose answer got lost
        self.next_answers = deque()
        self.held = {}  # (wallet, instance, sequence) → status item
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
                item = self._decide(envelope)
                wallet = json.loads(envelope)["metadata"]["wallet_address"]
                self.held[wallet, item["instance_id"], item["instance_sequence"]] = item
        return words

    def _decide(self, envelope):
        key = self.rejecting_key(json.loads(envelope)["instance_sequence"])
        return rejected_item(envelope, self.signing, key) if key else accepted_item(envelope)

    def status(self, body):
        request = json.loads(body)
        lane = request["wallet_address"], request["instance_id"]
        wanted = range(request["sequence_start"], request["sequence_end"] + 1)
        return {
            "schema_version": "contributor_delivery_status.v2",
            "wallet_address": lane[0],
            "instance_id": lane[1],
            "items": [self._say(self.held[*lane, n]) for n in wanted if (*lane, n) in self.held],
            "next_cursor": None,
        }

    def _say(self, item):
        if not self.is_settled(item["instance_sequence"]):
            return queued_item(item)
        if item["delivery_status"] == "signed_rejected":
            receipt = item["rejection_proof"]["receipt"]
            attestation = self.attestation(canonical(receipt))
            return item | {
                "rejection_proof": {"receipt": receipt, "replacement_attestation": attestation}
            }
        return item

    def attestation(self, body):
        """What makes up for a revoked key, if it is one."""
        receipt = json.loads(body)
        keys = json.loads(self.signing.manifests[-1][0])["keys"]
        states = {key["key_id"]: key["state"] for key in keys}
        if states[receipt["signing_key_id"]] != "revoked":
            return None
        active = next(name for name, state in states.items() if state == "active")
        return self.signing.attestation(receipt, by=active)

    def manifests(self, body):
        """Those after a version."""
        later = self.signing.manifests[json.loads(body) :]
        return [[manifest.decode(), signature.hex()] for manifest, signature in later]
