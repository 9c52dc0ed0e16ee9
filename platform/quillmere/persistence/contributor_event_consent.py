"""What a contributor has agreed to, and what follows for their events."""

from dataclasses import dataclass
from datetime import datetime


@dataclass(frozen=True)
class ContributorEventConsent:
    consent_version: str
    effective_at_utc: str


class ContributorEventConsentGate:
    def __init__(self, consent: ContributorEventConsent, *, uploads: bool = True) -> None:
        self.consent = consent
        self.uploads = uploads  # the owner may switch them off and on

    def upload_enabled(self) -> bool:
        return self.uploads

    def backfill_eligibility(self, *, occurred_at_utc: str) -> str | None:
        """Why a record must never be uploaded; what is only so for now is no reason."""
        # As texts, "…00Z" would come after "…00.5Z".
        occurred = datetime.fromisoformat(occurred_at_utc)
        effective = datetime.fromisoformat(self.consent.effective_at_utc)
        return None if occurred >= effective else "before_consent"
