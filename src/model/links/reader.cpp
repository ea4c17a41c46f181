#include "model/links/reader.h"

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/links/forms.h"
#include "model/links/url.h"

namespace {

using Reader = Result<ParseResult> (*)(std::string_view link);

constexpr std::pair<std::string_view, Reader> readers[] = {
    {"vmess://", ParseVmess},         {"vless://", ParseVless},         {"trojan://", ParseTrojan},
    {"ss://", ParseShadowsocks},      {"hysteria2://", ParseHysteria2}, {"hy2://", ParseHysteria2},
    {"wireguard://", ParseWireguard}, {"wg://", ParseWireguard}};

// Each link becomes a configuration a hundred times as long as the shortest one.
constexpr std::size_t mostLinks = 10'000;

// Real ones, with keys and masks, have some kilobytes. What a link says in JSON may take fifty times its
// length.
constexpr std::size_t longestLink = 64 << 10;

// Indenting a deep document multiplies its size, and inside a configuration it may not parse any more.
constexpr int deepestStream = 32;

// Members whose value is a path that the core opens. A link can bring them along in "downloadSettings" and in
// its masks.
constexpr std::string_view pathMembers[] = {"masterkeylog", "certificatefile", "keyfile", "remotefolder",
                                            "script"};

void replaceAll(std::string& text, std::string_view from, char to) {
  std::string result;
  std::size_t done = 0;
  for (std::size_t at = 0; (at = text.find(from, done)) != text.npos; done = at + from.size())
    result.append(text, done, at - done) += to;
  if (done) text = std::move(result.append(text, done));
}

bool refersToMachine(std::string_view name, const json::value& value) {
  const std::string folded = FoldedKey(name);
  if (std::ranges::count(pathMembers, folded)) return true;

  // The tag of another outbound. The core would follow one that leads back to this outbound without end.
  if (folded == "dialerproxy") return true;

  // In an address or a list of ports, the core replaces "env:NAME" by that variable's value. It would send
  // the value to a name server, or cite it in an error.
  if (folded == "address") return TextOf(&value).starts_with("env:");
  return folded.ends_with("ports") && TextOf(&value).contains("env:");
}

void removeMachineReferences(json::value& value);

void removeMachineReferences(json::object& object) {
  for (auto member = object.begin(); member != object.end();) {
    if (refersToMachine(member->key(), member->value())) member = object.erase(member);
    else removeMachineReferences(member++->value());
  }
}

void removeMachineReferences(json::value& value) {
  if (value.is_object()) return removeMachineReferences(value.get_object());
  if (!value.is_array()) return;
  for (json::value& element : value.get_array()) removeMachineReferences(element);
}

std::string_view withoutByteOrderMark(std::string_view text) {
  constexpr std::string_view mark = "\xef\xbb\xbf";
  return text.starts_with(mark) ? text.substr(mark.size()) : text;
}

bool isDeeperThan(int levels, const json::value& value) {
  const auto isTooDeep = [&](const json::value& inner) { return isDeeperThan(levels - 1, inner); };
  if (levels == 0) return value.is_structured();
  if (value.is_array()) return std::ranges::any_of(value.get_array(), isTooDeep);
  return value.is_object() && std::ranges::any_of(value.get_object(), [&](const auto& member) {
           return isTooDeep(member.value());
         });
}

}  // namespace

std::vector<std::string_view> ReadableLinks() {
  std::vector<std::string_view> beginnings;
  for (const auto& [prefix, read] : readers) beginnings.push_back(prefix);
  return beginnings;
}

Result<ParseResult> ParseLink(std::string_view link) {
  const std::string trimmed = Trim(link);
  if (trimmed.size() > longestLink) return Fail("link is too long");
  for (const auto& [prefix, read] : readers) {
    if (!trimmed.starts_with(prefix)) continue;
    ParseResult result = TRY(read(trimmed));
    if (isDeeperThan(deepestStream, At(result.Outbound, "streamSettings")))
      return Fail("link is nested too deeply");
    removeMachineReferences(result.Outbound);
    return result;
  }
  return FailAt({"link", "unknown"}, "unsupported link scheme");
}

std::string UnwrapSubscriptionBody(std::string_view body) {
  body = withoutByteOrderMark(body);
  std::string packed = Trim(body);
  std::erase_if(packed, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
  std::string text(withoutByteOrderMark(Base64DecodeAny(packed).value_or(std::string(body))));
  std::ranges::replace(text, '\r', '\n');
  return text;
}

std::vector<ParseResult> ParseSubscriptionBody(std::string_view body) {
  std::string text = UnwrapSubscriptionBody(body);
  replaceAll(text, "\\n", '\n');

  std::vector<ParseResult> results;
  std::unordered_map<std::string, int> seen;
  for (std::string_view rest = text; !rest.empty();) {
    std::string_view line = rest;
    rest = CutOff(line, '\n');
    auto result = ParseLink(line);
    if (!result) continue;
    if (const int earlier = seen[result->Identity]++) result->Identity += fmt::format("#{}", earlier);
    results.push_back(*std::move(result));
    if (results.size() == mostLinks) break;
  }
  return results;
}

namespace {

// "my-node-2" for "My Node (2)"; may be empty.
std::string slugOf(std::string_view remark) {
  static const Pattern letterOrNumber = Pattern::Compile(R"([\p{L}\p{N}])").value();
  const std::string lower = LowerUnicode(remark);
  std::string slug;
  for (std::string_view rest = lower; !rest.empty();) {
    const std::string_view character = TakeCharacter(rest);
    if (letterOrNumber.FoundIn(character)) slug += character;
    else if (!slug.empty() && !slug.ends_with('-')) slug += '-';
  }
  if (slug.ends_with('-')) slug.pop_back();
  return slug;
}

}  // namespace

std::string SuggestTag(std::string_view prefix, std::string_view remark, std::size_t index) {
  std::string slug = slugOf(remark);
  if (slug.empty()) slug = std::to_string(index);
  if (prefix.ends_with('-')) prefix.remove_suffix(1);
  return prefix.empty() ? slug : fmt::format("{}-{}", prefix, slug);
}
