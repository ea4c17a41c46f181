#include "wiring/environment.h"

#include "base/text/text.h"

namespace wiring {

std::string AddressOr(const Environment& environment, const char* variable, const char* usual) {
  const std::string address = Trim(environment.Get(variable));
  return address.empty() ? usual : address;
}

std::string KeysFolder(const Environment& environment) {
  const std::string folder = environment.Get("TOLVI_KEYS_FOLDER");
  return folder.empty() ? environment.GetDBFolderPath() + "/keys" : folder;
}

}  // namespace wiring
