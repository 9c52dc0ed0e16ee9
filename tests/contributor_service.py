"""The service as tests need it: it decides at once, and they decide what."""

import json
import threading
from collections import deque

from local_service import service
from local_service.service import accepted_item, queued_item, rejected_item  # noqa: F401


class HeldAnswer:
    """Keeps an answer back until it is released."""

    def __init__(self):
        self.requested = threading.Event()
        self.released = threading.Event()

    def __call__(self, words):
        self.requested.set()
        self.released.wait()
        return words


class ContributorService(service.ContributorService):
    """What stands in `next_answers` gets the words of an answer, one call for each upload, and
    returns others, or raises to let the request fail.
    """

    settling_seconds = 0

    def __init__(self):
        self.rejecting_key = lambda sequence: None
        self.is_settled = lambda sequence: True
        self.received = []  # envelopes, also those whose answer got lost
        self.next_answers = deque()
        super().__init__()

    @property
    def held(self):
        """What it says of each event, by its wallet, instance and sequence."""
        held = self._state.execute(
            "SELECT wallet_address, instance_id, instance_sequence, item FROM events"
        )
        return {tuple(lane): json.loads(item) for *lane, item in held}

    def take(self, envelopes):
        self.received += envelopes
        words = super().take(envelopes)
        return self.next_answers.popleft()(words) if self.next_answers else words

    def _say(self, item, received_at):
        said = super()._say(item, received_at)
        return said if self.is_settled(item["instance_sequence"]) else queued_item(item)
