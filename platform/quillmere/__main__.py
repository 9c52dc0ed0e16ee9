"""Shows what a search has found, submitted and earned."""

import argparse
import sqlite3
from pathlib import Path

from quillmere import command_results
from quillmere.cli.fenwarrow import render_fenwarrow

COMMANDS = {
    "status": command_results.status,
    "status events": command_results.events,
    "earnings": command_results.earnings,
}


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
    for line in render_fenwarrow(command.split(), result):
        print(line)


if __name__ == "__main__":
    main()
