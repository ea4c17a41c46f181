// LDAP client: verifies passwords and reads a flag of each user. A call takes at most a minute.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/threads/context.h"

namespace net {

struct LdapServer {
  std::string Host;
  std::int64_t Port = 389;
  bool UseTLS = false;
  bool InsecureSkipVerify = false;
  std::string BindDN;  // "" for no bind
  std::string Password;
  std::string BaseDN;
  std::string UserFilter;  // "" for "(objectClass=person)"
  std::string UserAttr;  // "" for "mail"
};

struct LdapFlags {
  std::string Attribute;  // "" for "vless_enabled"
  std::vector<std::string> TruthyValues;  // may hold DNs, such as those of groups
  bool Invert = false;

  bool operator==(const LdapFlags&) const = default;
};

// Whether each is allowed. Several entries may have one name.
using LdapUsers = std::multimap<std::string, bool>;

// Returns, by user name, whether a value of the attribute is a truthy one, or the opposite with `Invert`.
// Fails if the server cuts its answer short, or if no user at all has the attribute: its name may be
// mistyped. With `Invert` that means that everybody is allowed.
Result<LdapUsers> FetchVlessFlags(const Context& context, const LdapServer& server, const LdapFlags& flags);

// Returns true if exactly one LDAP entry has that name and a bind as that entry with the password succeeds.
// An empty password is always wrong. Takes ten seconds at most, and fails at once while many others wait.
Result<bool> CheckLogin(const Context& context, const LdapServer& server, const std::string& name,
                        const std::string& password);

}  // namespace net
