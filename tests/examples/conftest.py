"""The made-up service, for tests that talk with it in their own process."""

import pytest
from contributor_service import ContributorService


@pytest.fixture
def service():
    service = ContributorService()
    yield service
    service.close()
