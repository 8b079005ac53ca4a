#!/usr/bin/env python3
"""Checks that files include only from their own folder and those before it, that rooms inside a folder keep an
order, and that the operating system and each library are reached through one folder. Tests may ask the system
themselves."""

import re
import sys
from collections import defaultdict
from pathlib import Path

FOLDERS = ["base", "os", "images", "http", "ai", "agent", "tools", "harness", "core", "server", "desktop"]
# Rooms of a folder in their order. In core/ its loose files come before them; all that isn't named comes after.
ROOMS = {
    "core": ["settings", "oauth", "git", "resources", "models", "sessions", "agent"],
    "harness": ["session"],
}
SYSTEM = re.compile(r"(unistd|fcntl|poll|signal|spawn|dirent|termios|pty|pwd|dlfcn|sys/.*)\.h$|csignal$")
EVERYWHERE = {"fmt/core.h", "fmt/format.h", "pthread.h", "sys/random.h"}

source = Path(__file__).parent.parent / "src"
problems = []
users = defaultdict(lambda: defaultdict(list))  # library -> folder -> places


def library(header):
    """What a header belongs to, such as "openssl" or "boost/json"; nothing for standard headers."""
    parts = header.removesuffix(".hpp").split("/")
    if len(parts) == 1 and "." not in header:
        return None
    return "/".join(parts[: 2 if parts[0] == "boost" else 1])


def room_rank(folder, path):
    """How late a file's room comes in its folder."""
    parts = Path(path).parts
    rooms = ROOMS.get(folder, [])
    if len(parts) == 2:
        return -1 if folder == "core" else len(rooms)
    return rooms.index(parts[1]) if parts[1] in rooms else len(rooms)


def check_order(path, header, place):
    folder = path.split("/")[0]
    other = header.split("/")[0]
    if other not in FOLDERS:
        problems.append(f"{place}: name the folder of {header}, from src/ on")
    elif FOLDERS.index(other) > FOLDERS.index(folder):
        problems.append(f"{place}: {folder}/ may not include from {other}/")
    elif folder == other and room_rank(folder, header) > room_rank(folder, path):
        problems.append(f"{place}: {header} lies in a later room of {folder}/")


def check_use(folder, header, place):
    if header in EVERYWHERE:
        return
    if SYSTEM.match(header):
        if folder != "os":
            problems.append(f"{place}: only os/ asks the operating system, <{header}>")
    elif name := library(header):
        users[name][folder].append(place)


for path in sorted(source.rglob("*")):
    if path.suffix not in (".h", ".cpp"):
        continue
    text = path.read_text()
    folder = path.relative_to(source).parts[0]
    is_test = re.search("<g(test|mock)/", text)
    for number, line in enumerate(text.splitlines(), 1):
        place = f"src/{path.relative_to(source)}:{number}"
        if match := re.match(r'\s*#\s*include "(.+)"', line):
            check_order(str(path.relative_to(source)), match[1], place)
        elif (match := re.match(r"\s*#\s*include <(.+)>", line)) and not is_test:
            check_use(folder, match[1], place)

for name, folders in users.items():
    if len(folders) > 1:
        places = ", ".join(found[0] for found in folders.values())
        problems.append(f"{name} is included from several folders, put one header of ours before it: {places}")

print("\n".join(problems) or "Includes are in order.")
sys.exit(bool(problems))
