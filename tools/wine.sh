#!/usr/bin/env bash
# Runs a Windows program under Wine. Its output goes through a file, because Node.js can't write into a pipe of Linux.
export WINEDEBUG=-all WINEDLLOVERRIDES="mscoree=;mshtml=;winedbg.exe=d" LC_ALL=C.UTF-8
output=$(mktemp)
trap 'cat "$output"; rm -f "$output"' EXIT
# Now and then a randomly placed heap lies where Windows has a page of its own, and Wine fails to start.
fixed_addresses=(setarch -R)
"${fixed_addresses[@]}" true 2>/dev/null || fixed_addresses=()
"${fixed_addresses[@]}" wine "$@" </dev/null >>"$output" 2>&1
