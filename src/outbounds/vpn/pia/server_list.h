// PIA's list of servers: a JSON document, followed by a signature over its bytes.
#pragma once

#include "outbounds/vpn/pia/exchange.h"

namespace outbounds {

// Returns a country's code as PiaRegion has it.
std::string CountryCode(std::string_view text);

struct PiaServer {
  std::string Host;
  std::string Address;  // IPv4
};

struct PiaRegion {
  std::string Id;
  std::string Name;
  std::string Country;  // two capital letters
  std::vector<PiaServer> Servers;  // those with WireGuard; never empty
};

// Returns the regions, sorted by country and name. `publicKey` is the PEM form of the RSA key that PIA signs
// with. Takes 20 s at most.
Result<std::vector<PiaRegion>> FetchPiaRegions(const net::HttpClient& http, const Context& context,
                                               const std::string& endpoint, const std::string& publicKey);

// Checks the signature and returns the document.
Result<std::string> VerifyPiaList(const std::string& signedList, const std::string& publicKey);

// Reads the document, which may be of version 6 or 7. `hint` is the version if the document names none, or 0.
// Regions and servers that can't be used are left out.
Result<std::vector<PiaRegion>> ReadPiaRegions(const std::string& document, int hint);

}  // namespace outbounds
