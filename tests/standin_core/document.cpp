/*
 * Reads members of a parsed configuration leniently and compares IP addresses bit by bit. A
 * missing member turns into an empty value or 0, so lookups can be chained; CheckKinds is there to
 * report a wrong type. Objects and Member hand out pointers and references into the document,
 * which must outlive them.
 */
#include "standin_core/document.h"

#include <arpa/inet.h>

#include "base/text/text.h"

namespace standin {

const json::object& Member(const json::object& parent, std::string_view key) {
  // Static, so that the returned reference stays valid after the call.
  static const json::object none;
  const json::object* member = FindObject(parent, key);
  return member ? *member : none;
}

std::vector<const json::object*> Objects(const json::object& parent, std::string_view key) {
  std::vector<const json::object*> objects;
  if (const json::array* list = FindArray(parent, key))
    for (const json::value& element : *list)
      if (element.is_object()) objects.push_back(&element.get_object());
  return objects;
}

std::vector<std::string> Texts(const json::object& parent, std::string_view key) {
  std::vector<std::string> texts;
  if (const std::string_view text = FindText(parent, key); !text.empty()) texts.emplace_back(text);
  if (const json::array* list = FindArray(parent, key))
    for (const json::value& element : *list)
      if (element.is_string()) texts.emplace_back(element.get_string());
  return texts;
}

// Text is read up to the first character that is no digit: "443-500" gives 443 and "abc" gives 0.
// Use Has to tell a missing member from 0.
std::int64_t Number(const json::object& parent, std::string_view key) {
  const json::value* value = FindMember(parent, key);
  if (value && value->is_int64()) return value->get_int64();
  if (value && value->is_string()) return std::atoll(value->get_string().c_str());
  return 0;
}

bool Has(const json::object& parent, std::string_view key) {
  const json::value* value = parent.if_contains(key);
  return value && !value->is_null();
}

bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::ranges::find(names, LowerAscii(name)) != names.end();
}

Result<void> CheckKinds(const json::object& parent, json::kind kind,
                        std::initializer_list<std::string_view> keys) {
  // Has comes first because at() throws if the key is missing.
  for (const std::string_view key : keys)
    if (Has(parent, key) && parent.at(key).kind() != kind)
      return Fail("{} must be of type {}", Quoted(key), json::to_string(kind));
  return {};
}

std::string AddressBytes(const std::string& text) {
  char bytes[16];
  if (inet_pton(AF_INET, text.c_str(), bytes) == 1) return {bytes, 4};
  if (inet_pton(AF_INET6, text.c_str(), bytes) == 1) return {bytes, 16};
  return "";
}

bool IsRange(const std::string& text) {
  const std::vector<std::string> parts = Split(text, '/');
  const auto bits = static_cast<std::int64_t>(8 * AddressBytes(parts.front()).size());
  const std::int64_t prefix = parts.size() == 1 ? bits : ParseInteger(parts.back()).value_or(-1);
  return bits > 0 && parts.size() <= 2 && prefix >= 0 && prefix <= bits;
}

bool InRange(const std::string& host, const std::string& range) {
  // Expects a range that IsRange accepts, since std::stoi throws on other text and the loop trusts
  // the prefix length.
  const std::size_t slash = range.find('/');
  const std::string address = AddressBytes(host);
  const std::string network = AddressBytes(range.substr(0, slash));
  // A domain name has no bytes, and IPv4 never matches an IPv6 range.
  if (address.empty() || address.size() != network.size()) return false;
  const int bits =
      slash == range.npos ? 8 * static_cast<int>(network.size()) : std::stoi(range.substr(slash + 1));
  for (int bit = 0; bit < bits; ++bit)
    if ((address[bit / 8] ^ network[bit / 8]) & (0x80 >> bit % 8)) return false;
  return true;
}

}  // namespace standin
