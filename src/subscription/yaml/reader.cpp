#include <map>
#include <sstream>

#include <yaml-cpp/eventhandler.h>
#include <yaml-cpp/exceptions.h>
#include <yaml-cpp/parser.h>

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "subscription/yaml/yaml.h"

namespace subscription {
namespace {

constexpr std::size_t deepest = 32;

// For all that is built, including each copy made for an anchor or an alias.
constexpr std::size_t mostValues = 500'000;
constexpr std::size_t mostBytes = 8 << 20;

// yaml-cpp queues tokens until it knows what they are part of, at up to 250 bytes for each byte of text.
constexpr std::size_t longestLookahead = 512 << 10;

constexpr std::string_view plainTag = "?";  // what yaml-cpp reports for an unquoted scalar without a tag

bool isDigit(char c) { return c >= '0' && c <= '9'; }

std::optional<json::value> parseNumber(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0o")) {
    const auto number = ParseNumber<std::int64_t>(text.substr(2), text[1] == 'x' ? 16 : 8);
    return number && text[2] != '-' ? std::optional<json::value>(*number) : std::nullopt;
  }
  const std::string_view digits = text.substr(text.starts_with('+') || text.starts_with('-'));
  if (text.starts_with('+')) text = digits;
  if (digits.empty() || !(isDigit(digits[0]) || digits[0] == '.')) return std::nullopt;
  if (digits.size() > 1 && digits[0] == '0' && isDigit(digits[1])) return std::nullopt;
  if (const auto integer = ParseInteger(text)) return json::value(*integer);
  if (std::ranges::all_of(digits, isDigit)) return std::nullopt;  // a fraction would lose digits
  if (const auto fraction = ParseNumber<double>(text)) return json::value(*fraction);
  return std::nullopt;
}

json::value typedScalar(std::string_view tag, std::string_view text) {
  if (tag != plainTag && !tag.ends_with(":int") && !tag.ends_with(":float") && !tag.ends_with(":bool"))
    return json::string(text);
  if (text == "true" || text == "True" || text == "TRUE") return true;
  if (text == "false" || text == "False" || text == "FALSE") return false;
  return parseNumber(text).value_or(json::string(text));
}

// The parser's input. Throws when the parser reads too far without reporting anything.
class Input : public std::stringbuf {
 public:
  explicit Input(std::string_view text) : std::stringbuf(std::string(text), std::ios::in) {}

  void NoteEvent() { lookahead_ = 0; }

 private:
  std::streamsize xsgetn(char* bytes, std::streamsize count) override {
    lookahead_ += count;
    if (lookahead_ > longestLookahead) throw std::length_error("one item of the document is too large");
    return std::stringbuf::xsgetn(bytes, count);
  }

  std::size_t lookahead_ = 0;
};

// Builds the value from the parser's events. Refuses by throwing, the only way to stop the parser.
class Builder : public YAML::EventHandler {
 public:
  explicit Builder(Input& input) : input_(input) {}

  json::value Document;

  void OnDocumentStart(const YAML::Mark& mark) override { mark_ = mark; }
  void OnDocumentEnd() override {}

  void OnNull(const YAML::Mark& mark, YAML::anchor_t anchor) override { scalar(mark, anchor, nullptr, 0); }

  void OnScalar(const YAML::Mark& mark, const std::string& tag, YAML::anchor_t anchor,
                const std::string& text) override {
    if (!expectsKey()) return scalar(mark, anchor, typedScalar(tag, text), text.size());
    open_.back().Merging = text == "<<" && tag == plainTag;
    scalar(mark, anchor, json::string(text), text.size());
  }

  void OnAlias(const YAML::Mark& mark, YAML::anchor_t anchor) override {
    mark_ = mark;
    const auto found = anchors_.find(anchor);
    if (found == anchors_.end()) refuse("an anchor contains itself");
    if (open_.size() + found->second.Depth > deepest) refuse("the document is nested too deeply");
    charge(found->second);
    place(found->second);
  }

  void OnSequenceStart(const YAML::Mark& mark, const std::string&, YAML::anchor_t anchor,
                       YAML::EmitterStyle::value) override {
    open(mark, anchor, json::array());
  }
  void OnSequenceEnd() override { close(); }

  void OnMapStart(const YAML::Mark& mark, const std::string&, YAML::anchor_t anchor,
                  YAML::EmitterStyle::value) override {
    open(mark, anchor, json::object());
  }
  void OnMapEnd() override { close(); }

 private:
  // A value with the cost of copying it.
  struct Node {
    json::value Value;
    std::size_t Values = 1;
    std::size_t Bytes = 0;
    std::size_t Depth = 0;
  };

  // A list or a map whose end is yet to come.
  struct Collection {
    Node Built;
    YAML::anchor_t Anchor = YAML::NullAnchor;
    std::optional<std::string> Key;  // waits for its value
    bool Merging = false;  // Key is the merge key
    json::object Merged;  // yields to the map's own members, wherever they stand
  };

  [[noreturn]] void refuse(const std::string& reason) const { throw YAML::ParserException(mark_, reason); }

  bool expectsKey() const {
    return !open_.empty() && open_.back().Built.Value.is_object() && !open_.back().Key;
  }

  void charge(const Node& node) {
    input_.NoteEvent();
    values_ += node.Values;
    bytes_ += node.Bytes;
    if (values_ > mostValues || bytes_ > mostBytes) refuse("the document is too large");
  }

  void scalar(const YAML::Mark& mark, YAML::anchor_t anchor, json::value value, std::size_t bytes) {
    mark_ = mark;
    Node node{.Value = std::move(value), .Bytes = bytes};
    charge(node);
    finish(std::move(node), anchor);
  }

  void open(const YAML::Mark& mark, YAML::anchor_t anchor, json::value empty) {
    mark_ = mark;
    if (open_.size() == deepest) refuse("the document is nested too deeply");
    open_.push_back({.Built = {.Value = std::move(empty), .Depth = 1}, .Anchor = anchor});
    charge(open_.back().Built);
  }

  void close() {
    Collection closed = std::move(open_.back());
    open_.pop_back();
    for (auto& member : closed.Merged)
      closed.Built.Value.get_object().emplace(member.key(), std::move(member.value()));
    finish(std::move(closed.Built), closed.Anchor);
  }

  void finish(Node node, YAML::anchor_t anchor) {
    if (anchor != YAML::NullAnchor) {
      charge(node);
      anchors_[anchor] = node;
    }
    place(std::move(node));
  }

  void place(Node node) {
    if (open_.empty()) {
      Document = std::move(node.Value);
      return;
    }
    Node& parent = open_.back().Built;
    parent.Values += node.Values;
    parent.Bytes += node.Bytes;
    parent.Depth = std::max(parent.Depth, node.Depth + 1);
    if (json::array* list = parent.Value.if_array()) list->push_back(std::move(node.Value));
    else if (expectsKey()) open_.back().Key = keyOf(node.Value);
    else setMember(open_.back(), std::move(node.Value));
  }

  std::string keyOf(const json::value& value) const {
    if (value.is_structured()) refuse("a key must be a scalar");
    return value.is_string() ? std::string(value.get_string()) : CompactJson(value);
  }

  void setMember(Collection& map, json::value value) const {
    const std::string key = *std::exchange(map.Key, std::nullopt);
    if (!std::exchange(map.Merging, false)) {
      if (!map.Built.Value.get_object().emplace(key, std::move(value)).second)
        refuse(fmt::format("mapping key {} is already defined", Quoted(key)));
      return;
    }
    json::array* list = value.if_array();
    for (json::value& source : list ? std::span(list->data(), list->size()) : std::span(&value, 1)) {
      if (!source.is_object()) refuse("only maps can be merged");
      for (auto& member : source.get_object()) map.Merged.emplace(member.key(), std::move(member.value()));
    }
  }

  Input& input_;
  std::vector<Collection> open_;
  std::map<YAML::anchor_t, Node> anchors_;
  std::size_t values_ = 0;
  std::size_t bytes_ = 0;
  YAML::Mark mark_;  // of the latest event
};

// yaml-cpp ends a document at the first token that doesn't fit, and takes the rest for the next document.
class RestCheck : public Builder {
 public:
  RestCheck(Input& input, std::string_view text) : Builder(input), text_(text) {}

  void OnDocumentStart(const YAML::Mark& mark) override {
    if (!text_.substr(std::min<std::size_t>(mark.pos, text_.size())).starts_with("---"))
      throw YAML::ParserException(mark, "unexpected text after the document");
  }

 private:
  std::string_view text_;
};

// yaml-cpp takes some control characters for the end of the input, or for a sign of UTF-16.
Result<void> checkCharacters(std::string_view text) {
  while (!text.empty()) {
    const unsigned char first = text[0];
    if (first < ' ' && first != '\t' && first != '\n' && first != '\r')
      return Fail("control characters are not allowed");
    const std::size_t size = CharacterSize(text);
    if (!size) return Fail("invalid UTF-8");
    text.remove_prefix(size);
  }
  return {};
}

}  // namespace

Result<json::value> ParseYaml(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  TRY(checkCharacters(text));
  try {
    Input input(text);
    std::istream stream(&input);
    YAML::Parser parser(stream);
    Builder builder(input);
    parser.HandleNextDocument(builder);
    RestCheck rest(input, text);
    parser.HandleNextDocument(rest);
    return std::move(builder.Document);
  } catch (const YAML::Exception& error) {
    return Fail("line {}, column {}: {}", error.mark.line + 1, error.mark.column + 1, error.msg);
  } catch (const std::length_error& error) {
    return Fail("{}", error.what());
  }
}

}  // namespace subscription
