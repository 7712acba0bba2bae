#!/usr/bin/env bash
# with_kerberos.sh COMMAND...: runs the command with a ticket of alice@TALVO.TEST, from a key distribution centre of its
# own on the loopback address. The command leaves a token for db/localhost in the file $TALVO_KERBEROS_TOKEN, which
# MIT's sample server must then accept.
source "$(dirname "$0")/peers.sh"
PATH=$PATH:/usr/sbin
export KRB5_CONFIG=$folder/krb5.conf KRB5_KDC_PROFILE=$folder/krb5.conf KRB5CCNAME=FILE:$folder/tickets \
    KRB5RCACHETYPE=none TALVO_KERBEROS_TOKEN=$folder/token

# eventually COMMAND...: repeats the command while a server starts.
eventually() {
    for _ in {1..300}; do
        "$@" 2>/dev/null && return
        sleep 0.1
    done
    "$@"
}

kdc=127.0.0.1:$(free_port)
cat >"$KRB5_CONFIG" <<TEXT
[libdefaults]
default_realm = TALVO.TEST
dns_lookup_kdc = false
dns_lookup_realm = false
dns_canonicalize_hostname = false
qualify_shortname = ""
rdns = false
[realms]
TALVO.TEST = {
    kdc = $kdc
    kdc_listen = $kdc
    kdc_tcp_listen = $kdc
    database_name = $folder/principals
    key_stash_file = $folder/stash
}
[logging]
default = FILE:$folder/log
TEXT
{
    kdb5_util create -s -P "$RANDOM$RANDOM"
    for principal in alice db/localhost; do
        kadmin.local addprinc -randkey $principal
        kadmin.local ktadd -k "$folder/keys" $principal
    done
} >/dev/null
krb5kdc -n &>/dev/null &
eventually kinit -k -t "$folder/keys" alice

"$@"

port=$(free_port)
gss-server -port "$port" -once -keytab "$folder/keys" db@localhost &>"$folder/verdict" &
server=$!
connect() { exec 3<>"/dev/tcp/127.0.0.1/$port"; }
eventually connect
# Its frames are a byte of flags and a length of four: "a context follows", the token, and "that is all".
size=$(stat -c %s "$TALVO_KERBEROS_TOKEN")
{
    printf '\x11\0\0\0\0\x02\0\0%b' "$(printf '\\x%02x' $((size >> 8)) $((size & 255)))"
    cat "$TALVO_KERBEROS_TOKEN"
    printf '\x01\0\0\0\0'
} >&3
wait $server || true
grep 'Accepted connection: "alice@TALVO.TEST"' "$folder/verdict" || { cat "$folder/verdict" && false; }
