#include "model/protocols/socks.h"

bool LacksSocksAccounts(std::string_view protocol, const json::value& settings) {
  if ((protocol != "mixed" && protocol != "socks") || FindText(settings, "auth") != "password") return false;
  // The core also takes them as "users", unless "accounts" is there.
  return Elements(settings, FindArray(settings, "accounts") ? "accounts" : "users").empty();
}
