"""Judging an answer of the service, and all stored rejections when the keys change."""

import json
from tempfile import TemporaryDirectory

from comparison import compare, rolled_back
from contributor_service import accepted_item, rejected_item
from contributor_store import WALLET, capture, event, open_store, rows
from persistence import plain_delivery_status as plain
from persistence.signature_checks import check_signatures, signed_parts
from signing_service import SigningService

from quillmere.persistence import ambrecott, belvassor

ITEMS, PROOFS = 128, 1000


def no_request(**part):
    raise AssertionError


def compact_rejections(store, signing):
    envelopes = rows(
        store, "SELECT final_envelope_bytes FROM contributor_events ORDER BY instance_sequence"
    )
    items = [rejected_item(envelope, signing, "key") for (envelope,) in envelopes]
    store._run_contributor_transaction(
        lambda cursor, dialect: belvassor._compact_terminal_items(
            cursor,
            dialect=dialect,
            wallet_address=WALLET,
            instance_id="one",
            sequence_start=1,
            sequence_end=len(items),
            items=items,
        )
    )
    return items


with TemporaryDirectory() as folder:
    store = open_store(folder)
    capture(store, *map(event, range(PROOFS)))
    resolver = belvassor.DeliveryStatusRangeResolver(
        repository=store, wallet_address=WALLET, instance_id="one", fetch_status=no_request
    )
    envelopes = rows(
        store,
        "SELECT final_envelope_bytes FROM contributor_events ORDER BY instance_sequence LIMIT ?",
        ITEMS,
    )
    answer = {
        "schema_version": "contributor_delivery_status.v2",
        "wallet_address": WALLET,
        "instance_id": "one",
        "items": [accepted_item(envelope) for (envelope,) in envelopes],
        "next_cursor": None,
    }
    answer = json.loads(json.dumps(answer))
    compare(
        f"verdict on {ITEMS} accepted events",
        lambda: resolver._classify_response(answer, 1, ITEMS),
        lambda: plain.classify(answer, WALLET, "one", 1, ITEMS),
        target=3,
    )

    signing = SigningService()
    ambrecott.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL = signing.root_text
    signing.set_key("key")
    manifest, signature = signing.publish()
    belvassor.ReceiptTrustStore(repository=store).install_manifest(
        canonical_manifest_bytes=manifest, root_signature=signature
    )
    items = compact_rejections(store, signing)

    def reconcile(cursor):
        return belvassor._reconcile_receipt_trust_state(
            cursor, dialect="sqlite", manifest_version=1
        )[0]

    signed = [signed_parts(signing, item["rejection_proof"]["receipt"]) for item in items]
    compare(
        f"{PROOFS} stored rejections checked again",
        lambda: rolled_back(store._connection, reconcile),
        lambda: check_signatures(signed),
        same=lambda failed, _: failed == 0,
        name="their signature checks alone",
        target=0.4,
    )
    store.close()
