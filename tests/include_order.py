#!/usr/bin/env python3
"""Checks that files include only from their own folder and those before it, and that the operating
system and each library are reached through one folder. Tests may ask the system themselves."""

import re
import sys
from collections import defaultdict
from pathlib import Path

FOLDERS = ["base", "os", "images", "http", "ai", "agent", "tools", "harness", "core", "server", "desktop"]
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


def check_order(folder, header, place):
    other = header.split("/")[0]
    if other not in FOLDERS:
        problems.append(f"{place}: name the folder of {header}, from src/ on")
    elif FOLDERS.index(other) > FOLDERS.index(folder):
        problems.append(f"{place}: {folder}/ may not include from {other}/")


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
            check_order(folder, match[1], place)
        elif (match := re.match(r"\s*#\s*include <(.+)>", line)) and not is_test:
            check_use(folder, match[1], place)

for name, folders in users.items():
    if len(folders) > 1:
        places = ", ".join(found[0] for found in folders.values())
        problems.append(f"{name} is included from several folders, put one header of ours before it: {places}")

print("\n".join(problems) or "Includes are in order.")
sys.exit(bool(problems))
