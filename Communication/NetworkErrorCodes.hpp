// The error codes of the network layer.
//
// In the texts of the proxies, the number in parentheses is the SOCKS5 authentication method, and 89131 to 89138 stand
// for the SOCKS5 reply codes 1 to 8.
#pragma once

#include "zemt/error_code.hpp"

/// Defines `Network__ERR_NAME()`, and the number as the constant `Network::ERR_NAME`.
#define NETWORK_ERROR(ERR_NAME, number, messageTemplate) \
    namespace Network {                                  \
    inline constexpr int ERR_NAME = number;              \
    }                                                    \
    ZEMT_DEFINE_ERROR(Network, ERR_NAME, number, messageTemplate)

// clang-format off
NETWORK_ERROR(ERR_NETWORK_HOSTNAME_LOOKUP_ERROR,            89001, "Cannot resolve host name '$host$' rc=$gairc$: $gaimsg$")
NETWORK_ERROR(ERR_NETWORK_HOSTNAME_LOOKUP_SYSTEM_ERROR,     89002, "Cannot resolve host name '$host$' rc=$gairc$: $gaimsg$, errno=$errno$: $errnomsg$")
NETWORK_ERROR(ERR_NETWORK_INVALID_REMOTE_ADDRESS,           89005, "Invalid remote address")
NETWORK_ERROR(ERR_NETWORK_SYSTEM_CALL_FAILED,               89006, "System call '$call$' failed, rc=$sysrc$:$sysmsg$$host$")
NETWORK_ERROR(ERR_NETWORK_SOCKET_SHUTDOWN,                  89008, "Socket closed by peer")
NETWORK_ERROR(ERR_NETWORK_CONNECT_TIMEOUT,                  89009, "Socket connect timeout ($timeout$ ms)")
NETWORK_ERROR(ERR_NETWORK_SOCKET_ABORTED,                   89010, "Socket operation aborted by application request")
NETWORK_ERROR(ERR_NETWORK_SEND_TIMEOUT,                     89011, "Socket send timeout (send took longer than $timeout$ ms; timeout configured by communicationTimeout or heartbeat)$host$")
NETWORK_ERROR(ERR_NETWORK_RECV_TIMEOUT,                     89012, "Socket recv timeout (recv took longer than $timeout$ ms; timeout configured by communicationTimeout or heartbeat)$host$")
NETWORK_ERROR(ERR_NETWORK_SOCKET_SHUTDOWN_wHOST,            89013, "Socket closed by peer$host$")
NETWORK_ERROR(ERR_NETWORK_PROXY_NOTSOCKSV5,                 89100, "Connected proxy server '$host$:$port$' is not a SOCKS5 proxy server")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_UNSUPPORTED,           89102, "Proxy server authentication ($mode$): authentication mode is unsupported")
NETWORK_ERROR(ERR_NETWORK_PROXY_QUENDA_HOSTNAME_TOO_LONG,   89103, "Proxy server connect request: Quenda hostname must be 255 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_USERPASS_REJECT,       89120, "Proxy server authentication (2): incorrect proxy userid/password")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_USERPASS_USERLONG,     89121, "Proxy server authentication (2): proxy userid must be 255 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_USERPASS_PWDLONG,      89122, "Proxy server authentication (2): proxy password must be 255 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_REJECT,     89123, "Proxy server authentication (128): incorrect proxy login token")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_USERLONG,   89124, "Proxy server authentication (128): proxy login token must be 524288 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_PWDLONG,    89125, "Proxy server authentication (128): proxy TVZ location ID must be 255 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_REGIONLONG, 89126, "Proxy server authentication (128): proxy region (base64 encoded) must be 255 characters or shorter")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_FAIL,               89130, "Proxy server connect: proxy CONNECT request failed [$proxyrc$]")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_SOCKSSERVER_FAIL,   89131, "Proxy server connect: general SOCKS server failure")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_RULESET,            89132, "Proxy server connect: connection not allowed by ruleset")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_NET_UNREACHABLE,    89133, "Proxy server connect: Network unreachable")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_HOST_UNREACHABLE,   89134, "Proxy server connect: Host unreachable")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_CONN_REFUSED,       89135, "Proxy server connect: Connection refused")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_TTL_EXPIRED,        89136, "Proxy server connect: TTL expired")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_CMD_UNSUPPORTED,    89137, "Proxy server connect: Command not supported")
NETWORK_ERROR(ERR_NETWORK_PROXY_CONNECT_BAD_ADDRESS_TYPE,   89138, "Proxy server connect: Address type not supported")
NETWORK_ERROR(ERR_NETWORK_WEBSOCKET_ERROR,                  89200, "WebSocket error: $msg$")
NETWORK_ERROR(ERR_NETWORK_WEBSOCKET_FAIL_SENDFRAME,         89201, "WebSocket sendFrame error: $msg$ ($rc$)")
NETWORK_ERROR(ERR_NETWORK_WEBSOCKET_FAIL_RECVFRAME,         89202, "WebSocket recvFrame error: missing $size$ bytes from server")
NETWORK_ERROR(ERR_NETWORK_WEBSOCKET_FAIL_DISCONNECT,        89203, "WebSocket $mode$ failed, socket has been disconnected")
NETWORK_ERROR(ERR_NETWORK_HTTP_PROXY_CONNECT_FAIL,          89300, "HTTP proxy server connect: CONNECT request failed [$proxyrc$]")
NETWORK_ERROR(ERR_NETWORK_HTTP_PROXY_EXCEPTION,             89301, "HTTP proxy server connect: exception raised [$proxyexc$]")
// clang-format on

#undef NETWORK_ERROR
