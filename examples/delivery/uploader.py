"""An uploader: takes captured events to the service, and asks what became of them.

It keeps nothing itself. All that it has to know stands in the Store, so that it can end at any
moment, and the next one goes on.

A rejection is believed only with a receipt that the service has signed. That an event was accepted
carries no signature: only a connection that proves who the service is, as https does, protects
against somebody who says so in its place.
"""

import gzip
import json
import logging
import uuid
from contextlib import suppress
from datetime import timedelta

from quillmere.persistence import belvassor

from . import connection
from .connection import NO_ANSWER, Connection

LEASE_SECONDS = 60  # outlasts a request
KEYS_SECONDS = 10  # until the service is asked for new ones
REPORT_SECONDS = 10  # each sums up all that is stored
PATIENCE = 5  # polls until the service should know what it has taken
# What the next installation of keys brings back. In a lane with a trust block, an attestation does.
SET_ASIDE = """
SELECT 1 FROM contributor_status_range_work WHERE state = 'quarantined'
    AND (wallet_address, instance_id) NOT IN
        (SELECT wallet_address, instance_id FROM contributor_rejection_trust_blocks) LIMIT 1
"""
NO_SENSE = (*connection.NO_SENSE, belvassor.RejectionTrustManifestError)


def encode(events):
    return b"\n".join(event.final_envelope_bytes for event in events)


class KeylessResolver(belvassor.DeliveryStatusRangeResolver):
    """For a service that has published no keys: only new ones bring back what is set aside. So an
    answer that cannot be believed counts as none, and is asked for again.
    """

    def _quarantine_range(self, *part, **items):
        raise belvassor.DeliveryStatusResolutionError("no key vouches for the answer")


class Uploader:
    max_events = 20  # in one request

    def __init__(self, store, data_directory_id, service, clock):
        self.store = store
        self.connection = Connection(service, clock)
        self.clock = clock
        # A new owner in each process: two with one id would renew each other's lease.
        self.holder = {"data_directory_id": data_directory_id, "owner_id": str(uuid.uuid4())}
        self.epoch = None
        self.last_success = None
        self.next_report = self.next_keys = clock()
        self.interrupted = {}  # by path: when the round began that goes on after its rest
        self.answer = None  # the last one about a part of a lane
        self.taken = set()  # instances of which the service has other events than ours
        self.trust = belvassor.ReceiptTrustStore(repository=store)

    def time(self, seconds_from_now=0):
        time = self.clock() + timedelta(seconds=seconds_from_now)
        return time.isoformat(timespec="microseconds").replace("+00:00", "Z")

    def read(self, statement):
        return self.store._run_contributor_read(
            lambda cursor, dialect: cursor.execute(statement).fetchall()
        )

    def request(self, path, body):
        if self.holds_lease():
            self.acquire_lease()  # anew, so that it outlasts the answer
        return self.connection.request(path, body)

    def acquire_lease(self):
        """Returns None while another one holds it. What the former epoch still does is refused."""
        epoch = belvassor.acquire_uploader_lease(
            repository=self.store,
            **self.holder,
            now_utc=self.time(),
            expires_at_utc=self.time(LEASE_SECONDS),
        )
        self.epoch = epoch or self.epoch
        return epoch

    def end_former_lease(self):
        """For someone who knows that its holder is gone. Everybody else waits until it has ended."""
        for holder in self.read("SELECT * FROM contributor_uploader_leases"):
            belvassor.release_uploader_lease(
                repository=self.store,
                data_directory_id=holder["data_directory_id"],
                owner_id=holder["owner_id"],
            )

    def run_cycle(self):
        """All that is due has its turn, once, if the lease is held."""
        self.require_lease()
        if self.clock() >= self.next_keys and not self.connection.is_resting("manifests"):
            self.next_keys = self.clock() + timedelta(seconds=KEYS_SECONDS)
            self.update_trust()
        wallets = belvassor.original_wallet_lanes(self.store)
        now = self.begin("upload")  # what is put off comes later, however long the answers take
        for wallet in wallets:
            self.upload_all(wallet, now)
        now = self.begin("status")
        for wallet in wallets:
            while self.may_go_on("status", now) and (
                batch := self.next_status_attempt(wallet, now)
            ):
                self.follow_up(batch)
        if self.clock() >= self.next_report:
            self.report()
            self.next_report = self.clock() + timedelta(seconds=REPORT_SECONDS)

    def begin(self, path):
        """The time by which something has to be due for a turn in this round. One that a rest has
        interrupted goes on, or what fails first would always be the first again.
        """
        now = self.time()
        return min(self.interrupted.pop(path, now), now)

    def may_go_on(self, path, now):
        """No request is made while the path rests: the round goes on after that. While a clock that
        was set back has not come to `now` again, all stays due.
        """
        if self.connection.is_resting(path):
            self.interrupted[path] = now
            return False
        return self.time() >= now

    # --- the keys of the service ----------------------------------------------------

    def update_trust(self):
        try:
            self.take_over_manifests()
            self.have_rejections_attested()
        except NO_SENSE as error:
            # The cause names the rule that a manifest breaks.
            self.connection.complain("manifests", error.__cause__ or error)
            if self.connection.is_resting("manifests"):
                self.next_keys = self.clock()  # when it has rested

    def take_over_manifests(self):
        known = self.version()
        # Only when the newest one is installed again, what was set aside is asked about again.
        after = max(known - 1, 0) if self.read(SET_ASIDE) else known
        for manifest, signature in self.request("manifests", json.dumps(after).encode()):
            self.install(manifest.encode(), bytes.fromhex(signature))

    def have_rejections_attested(self):
        """Those that a revoked key has signed: some at a time, and none waits for another."""
        for proof in self.read(
            "SELECT event_id, canonical_proof_bytes FROM contributor_rejection_proofs"
            " WHERE trust_state = 'quarantined' ORDER BY RANDOM() LIMIT 100"
        ):
            if self.connection.is_resting("attestation"):
                break
            receipt = json.loads(proof["canonical_proof_bytes"])["receipt"]
            try:
                attestation = self.request("attestation", json.dumps(receipt).encode())
                if attestation is None:
                    continue  # we do not know the newest keys yet
                self.trust.recover_compacted_rejection(
                    event_id=proof["event_id"], replacement_attestation=attestation
                )
                self.next_keys = self.clock()  # there may be more
            except (*NO_SENSE, belvassor.RejectionProofVerificationError) as error:
                logging.info("an attestation is not valid yet: %r", error)

    def version(self):
        try:
            return self.trust.latest_manifest_version()
        except belvassor.RejectionProofVerificationError:
            return 0  # there is none

    def install(self, manifest, signature):
        try:
            self.trust.install_manifest(canonical_manifest_bytes=manifest, root_signature=signature)
        except belvassor.RejectionTrustManifestError as error:
            if "quarantined" not in str(error):
                raise
            logging.info("%s", error)  # the manifest is installed all the same

    # --- uploading ------------------------------------------------------------------

    def claim(self, wallet, now=None, *, request_encoder=encode, **limits):
        return belvassor.claim_next_upload_batch(
            repository=self.store,
            **self.holder,
            lease_epoch=self.epoch,
            wallet_address=wallet,
            now_utc=now or self.time(),
            lease_expires_at_utc=self.time(LEASE_SECONDS),
            request_encoder=request_encoder,
            **{"max_events": self.max_events, **limits},
        )

    def mark_sending(self, batch, size):
        belvassor.mark_upload_attempt_sending(
            repository=self.store, batch=batch, compressed_bytes=size, now_utc=self.time()
        )

    def upload_all(self, wallet, now=None):
        now = now or self.time()
        while self.may_go_on("upload", now) and (batch := self.claim(wallet, now)):
            self.upload(batch)

    def upload(self, batch):
        body = gzip.compress(encode(batch.events), 1)
        self.mark_sending(batch, len(body))
        try:
            words = list(self.request("upload", body))
            self.finish_upload(batch, words)
        except NO_SENSE as error:
            self.connection.complain("upload", error)
            self.finish_upload(batch, None, error_code=type(error).__name__)
        else:
            self.last_success = self.time()

    def finish_upload(self, batch, words, **outcome):
        belvassor.finish_upload_attempt(
            repository=self.store,
            batch=batch,
            item_statuses=words,
            now_utc=self.time(),
            retry_at_utc=self.time(self.connection.pause("upload", batch.attempt_count)),
            **outcome,
        )

    # --- following up ---------------------------------------------------------------

    def status_attempts(self, wallet, now, limit=8):
        return belvassor.pending_status_attempts(
            repository=self.store,
            **self.holder,
            lease_epoch=self.epoch,
            wallet_address=wallet,
            now_utc=now,
            limit=limit,
        )

    def next_status_attempt(self, wallet, now=None):
        return next(iter(self.status_attempts(wallet, now or self.time(), limit=1)), None)

    def finish_status(self, batch, *, complete):
        tries = min(batch.attempt_count, 8)  # a few seconds: the decision will come
        wait = self.connection.pause("status", tries)
        belvassor.finish_status_attempt(
            repository=self.store,
            batch=batch,
            complete=complete,
            now_utc=self.time(),
            retry_at_utc=None if complete else self.time(wait),
        )

    def follow_up(self, batch):
        result = self.resolve(batch)
        if result is None:
            self.finish_status(batch, complete=not batch.events)
            return
        if result.blocked_reason == "security_quarantine":
            self.next_keys = self.clock()
            self.refuse(batch, f"event {result.quarantined_sequence} or a later one is in doubt")
        is_unknown = result.blocked_reason == "pending_or_gap" and not self.answer["items"]
        if is_unknown and batch.attempt_count > PATIENCE:
            # The service never took the event, whatever the answer to its upload was.
            self.finish_upload(batch, None, error_code="not_taken")
            return
        is_settled = result.confirmed_through == batch.sequence_end
        self.finish_status(batch, complete=is_settled)
        if is_settled:
            self.follow_up_next(batch)

    def follow_up_next(self, settled):
        """The part behind it has been put off ever longer while it waited for its turn."""
        for batch in self.status_attempts(settled.wallet_address, self.time(LEASE_SECONDS / 2)):
            if batch.events and batch.instance_id == settled.instance_id:
                if batch.events[0].instance_sequence == settled.sequence_end + 1:
                    self.follow_up(batch)
                return

    def resolve(self, batch):
        """How far the batch is settled; None when it cannot be asked about."""
        if not batch.events:
            return None
        # Another attempt, whose range overlaps, may have settled the beginning.
        first, last = batch.events[0].instance_sequence, batch.sequence_end
        resolver = self.resolver(batch.wallet_address, batch.instance_id)
        try:
            return resolver.resolve(sequence_start=first, sequence_end=last)
        except NO_ANSWER:
            return None
        except belvassor.DeliveryStatusResolutionError as error:
            if "contiguous" not in str(error):  # or an earlier range is not through yet
                self.refuse(batch, error)
            return None

    def refuse(self, batch, reason):
        """Says which answer cannot be accepted: it may be asked for again without end."""
        error = belvassor.DeliveryStatusResolutionError(str(reason))
        with suppress(*NO_SENSE):  # the answer may hold anything
            held = {item["instance_sequence"]: item["event_id"] for item in self.answer["items"]}
            for event in batch.events:
                number = event.instance_sequence
                if held.get(number, event.event_id) != event.event_id:
                    error = belvassor.ContributorEventIntegrityConflict(
                        f"the service has another event {number} of instance {batch.instance_id}:"
                        " was this data directory used twice?"
                    )
                    self.taken.add(batch.instance_id)
                    break
        self.connection.complain("status", error)

    def resolver(self, wallet, instance):
        lane = {"wallet_address": wallet, "instance_id": instance}
        resolver = belvassor.DeliveryStatusRangeResolver if self.version() else KeylessResolver
        return resolver(
            repository=self.store,
            **lane,
            fetch_status=lambda **part: self.ask(lane | part),
            rejection_verifier=self.verify_rejection,
            transaction_rejection_verifier=belvassor.verify_rejected_status_item_in_transaction,
            lease_fence=self.require_lease,
            transaction_lease_fence=self.require_lease_in_transaction,
        )

    def ask(self, part):
        self.answer = self.request("status", json.dumps(part).encode())
        return self.answer

    def verify_rejection(self, item):
        belvassor.verify_rejected_status_item_against_local_event(
            repository=self.store, item=item, trust_store=self.trust
        )

    def holds_lease(self):
        return belvassor.uploader_lease_is_held(
            repository=self.store, **self.holder, lease_epoch=self.epoch, now_utc=self.time()
        )

    def require_lease(self):
        if not self.holds_lease():
            raise RuntimeError("uploader lease epoch is no longer current")

    def require_lease_in_transaction(self, cursor, dialect):
        belvassor.require_uploader_lease_epoch(
            cursor, dialect=dialect, **self.holder, lease_epoch=self.epoch, now_utc=self.time()
        )

    # --- reporting ------------------------------------------------------------------

    def report(self):
        fact = belvassor.uploader_health_snapshot(
            repository=self.store,
            now_utc=self.time(),
            paused=False,
            last_success_at_utc=self.last_success,
            last_error_class=None,
        )
        belvassor.record_uploader_state(
            repository=self.store,
            data_directory_id=self.holder["data_directory_id"],
            now_utc=self.time(),
            paused=False,
            pause_reason_code=None,
            last_success_at_utc=self.last_success,
            health_snapshot=fact,
        )
