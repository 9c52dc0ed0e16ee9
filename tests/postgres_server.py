"""A PostgreSQL server of the test run's own."""

import os
import shutil
import signal
import subprocess
import tempfile
from contextlib import contextmanager, suppress
from itertools import count
from pathlib import Path

import psycopg
from processes import wait_until


def find_programs():
    """The folder of the server's programs, which Debian keeps off the path; None without them."""
    found = [*Path("/usr/lib/postgresql").glob("*/bin/postgres"), shutil.which("postgres")]
    return next((Path(program).resolve().parent for program in found if program), None)


class PostgresServer:
    def __init__(self, programs):
        # Short, since a socket's path may have no more than some hundred characters.
        self.folder = Path(tempfile.mkdtemp(prefix="pg-", dir="/tmp"))
        # The sanitizers' libraries would hang in it.
        environment = {k: v for k, v in os.environ.items() if k != "LD_PRELOAD"}
        start = ["setpriv", "--pdeathsig", "QUIT"]  # it ends with the run, even a killed one
        if os.getuid() == 0:
            shutil.chown(self.folder, "postgres", "postgres")
            start += ["--reuid=postgres", "--regid=postgres", "--clear-groups"]

        data = self.folder / "data"
        # Text sorts here unlike in SQLite, which shows a column without an order of its own.
        locale = ["--locale=C.UTF-8", "--locale-provider=icu", "--icu-locale=en-US"]
        subprocess.run(
            [
                *start,
                programs / "initdb",
                "-D",
                data,
                "-U",
                "postgres",
                "-N",
                "-E",
                "UTF8",
                *locale,
            ],
            check=True,
            cwd=self.folder,
            env=environment,
            stdout=subprocess.DEVNULL,
        )
        settings = {
            "listen_addresses": "",
            "unix_socket_directories": self.folder,
            "fsync": "off",
            "max_connections": 200,
        }
        options = [text for name, value in settings.items() for text in ("-c", f"{name}={value}")]
        with open(self.folder / "log", "w") as log:
            self._process = subprocess.Popen(
                [*start, programs / "postgres", "-D", data, *options],
                cwd=self.folder,
                env=environment,
                stdout=log,
                stderr=log,
            )
        self._numbers = count()
        self._free = []
        wait_until(self._answers, 60)

    def url(self, database):
        return f"postgresql://postgres@/{database}?host={self.folder}"

    @contextmanager
    def empty_database(self):
        """The address of one that is emptied afterwards, which is quicker than making another."""
        if not self._free:
            name = f"test_{next(self._numbers)}"
            with psycopg.connect(self.url("postgres"), autocommit=True) as connection:
                connection.execute(f"CREATE DATABASE {name}")
            self._free.append(self.url(name))
        url = self._free.pop()
        yield url
        with psycopg.connect(url, autocommit=True) as connection:
            connection.execute(
                "SELECT pg_terminate_backend(pid) FROM pg_stat_activity"
                " WHERE datname = current_database() AND pid <> pg_backend_pid()"
            )
            connection.execute("DROP SCHEMA public CASCADE; CREATE SCHEMA public")
        self._free.append(url)

    def stop(self):
        self._process.send_signal(signal.SIGQUIT)  # at once: nobody needs the data any more
        self._process.wait(60)
        shutil.rmtree(self.folder)

    def _answers(self):
        assert self._process.poll() is None, (self.folder / "log").read_text()
        with suppress(psycopg.OperationalError):
            psycopg.connect(self.url("postgres")).close()
            return True
        return False
