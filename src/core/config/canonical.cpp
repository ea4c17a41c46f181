#include "core/config/canonical.h"

#include <boost/json/basic_parser_impl.hpp>

#include "base/json/json_members.h"

namespace core {
namespace {

// The parser's event handler, which builds the canonical text.
class Writer {
 public:
  static constexpr std::size_t max_object_size = -1;
  static constexpr std::size_t max_array_size = -1;
  static constexpr std::size_t max_key_size = -1;
  static constexpr std::size_t max_string_size = -1;
  using Code = boost::system::error_code;
  using Part = json::string_view;

  bool on_document_begin(Code&) { return true; }
  bool on_document_end(Code&) { return true; }

  bool on_object_begin(Code&) { return open(); }
  bool on_object_end(std::size_t, Code&) {
    Level level = close();
    std::ranges::stable_sort(level.Members, {}, &Member::first);
    std::string text = "{";
    for (std::size_t i = 0; i < level.Members.size(); ++i) {
      // Of equal keys the last one counts.
      if (i + 1 < level.Members.size() && level.Members[i].first == level.Members[i + 1].first) continue;
      if (text.size() > 1) text += ',';
      text += level.Members[i].first + ":" + level.Members[i].second;
    }
    return add(text + "}");
  }

  bool on_array_begin(Code&) { return open(); }
  bool on_array_end(std::size_t, Code&) {
    const Level level = close();
    std::string text = "[";
    for (const Member& element : level.Members) {
      if (text.size() > 1) text += ',';
      text += element.second;
    }
    return add(text + "]");
  }

  bool on_key_part(Part part, std::size_t, Code&) { return gather(part); }
  bool on_key(Part part, std::size_t, Code&) {
    gather(part);
    levels_.back().Key = quoted();
    return true;
  }
  bool on_string_part(Part part, std::size_t, Code&) { return gather(part); }
  bool on_string(Part part, std::size_t, Code&) {
    gather(part);
    return add(quoted());
  }

  bool on_number_part(Part part, Code&) { return gather(part); }
  bool on_int64(std::int64_t, Part part, Code&) { return addNumber(part); }
  bool on_uint64(std::uint64_t, Part part, Code&) { return addNumber(part); }
  bool on_double(double, Part part, Code&) { return addNumber(part); }
  bool on_bool(bool value, Code&) { return add(value ? "true" : "false"); }
  bool on_null(Code&) { return add("null"); }
  bool on_comment_part(Part, Code&) { return true; }
  bool on_comment(Part, Code&) { return true; }

  std::string Take() { return std::move(levels_.front().Members.front().second); }

 private:
  using Member = std::pair<std::string, std::string>;  // key and value; elements of lists have no key
  struct Level {
    std::string Key;
    std::vector<Member> Members;
  };

  bool gather(Part part) {
    gathered_.append(part.data(), part.size());
    return true;
  }
  std::string quoted() {
    std::string text;
    AppendJsonString(text, gathered_);
    gathered_.clear();
    return text;
  }
  bool addNumber(Part part) {
    gather(part);
    return add(std::exchange(gathered_, {}));
  }
  bool add(std::string text) {
    levels_.back().Members.emplace_back(std::move(levels_.back().Key), std::move(text));
    levels_.back().Key.clear();
    return true;
  }
  bool open() {
    levels_.emplace_back();
    return true;
  }
  Level close() {
    Level level = std::move(levels_.back());
    levels_.pop_back();
    return level;
  }

  std::vector<Level> levels_{1};
  std::string gathered_;
};

}  // namespace

std::optional<std::string> CanonicalJson(std::string_view text) {
  if (text.empty()) return "";
  json::basic_parser<Writer> parser(JsonOptions());
  boost::system::error_code error;
  parser.write_some(false, text.data(), text.size(), error);
  if (error || !parser.done()) return std::nullopt;
  std::string canonical = parser.handler().Take();
  return canonical == "null" ? "" : canonical;
}

json::value* UnifyKey(json::object& object, std::string_view key) {
  std::vector<std::string> variants;
  const std::string folded = FoldedKey(key);
  for (const auto& member : object)
    if (member.key() != key && FoldedKey(member.key()) == folded) variants.emplace_back(member.key());
  std::ranges::sort(variants);
  for (const std::string& variant : variants) {
    if (!object.contains(key)) object.insert_or_assign(key, json::value(object.at(variant)));
    object.erase(variant);
  }
  return object.if_contains(key);
}

bool EqualNormalized(std::string_view a, std::string_view b) {
  if (a == b) return true;
  const auto canonical = CanonicalJson(a);
  return canonical && canonical == CanonicalJson(b);
}

}  // namespace core
