#!/bin/sh
# Prints the name and the Debian package of every shared library that the given files ask for.
set -eu
libraries="$(ldd "$@")"
objdump -p "$@" | awk '$1 == "NEEDED" { print $2 }' | sort -u | while read -r name; do
    path="$(echo "$libraries" | awk -v name="$name" '$1 == name { print $3; exit }')"
    [ -n "$path" ] || continue
    file="$(realpath "$path")"
    # Some packages still name /lib, which is a link to /usr/lib.
    owner="$(dpkg -S "$file" 2>/dev/null || dpkg -S "${file#/usr}")"
    echo "$name ${owner%%:*}"
done
