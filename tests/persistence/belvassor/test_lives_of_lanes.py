"""Whatever events, keys and answers go through, in the end each lane is through, too."""

import json
import random

import pytest
from contributor_store import capture, event, open_store, rows
from delivery.uploader import Uploader
from signing_service import SigningService

from quillmere.persistence import belvassor

LIVES, STEPS = 100, 12
OTHERS = None, {}, 7, 2**64, "", "\0", "queued", "signed_rejected", "key-0", "x" * 5000


def containers(value):
    if isinstance(value, dict | list):
        yield value
        for inner in value.values() if isinstance(value, dict) else value:
            yield from containers(inner)


class Life(Uploader):
    """One lane, and a service that a random generator leads; the two talk directly.

    An attacker alters what the service says, and connections break.
    """

    def __init__(self, store, service, clock, seed):
        super().__init__(store, "directory", service.address, clock)
        self.service = service
        self.instance = f"life-{seed}"
        self.random = random.Random(seed)
        self.events = 0
        service.signing = SigningService(service.signing.root)
        service.rejecting_key = lambda sequence: self.choose_key() if self.happens(0.3) else None
        self.change_keys()

    def happens(self, probability):
        return self.random.random() < probability

    def active_keys(self):
        entries = self.service.signing.entries
        return [name for name, key in entries.items() if key["state"] == "active"]

    def choose_key(self):
        return self.random.choice(self.active_keys())

    def change_keys(self):
        signing = self.service.signing
        if len(self.active_keys()) > 1 and self.happens(0.5):
            signing.set_key(self.choose_key(), "revoked")
        else:
            signing.set_key(f"key-{len(signing.entries)}")
        signing.publish()

    def request(self, path, body):
        self.break_connection()
        answer = json.loads(json.dumps(getattr(self.service, path)(body)))
        self.break_connection()
        if path == "status" and self.happens(0.1):
            self.change_keys()
            super().update_trust()
        if path == "upload" and self.happens(0.1):
            return ["durably_queued"] * len(answer)
        return self.alter(answer) if self.happens(0.1) else answer

    def break_connection(self):
        if self.happens(0.05):
            raise ConnectionResetError

    def alter(self, answer):
        whole = [answer]
        place = self.random.choice([found for found in containers(whole) if found])
        keys = list(place) if isinstance(place, dict) else range(len(place))
        place[self.random.choice(keys)] = self.random.choice(OTHERS)
        return whole[0]

    def verify_rejection(self, item):
        self.break_connection()
        super().verify_rejection(item)

    def update_trust(self):
        if self.happens(0.5):
            super().update_trust()

    def cycle(self):
        self.clock.seconds += 1
        self.acquire_lease()
        self.run_cycle()

    def live(self):
        self.service.is_settled = lambda sequence: self.happens(0.7)
        for _ in range(STEPS):
            new = self.random.randrange(8) if self.happens(0.5) else 0
            if new:
                numbers = range(self.events, self.events + new)
                capture(self.store, *(event(n, instance=self.instance) for n in numbers))
                self.events += new
            if self.happens(0.4):
                self.change_keys()
            if self.happens(0.5):
                self.service.next_answers.append(self.take_some)
            self.cycle()

    def take_some(self, words):
        return ["retryable" if self.happens(0.3) else word for word in words]

    def is_through(self):
        lane = "SELECT confirmed_sequence FROM contributor_compaction_watermarks"
        confirmed = rows(self.store, lane)
        return confirmed == ([(self.events,)] if self.events else []) and self.is_healthy()

    def is_healthy(self):
        try:
            self.trust.check_health()
        except belvassor.RejectionTrustManifestError:
            return False
        return True

    def believes_the_service(self):
        """What is stored as rejected is what it has rejected."""
        rejected = [
            (sequence,)
            for (_, instance, sequence), item in self.service.held.items()
            if instance == self.instance and item["delivery_status"] == "signed_rejected"
        ]
        proofs = "SELECT instance_sequence FROM contributor_rejection_proofs ORDER BY 1"
        return rows(self.store, proofs) == sorted(rejected)

    def finish(self):
        """The service settles everything, and is heard."""
        self.service.is_settled = lambda sequence: True
        self.service.next_answers.clear()
        self.happens = lambda probability: probability == 0.5
        for _ in range(30):
            if self.is_through():
                break
            self.clock.seconds += 300  # also what was put off again and again is due
            self.cycle()


@pytest.mark.whole_search
def test_no_lane_stands_still(tmp_path, service, clock):
    for seed in range(LIVES):
        store = open_store(tmp_path / str(seed))
        store._connection.execute("PRAGMA synchronous = OFF")  # the power stays on
        life = Life(store, service, clock, seed)
        life.live()
        life.finish()
        assert life.is_through() and life.believes_the_service(), seed
        store.close()
