/*
 * Parses JSON text into Boost.JSON values, writes such values as text in several layouts, and
 * checks, splits or indents text without building values. Every function that writes a value goes
 * through `append`, which recurses by kind and hands a Layout down. Walk and IndentJson scan bytes
 * without testing for a cut-off string or bracket, so the text must have passed CheckJson first. A
 * thread-local pointer to the innermost JsonAllowance links the rest: while it is set, ParseJson
 * builds its value in limited memory and the split functions check their growing lists against it.
 */
#include "base/json/json.h"

#include <cassert>
#include <cmath>

#include <boost/container/small_vector.hpp>
#include <boost/json/basic_parser_impl.hpp>

#include "base/text/unicode.h"

namespace {

constexpr int deepest = 500;  // the library's 32 would refuse real documents

// Whether a byte needs no escaping in a JSON string.
constexpr auto plainBytes = [] {
  // Bytes from 0x80 on aren't plain either, so that `escape` sees every multi-byte character and
  // can replace invalid ones.
  std::array<bool, 256> plain{};
  for (std::size_t c = ' '; c < 0x80; ++c)
    plain[c] = c != '"' && c != '\\' && c != '<' && c != '>' && c != '&';
  return plain;
}();

bool isPlain(char c) { return plainBytes[static_cast<unsigned char>(c)]; }

// Writes the first character of `rest`, which must not be empty, and sets `taken` to the bytes it
// used up, which is at least 1 so that the caller's loop advances.
void escape(std::string& text, std::string_view rest, std::size_t& taken) {
  const char c = rest[0];
  taken = 1;
  switch (c) {
    case '"': text += "\\\""; return;
    case '\\': text += "\\\\"; return;
    case '\n': text += "\\n"; return;
    case '\r': text += "\\r"; return;
    case '\t': text += "\\t"; return;
    case '\b': text += "\\b"; return;
    case '\f': text += "\\f"; return;
    default: break;
  }
  if (static_cast<unsigned char>(c) < 0x80) {
    text += fmt::format("\\u{:04x}", c);
    return;
  }
  // A length of 0 means no valid character starts here. U+FFFD then stands for this one byte, and
  // the next byte is tried afresh.
  const std::size_t length = CharacterSize(rest);
  if (!length) {
    text += "\xEF\xBF\xBD";
    return;
  }
  taken = length;
  const std::string_view sequence = rest.substr(0, length);
  // U+2028 and U+2029 are legal in JSON strings, but older JavaScript takes them for line ends
  // inside a literal.
  if (sequence == "\xE2\x80\xA8") text += "\\u2028";
  else if (sequence == "\xE2\x80\xA9") text += "\\u2029";
  else text += sequence;
}

// NaN and the infinities have no form in JSON and become null. Whole numbers below 1e18 fit an
// int64, so the cast is defined and 5.0 gives 5. Those below 1e21 are still written digit by
// digit, and from there on the shortest form is used, as in 1e+21.
void appendNumber(std::string& text, double number) {
  if (!std::isfinite(number)) text += "null";
  else if (number == std::trunc(number) && std::abs(number) < 1e18)
    text += std::to_string(static_cast<std::int64_t>(number));
  else if (number == std::trunc(number) && std::abs(number) < 1e21) text += fmt::format("{:.0f}", number);
  else fmt::format_to(std::back_inserter(text), "{}", number);
}

// How a value is laid out, for `append`, which writes all forms of JSON.
struct Layout {
  bool Sorted = false;
  int Indent = -1;  // the depth, or -1 for one line

  // The -1 must stay as it is: adding 1 would give 0, and nested values would start to break
  // lines.
  Layout Inner() const { return {Sorted, Indent < 0 ? -1 : Indent + 1}; }
};

void append(std::string& text, const json::value& value, Layout form);

void breakLine(std::string& text, Layout form) {
  if (form.Indent < 0) return;
  text += '\n';
  text.append(2 * static_cast<std::size_t>(form.Indent), ' ');
}

void appendMember(std::string& text, const json::key_value_pair& member, Layout form) {
  AppendJsonString(text, member.key());
  text += form.Indent < 0 ? ":" : ": ";
  append(text, member.value(), form);
}

void appendObject(std::string& text, const json::object& object, Layout form) {
  if (object.empty()) {
    text += "{}";
    return;
  }
  text += '{';
  // `text` may already hold other output, so a comma is due once it has grown past this point, not
  // once it is non-empty.
  const std::size_t start = text.size();
  const auto next = [&](const json::key_value_pair& member) {
    if (text.size() > start) text += ',';
    breakLine(text, form.Inner());
    appendMember(text, member, form.Inner());
  };
  if (!form.Sorted) {
    for (const auto& member : object) next(member);
  } else {
    // Sorts pointers, since the object is const and its members needn't be copied. Keys compare by
    // byte value, and a list already in order skips the sort.
    boost::container::small_vector<const json::key_value_pair*, 40> sorted;
    for (const auto& member : object) sorted.push_back(&member);
    const auto key = [](const json::key_value_pair* member) { return std::string_view(member->key()); };
    if (!std::ranges::is_sorted(sorted, {}, key)) std::ranges::sort(sorted, {}, key);
    for (const auto* member : sorted) next(*member);
  }
  breakLine(text, form);
  text += '}';
}

void appendArray(std::string& text, const json::array& array, Layout form) {
  if (array.empty()) {
    text += "[]";
    return;
  }
  text += '[';
  // Base of the estimate made at element 100. If the first 100 elements took 2000 bytes, an array
  // of 10000 reserves 20 * 10000 / 8 * 9 = 225000 bytes from here, an eighth more than expected.
  const std::size_t start = text.size();
  for (std::size_t i = 0; i < array.size(); ++i) {
    if (i) text += ',';
    // The elements of a long list have about the same length. Growing a text of megabytes would copy it, and
    // touch twice the memory.
    if (i == 100) text.reserve(start + (text.size() - start) / i * array.size() / 8 * 9);
    breakLine(text, form.Inner());
    append(text, array[i], form.Inner());
  }
  breakLine(text, form);
  text += ']';
}

// Integers have cases of their own because a double would round them above 2^53.
void append(std::string& text, const json::value& value, Layout form) {
  switch (value.kind()) {
    case json::kind::object: return appendObject(text, value.get_object(), form);
    case json::kind::array: return appendArray(text, value.get_array(), form);
    case json::kind::string: return AppendJsonString(text, value.get_string());
    case json::kind::int64: text += std::to_string(value.get_int64()); return;
    case json::kind::uint64: text += std::to_string(value.get_uint64()); return;
    case json::kind::double_: return appendNumber(text, value.get_double());
    case json::kind::bool_: text += value.get_bool() ? "true" : "false"; return;
    case json::kind::null: text += "null"; return;
  }
}

// The innermost allowance of this thread, or null for no limit.
thread_local JsonAllowance* allowance = nullptr;

// Values may outlive the allowance, and be destroyed on another thread.
class LimitedMemory final : public json::memory_resource {
 public:
  explicit LimitedMemory(std::size_t most) : most_(most) {}

 private:
  void* do_allocate(std::size_t size, std::size_t) override {
    if ((used_ += size) > most_) throw std::bad_alloc();
    return ::operator new(size);
  }
  // Giving the size back means that the limit applies to what is held at one time. Buffers that
  // the parser has outgrown don't count.
  void do_deallocate(void* memory, std::size_t size, std::size_t) override {
    used_ -= size;
    ::operator delete(memory);
  }
  // Memory must return to the resource that counted it, so no two of them are interchangeable.
  bool do_is_equal(const json::memory_resource& other) const noexcept override { return this == &other; }

  const std::size_t most_;
  std::atomic<std::size_t> used_ = 0;
};

// The returned value shares ownership of the limited memory, which therefore lives as long as the
// value. Running out ends as an error code instead of an exception.
json::value parseWithin(std::size_t most, std::string_view text, boost::system::error_code& error) try {
  const auto memory = json::make_shared_resource<LimitedMemory>(most);
  json::parser parser(memory, JsonOptions());
  // The constructor's argument serves the parser's temporary storage. This call makes the value
  // itself use the limited memory too.
  parser.reset(memory);
  parser.write(text, error);
  return error ? json::value() : parser.release();
} catch (const std::bad_alloc&) {
  error = make_error_code(boost::system::errc::not_enough_memory);
  return {};
}

// A parser handler that discards everything, for validation only.
struct Ignore {
  // As a size_t, -1 is the largest value, so sizes are unlimited. Every handler returns true to go
  // on and sets no code, so errors come from the parser alone.
  static constexpr std::size_t max_object_size = -1;
  static constexpr std::size_t max_array_size = -1;
  static constexpr std::size_t max_key_size = -1;
  static constexpr std::size_t max_string_size = -1;
  using Code = boost::system::error_code;

  bool on_document_begin(Code&) { return true; }
  bool on_document_end(Code&) { return true; }
  bool on_object_begin(Code&) { return true; }
  bool on_object_end(std::size_t, Code&) { return true; }
  bool on_array_begin(Code&) { return true; }
  bool on_array_end(std::size_t, Code&) { return true; }
  bool on_key_part(json::string_view, std::size_t, Code&) { return true; }
  bool on_key(json::string_view, std::size_t, Code&) { return true; }
  bool on_string_part(json::string_view, std::size_t, Code&) { return true; }
  bool on_string(json::string_view, std::size_t, Code&) { return true; }
  bool on_number_part(json::string_view, Code&) { return true; }
  bool on_int64(std::int64_t, json::string_view, Code&) { return true; }
  bool on_uint64(std::uint64_t, json::string_view, Code&) { return true; }
  bool on_double(double, json::string_view, Code&) { return true; }
  bool on_bool(bool, Code&) { return true; }
  bool on_null(Code&) { return true; }
  bool on_comment_part(json::string_view, Code&) { return true; }
  bool on_comment(json::string_view, Code&) { return true; }
};

Error faultAt(std::string_view text, std::size_t place, const boost::system::error_code& error) {
  const std::string_view before = text.substr(0, place);
  const auto line = 1 + std::ranges::count(before, '\n');
  const std::size_t column = place - (before.rfind('\n') + 1) + 1;
  return {fmt::format("line {}, column {}: {}", line, column, error.message()), {}};
}

// Walks through a text that is known to be JSON.
class Walk {
 public:
  explicit Walk(std::string_view text) : text_(text) {}

  // Returns the first byte of the next token without passing it, or '\0' at the end. Commas and
  // colons are skipped like blanks, because in valid JSON the order of tokens says enough.
  char Next() {
    while (at_ < text_.size() && (text_[at_] == ' ' || text_[at_] == '\n' || text_[at_] == '\t' ||
                                  text_[at_] == '\r' || text_[at_] == ',' || text_[at_] == ':'))
      ++at_;
    return at_ < text_.size() ? text_[at_] : '\0';
  }
  void Step() { ++at_; }

  // Passes one whole value and returns its bytes. One depth serves both kinds of brackets, and
  // strings are skipped whole: in [1,{"a":"]"}] the quoted bracket doesn't count, and the loop
  // ends when the last one brings the depth back to 0.
  std::string_view Value() {
    Next();
    const std::size_t start = at_;
    int depth = 0;
    do {
      const char c = text_[at_];
      if (c == '"') {
        skipString();
      } else if (c == '{' || c == '[') {
        ++depth, ++at_;
      } else if (c == '}' || c == ']') {
        --depth, ++at_;
      } else if (depth) {
        ++at_;
      } else {
        // A number, true, false or null outside any bracket ends at a delimiter or at the end of
        // the text.
        while (at_ < text_.size() &&
               std::string_view(",]} \n\r\t").find(text_[at_]) == std::string_view::npos)
          ++at_;
      }
    } while (depth);
    return text_.substr(start, at_ - start);
  }

 private:
  void skipString() {
    // A backslash takes the next byte with it, so an escaped quote doesn't end the string.
    for (++at_; text_[at_] != '"'; ++at_)
      if (text_[at_] == '\\') ++at_;
    ++at_;
  }

  std::string_view text_;
  std::size_t at_ = 0;
};

std::string keyOf(std::string_view quoted) {
  const std::string_view inner = quoted.substr(1, quoted.size() - 2);
  if (inner.find('\\') == inner.npos) return std::string(inner);
  return std::string(json::parse(quoted, {}, JsonOptions()).get_string());
}

double numberOf(const json::value& value) {
  return value.is_double()  ? value.get_double()
         : value.is_int64() ? static_cast<double>(value.get_int64())
                            : static_cast<double>(value.get_uint64());
}

}  // namespace

// A nested allowance grants no more than the outer one has left: 1000 inside 300 gives 300.
// `left_` must stay declared before `outer_`, because it reads the old `allowance` before the
// exchange replaces it.
JsonAllowance::JsonAllowance(std::size_t bytes)
    : left_(allowance ? std::min(bytes, allowance->left_) : bytes), outer_(std::exchange(allowance, this)) {}

// Nested allowances must end in reverse order, on the thread that made them, or the pointer would
// be restored wrongly.
JsonAllowance::~JsonAllowance() { allowance = outer_; }

// Divides because count * elementSize could overflow. With 100 bytes left and elements of 24, 100
// / 24 = 4, so 4 pass and 5 fail. `elementSize` must not be 0.
Result<void> JsonAllowance::Check(std::size_t count, std::size_t elementSize) {
  if (!allowance || count <= allowance->left_ / elementSize) return {};
  return Fail("the JSON would take too much memory");
}

Result<void> JsonAllowance::Take(std::size_t count, std::size_t elementSize) {
  TRY(Check(count, elementSize));
  // Can't fall below zero after the check: 4 elements of 24 bytes leave 4 of 100.
  if (allowance) allowance->left_ -= count * elementSize;
  return {};
}

// Shared by ParseJson, CheckJson and keyOf, so that a text accepted by one isn't refused by
// another over depth or UTF-8.
json::parse_options JsonOptions() {
  json::parse_options options;
  options.max_depth = deepest;
  options.allow_invalid_utf8 = true;  // stored texts may hold it; writing replaces it
  return options;
}

// Under an allowance `memory` is ignored, and the value lives in the limited memory instead.
Result<json::value> ParseJson(std::string_view text, json::storage_ptr memory) {
  boost::system::error_code error;
  json::value value = allowance ? parseWithin(allowance->left_, text, error)
                                : json::parse(text, error, std::move(memory), JsonOptions());
  if (!error) return value;
  TRY(CheckJson(text));  // its error has the position
  return Fail("the JSON would take too much memory");
}

Result<json::object> ParseJsonObject(std::string_view text, json::storage_ptr memory) {
  json::value value = TRY(ParseJson(text, std::move(memory)));
  if (!value.is_object()) return Fail("not a JSON object");
  return std::move(value.get_object());
}

Result<void> CheckJson(std::string_view text) {
  json::basic_parser<Ignore> parser(JsonOptions());
  boost::system::error_code error;
  // The false says that no more text follows, so a value cut short is an error. The parser stops
  // after the first value, which is why the next line looks for anything but white space behind
  // it.
  const std::size_t read = parser.write_some(false, text.data(), text.size(), error);
  if (!error && text.find_first_not_of(" \t\r\n", read) != text.npos) error = json::error::extra_data;
  if (error) return tl::unexpected(faultAt(text, read, error));
  return {};
}

void AppendJsonString(std::string& text, std::string_view value) {
  text += '"';
  while (!value.empty()) {
    std::size_t plain = 0;
    while (plain < value.size() && isPlain(value[plain])) ++plain;
    text += value.substr(0, plain);
    value.remove_prefix(plain);
    // `escape` reads the first byte, so it must not get an empty rest.
    if (value.empty()) break;
    std::size_t taken = 0;
    escape(text, value, taken);
    value.remove_prefix(taken);
  }
  text += '"';
}

void AppendJson(std::string& text, const json::value& value) { append(text, value, {}); }

std::string CompactJson(const json::value& value) {
  std::string text;
  append(text, value, {});
  return text;
}

std::string SortedJson(const json::value& value) {
  std::string text;
  append(text, value, {.Sorted = true});
  return text;
}

std::string WrittenJson(const json::value& value) {
  std::string text;
  append(text, value, {.Sorted = true, .Indent = 0});
  return text;
}

// Works on the bytes, so numbers and escapes stay as written. {"a":[]} becomes three lines: the
// brace, "a": [] behind two spaces, and the closing brace.
std::string IndentJson(std::string_view text) {
  assert(CheckJson(text));
  std::string lines;
  lines.reserve(text.size() * 3 / 2);
  Layout form{.Indent = 0};
  const auto isBlank = [](char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; };
  // Tells whether the last byte written opened a bracket that is still empty. A string can't be
  // mistaken for one, since it ends in a quote.
  const auto isOpen = [&] { return !lines.empty() && (lines.back() == '{' || lines.back() == '['); };
  for (std::size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (isBlank(c)) continue;
    if (c == '}' || c == ']') {
      // Lowered before the line break, so that the closing bracket aligns with the line that
      // opened it. An empty pair stays together as {} or [].
      --form.Indent;
      if (!isOpen()) breakLine(lines, form);
    } else if (isOpen()) {
      breakLine(lines, form);
    }
    if (c == '{' || c == '[') ++form.Indent;
    if (c == '"') {
      const std::size_t start = at;
      for (++at; text[at] != '"'; ++at)
        if (text[at] == '\\') ++at;
      // `at` is on the closing quote here, and the outer loop steps over it.
      lines += text.substr(start, at + 1 - start);
      continue;
    }
    lines += c;
    if (c == ',') breakLine(lines, form);
    if (c == ':') lines += ' ';
  }
  return lines;
}

// Keeps duplicate keys, in the order of the text. The values are views, so the text must outlive
// them.
Result<std::vector<RawMember>> SplitJsonObject(std::string_view text) {
  TRY(CheckJson(text));
  Walk walk(text);
  if (walk.Next() != '{') return Fail("not a JSON object");
  std::vector<RawMember> members;
  for (walk.Step(); walk.Next() != '}';) {
    TRY(JsonAllowance::Check(members.size(), sizeof(RawMember)));
    // The key has to be taken in a statement before the value, because each call moves the walk
    // on.
    std::string key = keyOf(walk.Value());
    members.push_back({std::move(key), walk.Value()});
  }
  return members;
}

// Nested values stay whole: [1,[2,3]] gives 1 and [2,3].
Result<std::vector<std::string_view>> SplitJsonArray(std::string_view text) {
  TRY(CheckJson(text));
  Walk walk(text);
  if (walk.Next() != '[') return Fail("not a JSON array");
  std::vector<std::string_view> elements;
  for (walk.Step(); walk.Next() != ']';) {
    TRY(JsonAllowance::Check(elements.size(), sizeof(std::string_view)));
    elements.push_back(walk.Value());
  }
  return elements;
}

bool EqualJson(const json::value& a, const json::value& b) {
  // Numbers come before the test of kinds, since 5 and 5.0 differ in kind. Two integers are
  // compared as integers, because doubles would make neighbours above 2^53 equal.
  if (a.is_number() && b.is_number())
    return a.is_double() || b.is_double() ? numberOf(a) == numberOf(b) : a == b;
  if (a.kind() != b.kind()) return false;
  if (const auto* object = a.if_object()) {
    const auto& other = b.get_object();
    // Keys are unique within an object, so equal sizes and a match for each member of one side
    // prove both sides equal.
    return object->size() == other.size() && std::ranges::all_of(*object, [&](const auto& member) {
             const json::value* same = other.if_contains(member.key());
             return same && EqualJson(member.value(), *same);
           });
  }
  if (const auto* array = a.if_array()) return std::ranges::equal(*array, b.get_array(), EqualJson);
  return a == b;
}
