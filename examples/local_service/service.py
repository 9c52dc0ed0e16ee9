"""The service, and what it remembers of all that it was sent."""

import gzip
import json
import socket
import sqlite3
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey
from delivery.events import NOBODY

from .signing import SigningService, canonical, sha256

SCHEMA = """
PRAGMA journal_mode = WAL;
CREATE TABLE IF NOT EXISTS root (id INTEGER PRIMARY KEY, private_key BLOB);
CREATE TABLE IF NOT EXISTS signing_keys (name TEXT UNIQUE);
CREATE TABLE IF NOT EXISTS signals (eval_id TEXT PRIMARY KEY, received_at REAL);
CREATE TABLE IF NOT EXISTS events (
    wallet_address TEXT, instance_id TEXT, instance_sequence INTEGER, received_at REAL, item TEXT,
    PRIMARY KEY (wallet_address, instance_id, instance_sequence)
);
"""
SETTLED_AT = "2026-01-02T00:00:00.000000Z"
USDC_PER_SIGNAL = 0.25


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


class ContributorService:
    """Answers a POST to the path that one of its methods is named after.

    Its state is in a file. From now on it signs with the key of the given name; those before are
    revoked. A listening socket that is given to it outlives it.
    """

    paths = ("/submit", "/upload", "/status", "/manifests", "/attestation")
    settling_seconds = 0.3

    def __init__(self, file=":memory:", signing_key=None, listener=None):
        self._state = sqlite3.connect(file, isolation_level=None, check_same_thread=False)
        self._state.executescript(SCHEMA)
        self.signing = self._restore_signing(signing_key)
        # A power failure may undo the last writes from here on, but never the keys.
        self._state.execute("PRAGMA synchronous = NORMAL")
        service = self

        class Handler(BaseHTTPRequestHandler):
            def do_POST(self):
                body = self.rfile.read(int(self.headers["Content-Length"]))
                if self.path not in service.paths:
                    self.send_error(404)
                    return
                try:
                    answer = getattr(service, self.path[1:])(body)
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

        self._server = Server(("127.0.0.1", 0), Handler, bind_and_activate=False)
        self._server.socket.close()
        self._server.socket = listener or socket.create_server(("127.0.0.1", 0))
        self.address = f"http://127.0.0.1:{self._server.socket.getsockname()[1]}"
        self._thread = threading.Thread(target=self._server.serve_forever, args=(0.01,))
        self._thread.start()

    def close(self):
        self._server.shutdown()
        self._thread.join()
        self._server.server_close()
        self._state.close()

    def submit(self, body):
        """Takes a signal, once however often it comes, and says what became of it so far."""
        signal = json.loads(body)
        self._state.execute(
            "INSERT OR IGNORE INTO signals VALUES (?, ?)", (signal["eval_id"], time.time())
        )
        ((received_at,),) = self._state.execute(
            "SELECT received_at FROM signals WHERE eval_id = ?", (signal["eval_id"],)
        )
        if time.time() < received_at + self.settling_seconds:
            return {"status": "signal_is_validating"}
        if sha256(canonical(signal["graph"]))[0] in "01":  # one in eight is somebody else's, too
            return {"status": "signal_is_rejected", "rejection_reason": "already known"}
        if signal["wallet_address"] == NOBODY:
            return {"status": "signal_useful"}
        return {"status": "signal_useful", "payment": {"usdc": USDC_PER_SIGNAL}}

    def upload(self, body):
        """Takes envelopes, one a line, and answers with a word for each."""
        envelopes = gzip.decompress(body).split(b"\n")
        words = self.take(envelopes)
        for envelope, word in zip(envelopes, words, strict=True):
            if word != "retryable":
                event = json.loads(envelope)
                sequence = event["instance_sequence"]
                if key := self.rejecting_key(sequence):
                    item = rejected_item(envelope, self.signing, key)
                else:
                    item = accepted_item(envelope)
                lane = event["metadata"]["wallet_address"], event["metadata"]["instance_id"]
                self._state.execute(
                    "INSERT OR IGNORE INTO events VALUES (?, ?, ?, ?, ?)",
                    (*lane, sequence, time.time(), json.dumps(item)),
                )
        return words

    def take(self, envelopes):
        return ["durably_queued"] * len(envelopes)

    def rejecting_key(self, sequence):
        """The key that signs its rejection, for an event that is not accepted."""
        return self._active_key() if sequence % 150 == 0 else None

    def status(self, body):
        """What became of the events of a range."""
        request = json.loads(body)
        lane = request["wallet_address"], request["instance_id"]
        held = self._state.execute(
            "SELECT item, received_at FROM events WHERE wallet_address = ? AND instance_id = ?"
            " AND instance_sequence BETWEEN ? AND ? ORDER BY instance_sequence",
            (*lane, request["sequence_start"], request["sequence_end"]),
        ).fetchall()
        return {
            "schema_version": "contributor_delivery_status.v2",
            "wallet_address": lane[0],
            "instance_id": lane[1],
            "items": [self._say(json.loads(item), received_at) for item, received_at in held],
            "next_cursor": None,
        }

    def _say(self, item, received_at):
        if time.time() < received_at + self.settling_seconds:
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
        if self._key_states()[receipt["signing_key_id"]] != "revoked":
            return None
        return self.signing.attestation(receipt, by=self._active_key())

    def manifests(self, body):
        """Those after a version."""
        later = self.signing.manifests[json.loads(body) :]
        return [[manifest.decode(), signature.hex()] for manifest, signature in later]

    def _key_states(self):
        keys = json.loads(self.signing.manifests[-1][0])["keys"]
        return {key["key_id"]: key["state"] for key in keys}

    def _active_key(self):
        return next(name for name, state in self._key_states().items() if state == "active")

    def _restore_signing(self, signing_key):
        """As it was; a new key is listed, and those before it are revoked."""
        new_root = Ed25519PrivateKey.generate().private_bytes_raw()
        self._state.execute("INSERT OR IGNORE INTO root VALUES (1, ?)", (new_root,))
        ((root,),) = self._state.execute("SELECT private_key FROM root")
        signing = SigningService(Ed25519PrivateKey.from_private_bytes(root))
        if signing_key:
            self._state.execute("INSERT OR IGNORE INTO signing_keys VALUES (?)", (signing_key,))
        for (name,) in self._state.execute("SELECT name FROM signing_keys ORDER BY rowid"):
            for former in signing.entries:
                signing.set_key(former, "revoked")
            signing.set_key(name)
            signing.publish()
        return signing
