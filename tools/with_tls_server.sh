#!/usr/bin/env bash
# with_tls_server.sh COMMAND...: runs the command beside `openssl s_server`, which speaks TLS 1.2 at
# $TALVO_TLS_SERVER_ADDRESS and demands a client's certificate. It starts once the command has put identity.pem,
# trust.pem and a file "ready" into $TALVO_TLS_SERVER_FOLDER, writes "log" there, and sends its client eight bytes.
source "$(dirname "$0")/peers.sh"
TALVO_TLS_SERVER_ADDRESS=127.0.0.1:$(free_port)
export TALVO_TLS_SERVER_ADDRESS TALVO_TLS_SERVER_FOLDER=$folder
mkfifo "$folder/input"
exec 3<>"$folder/input"

(
    cd "$folder"
    until [[ -e ready ]]; do sleep 0.1; done
    exec openssl s_server -accept "$TALVO_TLS_SERVER_ADDRESS" -tls1_2 -cert identity.pem \
        -Verify 1 -verify_return_error -CAfile trust.pem <&3 &>log
) &
(
    until grep -qs '^subject=' "$folder/log"; do sleep 0.1; done
    printf 12345678 >&3
) &

"$@" 3>&-
