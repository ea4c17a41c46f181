// What the requests to Private Internet Access (PIA) have in common.
//
// Every error of this folder is a sentence for the operator, without addresses or credentials.
#pragma once

#include <initializer_list>

#include "net/http_client.h"

namespace outbounds {

// The kinds of PIA's errors. Beside them there are Cancelled, Expired and net::CertificateRefused.
inline constexpr ErrorKind PiaInvalidCredentials;
inline constexpr ErrorKind PiaAuthenticationUnavailable;
inline constexpr ErrorKind PiaInvalidInput;
inline constexpr ErrorKind PiaTokenRejected;
inline constexpr ErrorKind PiaRegistrationRejected;
inline constexpr ErrorKind PiaRegistrationResponseInvalid;
inline constexpr ErrorKind PiaNetworkUnavailable;
inline constexpr ErrorKind PiaCatalogUnavailable;
inline constexpr ErrorKind PiaCatalogSchemaUnsupported;
inline constexpr ErrorKind PiaCatalogSignatureInvalid;
inline constexpr ErrorKind PiaServerNotFound;
inline constexpr ErrorKind PiaKeysMissing;  // the operator has not provided PIA's public keys

// Sends a request, and waits 20 s at most. A redirection is a failure. A body longer than its limit is cut to
// one byte more. A failure without a cause of its own becomes `unreachable`.
Result<net::Response> AskPia(const net::HttpClient& http, const Context& context, net::Request request,
                             const Error& unreachable);

// Compares without parameters such as the character set.
bool HasMediaType(const net::Response& response, std::initializer_list<std::string_view> allowed);

// Whether the text has a length from `least` to `most` and no line breaks or zero bytes.
bool IsPiaSecret(std::string_view text, std::size_t least, std::size_t most);

// Whether the text is a name that a certificate can have: no address, and no dot at its end.
bool IsPiaHost(std::string_view text);

// Whether the text is an IPv4 address other than 0.0.0.0.
bool IsPiaAddress(std::string_view text);

// Whether the text is a WireGuard key in base64.
bool IsWireguardKey(std::string_view text);

// Exchanges an account's name and password for a token. `endpoint` is the URL of PIA's token service. PIA
// accepts the token for 24 hours. Takes 20 s at most. Fails with PiaInvalidCredentials if PIA refuses the
// name or the password.
Result<std::string> FetchPiaToken(const net::HttpClient& http, const Context& context,
                                  const std::string& endpoint, const std::string& username,
                                  const std::string& password);

}  // namespace outbounds
