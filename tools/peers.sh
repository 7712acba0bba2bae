# For scripts that start Linux programs around a test that runs under Wine, which can't do that itself. They get a
# `folder`, which is removed at the end, when their background jobs are ended too.
set -euo pipefail
folder=$(mktemp -d)
trap 'kill $(jobs -p) 2>/dev/null || true; rm -rf "$folder"' EXIT

free_port() {
    node -e 'const s = net.createServer().listen(0, "127.0.0.1", () => { console.log(`${s.address().port}`); s.close(); })'
}
