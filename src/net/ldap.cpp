#include "net/ldap.h"

#include <fcntl.h>
#include <openldap.h>
#include <openssl/x509.h>
#include <sys/socket.h>

#include "base/c_library.h"
#include "base/limits/places.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/client_stream.h"
#include "net/dial.h"

namespace net {
namespace {

constexpr std::chrono::seconds longestConnect(10);
constexpr std::chrono::seconds longestCall(60);
constexpr std::chrono::seconds longestLogin(10);  // a person waits at a page
constexpr int largestPage = 500;  // entries; servers may allow fewer
constexpr std::size_t mostLogins = 16;  // at a time, as anybody may cause them

// The server gives nobody so much at once.
constexpr ErrorKind LimitExceeded;

// DNs are the same in any letter case, and with blanks behind their commas.
bool isSame(const std::string& value, const std::string& listed) {
  return value == listed || (listed.contains('=') &&
                             EqualIgnoringCase(Join(CommaList(value), ","), Join(CommaList(listed), ",")));
}

std::string orElse(const std::string& text, const char* otherwise) { return text.empty() ? otherwise : text; }

std::string escaped(std::string_view value) {
  std::string result;
  for (const char c : value) {
    if (std::string_view("\\*()\0", 5).contains(c)) result += fmt::format("\\{:02x}", c);
    else result += c;
  }
  return result;
}

// A connection with TLS settings of its own trusts no CA unless it is given a CA file.
const char* machinesAuthorities() {
  const char* file = std::getenv(X509_get_default_cert_file_env());
  return file ? file : X509_get_default_cert_file();
}

class Directory {
 public:
  using Messages = Owned<LDAPMessage, ldap_msgfree>;

  static Result<std::unique_ptr<Directory>> Connect(const Context& caller, const LdapServer& server) {
    // Many servers take that as anonymous, and then hide entries or attributes without an error.
    if (!server.BindDN.empty() && server.Password.empty()) return Fail("ldap bind: the password is empty");
    std::unique_ptr<Directory> directory(new Directory(caller.WithTimeout(longestCall)));
    const Context connecting = directory->context_.WithTimeout(longestConnect);
    Descriptor socket =
        TRY(Dial(connecting, server.Host, static_cast<std::uint16_t>(server.Port), Reach::Private));
    TRY(directory->open(std::move(socket), server));
    if (!server.BindDN.empty())
      TRY(directory->Check("bind", directory->Bind(server.BindDN, server.Password)));
    return directory;
  }

  ~Directory() {
    watch_.reset();
    if (ldap_) ldap_unbind_ext(ldap_, nullptr, nullptr);
  }

  // Returns the LDAP result code.
  int Bind(const std::string& name, const std::string& password) {
    berval secret = {password.size(), const_cast<char*>(password.data())};
    return ldap_sasl_bind_s(ldap_, name.c_str(), LDAP_SASL_SIMPLE, &secret, nullptr, nullptr, nullptr);
  }

  Result<Messages> Search(const LdapServer& server, const std::string& filter,
                          std::vector<std::string> attributes, LDAPControl* control = nullptr) {
    LDAPControl* controls[] = {control, nullptr};
    std::vector<char*> names;
    for (std::string& attribute : attributes) names.push_back(attribute.data());
    names.push_back(nullptr);
    LDAPMessage* found = nullptr;
    const int code =
        ldap_search_ext_s(ldap_, server.BaseDN.c_str(), LDAP_SCOPE_SUBTREE, filter.c_str(), names.data(), 0,
                          control ? controls : nullptr, nullptr, nullptr, LDAP_NO_LIMIT, &found);
    Messages messages(found);
    TRY(Check("search", code));
    return messages;
  }

  // Searches for the page that `cookie` names, "" for the first, and sets it to the next one's, "" after the
  // last. A server that knows no pages answers with everything, and one that forbids them is asked for that.
  Result<Messages> SearchPage(const LdapServer& server, const std::string& filter,
                              const std::vector<std::string>& attributes, std::string& cookie) {
    auto page = searchPage(server, filter, attributes, cookie);
    while (!page && page.error().Is(LimitExceeded) && cookie.empty() && pageSize_ > 0) {
      pageSize_ /= 4;
      page = searchPage(server, filter, attributes, cookie);
    }
    if (page) cookie = TRY(nextCookie(page->get()));
    return page;
  }

  std::vector<std::string> Values(LDAPMessage* entry, const std::string& attribute) {
    berval** values = ldap_get_values_len(ldap_, entry, attribute.c_str());
    std::vector<std::string> texts;
    for (berval** value = values; value && *value; ++value)
      texts.emplace_back((*value)->bv_val, (*value)->bv_len);
    ldap_value_free_len(values);
    return texts;
  }

  std::string Name(LDAPMessage* entry) {
    char* name = ldap_get_dn(ldap_, entry);
    const std::string copy = name ? name : "";
    ldap_memfree(name);
    return copy;
  }

  LDAP* Handle() { return ldap_; }

  Result<void> Check(std::string_view action, int code) {
    if (code == LDAP_SUCCESS) return {};
    TRY(context_.Check());
    char* detail = nullptr;
    if (ldap_) ldap_get_option(ldap_, LDAP_OPT_DIAGNOSTIC_MESSAGE, &detail);
    const std::string more = detail && *detail ? fmt::format(" ({})", detail) : "";
    ldap_memfree(detail);
    auto error = Fail("ldap {}: {}{}", action, LowerAscii(ldap_err2string(code)), more);
    if (code == LDAP_ADMINLIMIT_EXCEEDED) error.value().Kinds.push_back(&LimitExceeded);
    return error;
  }

 private:
  explicit Directory(Context context) : context_(std::move(context)) {}

  Result<void> open(Descriptor socket, const LdapServer& server) {
    const int descriptor = socket.Release();
    fcntl(descriptor, F_SETFL, 0);  // blocks again
    const std::string url =
        fmt::format("{}://{}", server.UseTLS ? "ldaps" : "ldap", JoinHostPort(server.Host, server.Port));
    TRY(Check("connect", ldap_init_fd(descriptor, LDAP_PROTO_TCP, url.c_str(), &ldap_)));
    watch_ = context_.OnEnd([descriptor] { shutdown(descriptor, SHUT_RDWR); });  // ends every blocked call

    const int version = LDAP_VERSION3;
    ldap_set_option(ldap_, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(ldap_, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    if (!server.UseTLS) return {};
    const int demand = server.InsecureSkipVerify ? LDAP_OPT_X_TLS_NEVER : LDAP_OPT_X_TLS_DEMAND;
    const int client = 0;
    ldap_set_option(ldap_, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
    if (!server.InsecureSkipVerify) ldap_set_option(ldap_, LDAP_OPT_X_TLS_CACERTFILE, machinesAuthorities());
    ldap_set_option(ldap_, LDAP_OPT_X_TLS_NEWCTX, &client);
    const Result<void> secured = Check("connect", ldap_install_tls(ldap_));
    if (!secured && !context_.Ended()) TRY(checkCertificate(server));
    return secured;
  }

  // The library doesn't tell why it refuses a certificate.
  Result<void> checkCertificate(const LdapServer& server) {
    ClientStream stream(
        TRY(Dial(context_, server.Host, static_cast<std::uint16_t>(server.Port), Reach::Private)));
    const TlsOffer offer{.Host = server.Host, .AnyCertificate = server.InsecureSkipVerify};
    return Wrap(stream.StartTls(context_, offer), "ldap connect");
  }

  Result<Messages> searchPage(const LdapServer& server, const std::string& filter,
                              const std::vector<std::string>& attributes, std::string& cookie) {
    if (pageSize_ == 0) return Search(server, filter, attributes);
    berval place = {cookie.size(), cookie.data()};
    LDAPControl* paging = nullptr;
    TRY(Check("search", ldap_create_page_control(ldap_, pageSize_, &place, 0, &paging)));
    const Owned<LDAPControl, ldap_control_free> owner(paging);
    return Search(server, filter, attributes, paging);
  }

  Result<std::string> nextCookie(LDAPMessage* page) {
    LDAPControl** controls = nullptr;
    TRY(Check("search", ldap_parse_result(ldap_, page, nullptr, nullptr, nullptr, nullptr, &controls, 0)));
    const Owned<LDAPControl*, ldap_controls_free> owner(controls);
    LDAPControl* const paging = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    if (!paging) return "";
    ber_int_t estimate = 0;
    berval next = {};
    TRY(Check("search", ldap_parse_pageresponse_control(ldap_, paging, &estimate, &next)));
    std::string cookie(next.bv_val, next.bv_val + next.bv_len);
    ber_memfree(next.bv_val);
    return cookie;
  }

  const Context context_;
  LDAP* ldap_ = nullptr;
  std::unique_ptr<Context::Watch> watch_;
  int pageSize_ = largestPage;  // 0 for one answer without pages
};

}  // namespace

Result<LdapUsers> FetchVlessFlags(const Context& context, const LdapServer& server, const LdapFlags& flags) {
  const std::string user = orElse(server.UserAttr, "mail");
  const std::string flag = orElse(flags.Attribute, "vless_enabled");
  const std::string filter = orElse(server.UserFilter, "(objectClass=person)");
  const auto directory = TRY(Directory::Connect(context, server));
  LDAP* const handle = directory->Handle();

  LdapUsers users;
  bool hasFlags = flags.Invert;  // such a flag may be set only while somebody is locked out
  std::string cookie;
  do {
    const auto page = TRY(directory->SearchPage(server, filter, {user, flag}, cookie));
    for (auto* entry = ldap_first_entry(handle, page.get()); entry; entry = ldap_next_entry(handle, entry)) {
      const auto names = directory->Values(entry, user);
      if (names.empty() || names.front().empty()) continue;
      const auto values = directory->Values(entry, flag);
      hasFlags |= !values.empty();
      const bool truthy = std::ranges::find_first_of(values, flags.TruthyValues, isSame) != values.end();
      users.emplace(names.front(), truthy != flags.Invert);
    }
  } while (!cookie.empty());
  if (!users.empty() && !hasFlags) return Fail("no user has the attribute {}", Quoted(flag));
  return users;
}

Result<bool> CheckLogin(const Context& context, const LdapServer& server, const std::string& name,
                        const std::string& password) {
  if (name.empty() || password.empty()) return false;  // an empty password would be an anonymous bind
  static const Places places(mostLogins, mostLogins);
  const Places::Place place = places.Take("");
  if (!place) return Fail("too many logins wait for the LDAP server");
  const auto directory = TRY(Directory::Connect(context.WithTimeout(longestLogin), server));
  const std::string filter = fmt::format("(&{}({}={}))", orElse(server.UserFilter, "(objectClass=person)"),
                                         orElse(server.UserAttr, "mail"), escaped(name));
  const auto found = TRY(directory->Search(server, filter, {LDAP_NO_ATTRS}));
  LDAPMessage* const entry = ldap_first_entry(directory->Handle(), found.get());
  if (!entry || ldap_next_entry(directory->Handle(), entry)) return false;

  const int code = directory->Bind(directory->Name(entry), password);
  if (code == LDAP_INVALID_CREDENTIALS || code == LDAP_INAPPROPRIATE_AUTH) return false;
  TRY(directory->Check("bind", code));
  return true;
}

}  // namespace net
