// Directories: whose password is right, and which users carry a flag. A call takes at most a minute.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/context.h"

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
  std::vector<std::string> TruthyValues;
  bool Invert = false;
};

// By user: whether the flag is one of the truthy values.
Result<std::map<std::string, bool>> FetchVlessFlags(const Context& context, const LdapServer& server,
                                                    const LdapFlags& flags);

// Whether exactly one entry has that name and takes the password. An empty password never does.
Result<bool> CheckLogin(const Context& context, const LdapServer& server, const std::string& name,
                        const std::string& password);

}  // namespace net
