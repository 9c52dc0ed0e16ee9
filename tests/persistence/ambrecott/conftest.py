import pytest
from signing_service import SigningService

from quillmere.persistence import ambrecott as trust


@pytest.fixture
def service(monkeypatch):
    service = SigningService()
    monkeypatch.setattr(trust, "RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL", service.root_text)
    return service
