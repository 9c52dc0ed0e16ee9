"""Shows what a search has found, submitted and earned."""

import argparse
import signal
import sqlite3
from collections.abc import Iterable
from pathlib import Path

from quillmere import command_results
from quillmere.cli.fenwarrow import render_fenwarrow

COMMANDS = {
    "status": command_results.status,
    "status events": command_results.events,
    "earnings": command_results.earnings,
}


def visible(line: str) -> str:
    """The line with its control characters shown, so that no text steers the terminal."""
    return "".join(one if one.isprintable() else ascii(one)[1:-1] for one in line)


def write(lines: Iterable[str]) -> None:
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # a pager may be left early
    # At exit, `sys.stdout` would try once more to write what it could not.
    with open(1, "w", errors="backslashreplace", closefd=False) as output:
        output.writelines(visible(line) + "\n" for line in lines)


def main() -> None:
    parser = argparse.ArgumentParser(prog="python -m quillmere", description=__doc__)
    parser.add_argument("--data-dir", type=Path, required=True, help="where the search keeps it")
    parser.add_argument("command", nargs="+", help=" | ".join(COMMANDS))
    options = parser.parse_args()

    command = " ".join(options.command)
    if command not in COMMANDS:
        parser.exit(2, f"unknown command: {command} (there are: {', '.join(COMMANDS)})\n")
    if not options.data_dir.is_dir():
        parser.exit(2, f"no such data directory: {options.data_dir}\n")
    try:
        result = COMMANDS[command](options.data_dir)
    except sqlite3.Error as error:
        parser.exit(1, f"cannot read {options.data_dir}: {error}\n")
    try:
        write(render_fenwarrow(command.split(), result))
    except OSError as error:
        parser.exit(1, f"cannot write the result: {error.strerror}\n")


if __name__ == "__main__":
    main()
