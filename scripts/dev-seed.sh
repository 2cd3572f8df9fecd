#!/bin/sh
# Puts a seed file where the Developer page of the QA build takes it from. The app deletes its copy once read.
set -eu
[ $# -eq 2 ] || { echo "usage: $0 SEED_FILE DATA_FOLDER" >&2; exit 2; }
install -m 600 "$1" "$2/documents/dev-seed.json"
