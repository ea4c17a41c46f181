#include "outbounds/vpn/pia/server_list.h"

#include <set>

#include <openssl/err.h>
#include <openssl/pem.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/json/fields.h"
#include "base/text/pattern.h"
#include "base/text/text.h"

namespace outbounds {
namespace {

constexpr std::size_t longestList = 8 << 20;

// The document as PIA writes it. Its unnamed members are ignored.
struct ListedServer {
  std::string Address;
  std::string CommonName;
  std::string Host;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ListedServer::Address>("ip"),
        Key<&ListedServer::CommonName>("cn"),
        Key<&ListedServer::Host>("hostname"),
    };
    return fields;
  }
};

struct ListedServers {
  std::vector<ListedServer> Wireguard;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Nested<&ListedServers::Wireguard>("wg")};
    return fields;
  }
};

struct ListedRegion {
  std::string Id;
  std::string Name;
  std::string Country;
  RawJson Geo;  // whether the place is only simulated; not every region tells
  bool Offline = true;
  ListedServers Servers;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ListedRegion::Id>("id"),           Key<&ListedRegion::Name>("name"),
        Key<&ListedRegion::Country>("country"), Key<&ListedRegion::Geo>("geo"),
        Key<&ListedRegion::Offline>("offline"), Nested<&ListedRegion::Servers>("servers"),
    };
    return fields;
  }
};

struct Listed {
  RawJson Version;
  RawJson Groups;
  std::vector<ListedRegion> Regions;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Listed::Version>("version"),
        Key<&Listed::Groups>("groups"),
        Nested<&Listed::Regions>("regions"),
    };
    return fields;
  }
};

template <class... Args>
auto unsupported(fmt::format_string<Args...> format, Args&&... args) {
  return FailAs(PiaCatalogSchemaUnsupported, format, std::forward<Args>(args)...);
}

// Accepts 7, "7" and "v7".
Result<int> versionOf(const Listed& list, int hint) {
  std::string_view text = list.Version.Text;
  if (text.empty()) return hint == 7 ? 7 : 6;
  if (text.starts_with('v') || text.starts_with('V')) text.remove_prefix(1);
  const std::int64_t version = ParseInteger(text).value_or(0);
  if (version <= 0 || text.starts_with('0'))
    return unsupported("PIA returned an invalid server-list version.");
  if (version != 6 && version != 7) return unsupported("This PIA server-list schema is not supported.");
  return static_cast<int>(version);
}

std::vector<PiaServer> usableServers(const ListedRegion& region, int version) {
  std::vector<PiaServer> servers;
  for (const ListedServer& server : region.Servers.Wireguard) {
    const std::string& host = version == 7 && server.CommonName.empty() ? server.Host : server.CommonName;
    if (IsPiaAddress(server.Address) && IsPiaHost(host)) servers.push_back({host, server.Address});
  }
  return servers;
}

bool isUsable(const ListedRegion& region) {
  static const Pattern country = Pattern::Compile("^[A-Za-z]{2}$").value();
  return country.FoundIn(region.Country) && !region.Geo.Text.empty() && !region.Offline;
}

bool isNamed(const ListedRegion& region) {
  static const Pattern id = Pattern::Compile("^[A-Za-z0-9_-]{1,64}$").value();
  return id.FoundIn(region.Id) && !Trim(region.Name).empty() && region.Name.size() <= 128;
}

int hintIn(const std::string& endpoint) {
  const std::string url = LowerAscii(endpoint);
  return url.ends_with("/v7") || url.ends_with("/v7/") ? 7 : 0;
}

Result<void> checkSignature(std::string_view bytes, std::string_view signature,
                            const std::string& publicKey) {
  const Owned<BIO, BIO_free> pem(BIO_new_mem_buf(publicKey.data(), static_cast<int>(publicKey.size())));
  const Owned<EVP_PKEY, EVP_PKEY_free> key(PEM_read_bio_PUBKEY(pem.get(), nullptr, nullptr, nullptr));
  if (!key) {
    ERR_clear_error();
    return FailAs(PiaCatalogSignatureInvalid, "The region-list public key is invalid.");
  }
  if (!EVP_PKEY_is_a(key.get(), "RSA"))
    return FailAs(PiaCatalogSignatureInvalid, "The region-list public key is not RSA.");
  const Owned<EVP_MD_CTX, EVP_MD_CTX_free> check(EVP_MD_CTX_new());
  const bool matches =
      EVP_DigestVerifyInit(check.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
      EVP_DigestVerify(check.get(), BytesOf(signature), signature.size(), BytesOf(bytes), bytes.size()) == 1;
  ERR_clear_error();
  if (matches) return {};
  return FailAs(PiaCatalogSignatureInvalid, "The PIA region list signature does not match its content.");
}

}  // namespace

Result<std::vector<PiaRegion>> FetchPiaRegions(const net::HttpClient& http, const Context& context,
                                               const std::string& endpoint, const std::string& publicKey) {
  const Error unreachable{"The PIA region list could not be downloaded.", {&PiaCatalogUnavailable}};
  const auto answer = TRY(AskPia(http, context,
                                 {.Url = endpoint,
                                  .Headers = {{"Accept", "application/json, text/plain;q=0.9"}},
                                  .BodyLimit = longestList},
                                 unreachable));
  if (answer.Status != 200)
    return FailAs(PiaCatalogUnavailable, "PIA returned HTTP {} for the region list.", answer.Status);
  if (!HasMediaType(answer, {"application/json", "text/plain", "application/octet-stream"}))
    return unsupported("PIA returned an unexpected region-list content type.");
  if (answer.Body.size() > longestList)
    return FailAs(PiaCatalogUnavailable, "The PIA region-list response is too large or incomplete.");
  return ReadPiaRegions(TRY(VerifyPiaList(answer.Body, publicKey)), hintIn(endpoint));
}

Result<std::string> VerifyPiaList(const std::string& signedList, const std::string& publicKey) {
  const std::size_t end = signedList.rfind('}') + 1;
  std::string written = signedList.substr(end);
  std::erase_if(written, [](unsigned char c) { return std::isspace(c); });
  const auto signature = Base64Decode(written);
  if (!signedList.starts_with('{') || written.empty() || !signature)
    return FailAs(PiaCatalogSignatureInvalid, "The PIA region list signature is missing or invalid.");
  std::string document = signedList.substr(0, end);
  TRY(checkSignature(document, *signature, publicKey));
  return document;
}

std::string CountryCode(std::string_view text) {
  std::string code = Trim(text);
  for (char& letter : code)
    if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
  return code;
}

Result<std::vector<PiaRegion>> ReadPiaRegions(const std::string& document, int hint) {
  const auto list = FromJson<Listed>(document);
  if (!list) return unsupported("PIA returned an invalid region list.");
  const int version = TRY(versionOf(*list, hint));
  const auto groups = ParseJsonObject(list->Groups.Text);
  if (!groups || groups->empty() || list->Regions.empty())
    return unsupported("The PIA region list is missing required fields.");

  std::vector<PiaRegion> regions;
  std::set<std::string> seen;
  for (const ListedRegion& region : list->Regions) {
    if (!isNamed(region) || !seen.insert(LowerAscii(region.Id)).second || !isUsable(region)) continue;
    auto servers = usableServers(region, version);
    if (servers.empty()) continue;
    regions.push_back({region.Id, region.Name, CountryCode(region.Country), std::move(servers)});
  }
  if (regions.empty()) return unsupported("The PIA region list contains no available WireGuard regions.");
  std::ranges::sort(regions, {},
                    [](const PiaRegion& region) { return std::tie(region.Country, region.Name); });
  return regions;
}

}  // namespace outbounds
