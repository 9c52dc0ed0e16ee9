"""Storage clients of the real client library, against a server of our own."""

import json
import threading
from enum import Enum
from http.server import BaseHTTPRequestHandler, HTTPServer
from types import SimpleNamespace

import pytest
from cryptography.hazmat.primitives import serialization
from cryptography.hazmat.primitives.asymmetric import rsa

from quillmere import _sarnovel

ACCOUNT = "reader@project.example"


@pytest.fixture
def credentials_file(tmp_path, monkeypatch):
    key = rsa.generate_private_key(public_exponent=65537, key_size=2048)
    pem = key.private_bytes(
        serialization.Encoding.PEM,
        serialization.PrivateFormat.PKCS8,
        serialization.NoEncryption(),
    )
    file = tmp_path / "account.json"
    file.write_text(
        json.dumps(
            {
                "type": "service_account",
                "project_id": "found-with-the-key",
                "private_key": pem.decode(),
                "client_email": "owner@project.example",
                "token_uri": "https://tokens.example/token",
            }
        )
    )
    monkeypatch.setenv("GOOGLE_APPLICATION_CREDENTIALS", str(file))


@pytest.fixture
def storage_server(monkeypatch):
    """The tokens that a storage server, which holds nothing, was shown."""
    tokens = set()

    class Handler(BaseHTTPRequestHandler):
        def do_GET(self):
            tokens.add(self.headers["Authorization"])
            self.send_response(200)
            self.send_header("Content-Type", "application/json")
            self.end_headers()
            self.wfile.write(b"{}")

        def log_message(self, *args):
            pass

    with HTTPServer(("127.0.0.1", 0), Handler) as server:
        monkeypatch.setenv("STORAGE_EMULATOR_HOST", f"http://127.0.0.1:{server.server_port}")
        others = threading.enumerate()
        thread = threading.Thread(target=server.serve_forever, args=[0.01])
        thread.start()
        yield tokens
        for asking in set(threading.enumerate()) - {thread, *others}:  # the client has its own
            asking.join()
        server.shutdown()
        thread.join()


@pytest.mark.parametrize("readonly", [True, False])
def test_a_client_acts_as_the_service_account(credentials_file, storage_server, readonly):
    client = _sarnovel.create_impersonated_gcs_client(service_account=ACCOUNT, readonly=readonly)
    requests = []

    def answer(url, method="GET", body=None, headers=None, **kwargs):
        requests.append((url, body))
        answers = [
            {"access_token": "source", "expires_in": 3600},
            {"accessToken": "impersonated", "expireTime": "2999-01-01T00:00:00Z"},
        ]
        data = json.dumps(answers[len(requests) - 1]).encode()
        return SimpleNamespace(status=200, headers={}, data=data)

    client._credentials.refresh(answer)
    _, (url, body) = requests
    scope = "read_only" if readonly else "read_write"
    assert ACCOUNT in url
    asked = json.loads(body)
    assert asked["scope"] == [f"https://www.googleapis.com/auth/devstorage.{scope}"]
    assert asked["lifetime"] == "3600s"
    assert list(client.list_blobs("bucket")) == []
    assert storage_server == {"Bearer impersonated"}


def test_a_client_has_the_project_that_is_given(credentials_file):
    assert _sarnovel.create_gcs_client().project is None
    assert _sarnovel.create_gcs_client(project="p").project == "p"


@pytest.mark.parametrize("account", ["", None, "reader"])
def test_other_accounts_are_refused(account):
    with pytest.raises(ValueError, match="^GCS service account must be an exact email identity$"):
        _sarnovel.create_impersonated_gcs_client(service_account=account, readonly=True)


def test_buckets_and_addresses(monkeypatch):
    own, aggregation = "QUILLMERE_DATA_BUCKET", "QUILLMERE_AGGREGATION_GCS_BUCKET"
    monkeypatch.setattr(_sarnovel.os, "environ", {own: "", aggregation: ""})
    default = _sarnovel.QUILLMERE_DATA_BUCKET
    assert _sarnovel.quillmere_data_bucket() == _sarnovel.quillmere_aggregation_bucket() == default
    assert _sarnovel.quillmere_data_uri() == f"gs://{default}"

    _sarnovel.os.environ[own] = "mine"
    assert _sarnovel.quillmere_aggregation_bucket() == "mine"
    kind = Enum("Kind", {"DAILY": "daily/"}, type=str)
    parts = ("/a/", "", "///", 7, " b//c ", kind.DAILY)
    assert _sarnovel.quillmere_data_uri(*parts) == "gs://mine/a/7/ b//c /daily"
    _sarnovel.os.environ[aggregation] = "other"
    assert _sarnovel.quillmere_aggregation_bucket() == "other"
