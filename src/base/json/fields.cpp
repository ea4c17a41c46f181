#include "base/json/fields.h"

#include <cmath>

#include "base/text/text.h"
#include "base/text/unicode.h"

namespace {

std::string_view strip(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const auto first = text.find_first_not_of(blanks);
  return first == text.npos ? std::string_view()
                            : text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

template <class Number>
bool parseNumber(std::string_view text, Number& number) {
  const auto read = ParseNumber<Number>(text);
  if (read) number = *read;
  return read.has_value();
}

// Writing ---------------------------------------------------------------------------------------------------

void write(std::string& text, std::int64_t value) { fmt::format_to(std::back_inserter(text), "{}", value); }
void write(std::string& text, bool value) { text += value ? "true" : "false"; }
void write(std::string& text, double value) { AppendJson(text, json::value(value)); }
void write(std::string& text, const std::string& value) { AppendJsonString(text, value); }
void write(std::string& text, const RawJson& value) {
  if (strip(value.Text).empty()) text += "null";
  else if (CheckJson(value.Text)) text += value.Text;
  else AppendJsonString(text, value.Text);  // invalid JSON must not corrupt the whole document
}
template <class T>
void write(std::string& text, const std::optional<T>& value) {
  if (value) write(text, *value);
  else text += "null";
}
template <class T>
void writeList(std::string& text, const std::vector<T>& list) {
  text += '[';
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (i) text += ',';
    write(text, list[i]);
  }
  text += ']';
}
template <class T>
void write(std::string& text, const std::vector<T>& list) {
  if (list.empty()) text += "null";
  else writeList(text, list);
}
void write(std::string& text, const std::optional<std::vector<std::int64_t>>& list) {
  if (list) writeList(text, *list);
  else text += "null";
}
void write(std::string& text, const std::map<std::int64_t, double>& map) {
  if (map.empty()) {
    text += "null";
    return;
  }
  char separator = '{';
  for (const auto& [key, value] : map) {
    fmt::format_to(std::back_inserter(text), "{}\"{}\":", std::exchange(separator, ','), key);
    write(text, value);
  }
  text += '}';
}

template <class T>
bool isEmpty(const T& value) {
  if constexpr (requires { value->empty(); }) return !value || value->empty();
  else if constexpr (requires { value.has_value(); }) return !value;
  else if constexpr (requires { value.empty(); }) return value.empty();
  else if constexpr (std::is_same_v<T, RawJson>) return value.Text.empty();
  else return value == T();
}

// Reading ---------------------------------------------------------------------------------------------------

bool read(std::string_view text, std::int64_t& value) { return parseNumber(text, value); }
bool read(std::string_view text, double& value) { return parseNumber(text, value); }
bool read(std::string_view text, bool& value) {
  value = text == "true";
  return value || text == "false";
}
bool read(std::string_view text, std::string& value) {
  if (!text.starts_with('"')) return false;
  const std::string_view inner = text.substr(1, text.size() - 2);
  if (inner.find('\\') == inner.npos) {
    value = inner;
    return true;
  }
  // No JsonAllowance, as a text is no longer than its JSON.
  boost::system::error_code error;
  const json::value parsed = json::parse(text, error, {}, JsonOptions());
  if (!error) value = std::string_view(parsed.get_string());
  return !error;
}
bool read(std::string_view text, RawJson& value) {
  if (text.starts_with('"')) return read(text, value.Text);
  value.Text = text;
  return true;
}
template <class T>
bool read(std::string_view text, std::vector<T>& list) {
  const auto elements = SplitJsonArray(text);
  list.clear();
  if (!elements || !JsonAllowance::Take(elements->size(), sizeof(T))) return false;
  return std::ranges::all_of(*elements,
                             [&](std::string_view element) { return read(element, list.emplace_back()); });
}
template <class T>
bool read(std::string_view text, std::optional<T>& value) {
  return read(text, value.emplace());
}
bool read(std::string_view text, std::map<std::int64_t, double>& map) {
  const auto members = SplitJsonObject(text);
  map.clear();
  return members && std::ranges::all_of(*members, [&](const RawMember& member) {
           std::int64_t key = 0;
           return parseNumber(std::string_view(member.Key), key) && read(member.Value, map[key]);
         });
}

// Reading what is parsed already ----------------------------------------------------------------------------

bool take(const json::value& from, std::int64_t& value) {
  constexpr double largestExact = 1LL << 53;
  if (const double* number = from.if_double()) {
    if (*number != std::trunc(*number) || std::abs(*number) > largestExact) return false;
    value = static_cast<std::int64_t>(*number);
    return true;
  }
  if (!from.is_int64()) return false;
  value = from.get_int64();
  return true;
}
bool take(const json::value& from, double& value) {
  if (!from.is_number()) return false;
  value = from.to_number<double>();
  return true;
}
bool take(const json::value& from, bool& value) {
  if (!from.is_bool()) return false;
  value = from.get_bool();
  return true;
}
bool take(const json::value& from, std::string& value) {
  if (!from.is_string()) return false;
  value = std::string_view(from.get_string());
  return true;
}
template <class T>
bool take(const json::value& from, std::vector<T>& list) {
  list.clear();
  return from.is_array() && std::ranges::all_of(from.get_array(), [&](const json::value& element) {
           return take(element, list.emplace_back());
         });
}
template <class T>
bool take(const json::value& from, std::optional<T>& value) {
  return take(from, value.emplace());
}
template <class T>
bool take(const json::value& from, T& value) {  // the fallback for rare types
  return read(CompactJson(from), value);
}

tl::unexpected<Error> misfit(const Field& field) {
  return FailAt({field.Json, "type"}, "{} has a value of the wrong type", field.Json);
}

Result<void> readNested(const Field& field, std::string_view text, void* record) {
  return Blame({field.Json, "type"}, field.Read(text, record));
}

Result<void> readMember(const Field& field, std::string_view text, void* record) {
  if (field.Read) return readNested(field, text, record);
  const bool fits = std::visit([&](auto* member) { return read(text, *member); }, field.Of(record));
  if (!fits) return misfit(field);
  return {};
}

Result<void> readMember(const Field& field, const json::value& value, void* record) {
  if (field.Read) return readNested(field, CompactJson(value), record);
  const bool fits = std::visit([&](auto* member) { return take(value, *member); }, field.Of(record));
  if (!fits) return misfit(field);
  return {};
}

// Records write their members in the order of their fields, so the next one is looked at first.
const Field* findField(std::span<const Field> fields, std::string_view key, std::size_t& next) {
  for (std::size_t step = 0; step < fields.size(); ++step) {
    const std::size_t i = (next + step) % fields.size();
    if (!fields[i].Json || !EqualIgnoringCase(fields[i].Json, key)) continue;
    next = i + 1;
    return &fields[i];
  }
  return nullptr;
}

// Forms -----------------------------------------------------------------------------------------------------

bool readPlain(const std::string& text, std::int64_t& value) { return parseNumber(strip(text), value); }
bool readPlain(const std::string& text, double& value) {
  return parseNumber(strip(text), value) && std::isfinite(value);
}
bool readPlain(const std::string& text, std::string& value) {
  value = text;
  return true;
}
bool readPlain(const std::string& text, RawJson& value) {
  value.Text = text;
  return true;
}
bool readPlain(const std::string& text, bool& value) {
  constexpr std::string_view yes[] = {"1", "t", "T", "true", "TRUE", "True", "on"};
  constexpr std::string_view no[] = {"0", "f", "F", "false", "FALSE", "False", "off", ""};
  value = std::ranges::find(yes, text) != std::end(yes);
  return value || std::ranges::find(no, text) != std::end(no);
}
template <class T>
bool readPlain(const std::string& text, std::vector<T>& list) {
  if (text.starts_with('[')) return read(text, list);
  return readPlain(text, list.emplace_back());
}
template <class T>
bool readPlain(const std::string& text, std::optional<T>& value) {
  return text.empty() || readPlain(text, value ? *value : value.emplace());
}
bool readPlain(const std::string& text, std::map<std::int64_t, double>& map) {
  return text.empty() || read(text, map);
}

// Rules -----------------------------------------------------------------------------------------------------

std::string breach(std::string_view name, std::string_view parameter, const Member& member) {
  const bool empty = std::visit([](const auto* value) { return isEmpty(*value); }, member);
  if (name == "required") return empty ? "is required" : "";
  const auto* text = std::get_if<std::string*>(&member);
  if (name == "oneof") {
    for (const std::string& choice : Split(parameter, ' '))
      if (text && **text == choice) return "";
    return fmt::format("must be one of: {}", parameter);
  }
  std::int64_t bound = 0;
  parseNumber(parameter, bound);
  std::optional<std::int64_t> number;
  if (const auto* plain = std::get_if<std::int64_t*>(&member)) number = **plain;
  if (const auto* optional = std::get_if<std::optional<std::int64_t>*>(&member)) number = **optional;
  if (number && name == "min" && *number < bound) return fmt::format("must be at least {}", bound);
  if (number && name == "max" && *number > bound) return fmt::format("must be at most {}", bound);
  if (text && name == "max" && CountCharacters(**text) > bound)
    return fmt::format("must be at most {} characters long", bound);
  return "";
}

}  // namespace

// The fields of a base work on the derived record too, because it lies at offset 0.
std::vector<Field> WithMore(std::span<const Field> fields, std::initializer_list<Field> more) {
  std::vector<Field> all(fields.begin(), fields.end());
  all.insert(all.end(), more);
  return all;
}

std::vector<Field> WithMeaningsOf(std::span<const Field> others, std::span<const Field> fields) {
  std::vector<Field> told(fields.begin(), fields.end());
  for (Field& field : told) {
    const auto same = std::ranges::find_if(others, [&](const Field& other) {
      return other.Json && field.Json && std::string_view(other.Json) == field.Json;
    });
    if (!field.Meaning && same != others.end()) field.Meaning = same->Meaning;
  }
  return told;
}

void AppendJson(std::string& text, std::span<const Field> fields, const void* record) {
  text += '{';
  const std::size_t start = text.size();
  for (const Field& field : fields) {
    if (!field.Json) continue;
    const std::size_t before = text.size();
    if (before > start) text += ',';
    text += '"';
    text += field.Json;
    text += "\":";
    const std::size_t value = text.size();
    bool empty = false;
    if (field.Write) {
      field.Write(text, record);
      const std::string_view written = std::string_view(text).substr(value);
      empty = written == "null" || written == "[]" || written == "{}";
    } else {
      const Member member = field.Of(record);
      std::visit([&](const auto* member) { write(text, *member); }, member);
      if (field.OmitsEmpty || field.ShowsEmptyList)
        empty = std::visit([](const auto* member) { return isEmpty(*member); }, member);
      if (empty && field.ShowsEmptyList) text.replace(value, text.npos, "[]");
    }
    if (field.OmitsEmpty && empty) text.resize(before);
  }
  text += '}';
}

Result<void> ReadJson(std::span<const Field> fields, std::string_view text, void* record) {
  std::size_t next = 0;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    const Field* field = findField(fields, member.Key, next);
    if (field && member.Value != "null") TRY(readMember(*field, member.Value, record));
  }
  return {};
}

Result<void> ReadJson(std::span<const Field> fields, const json::object& object, void* record) {
  std::size_t next = 0;
  for (const json::key_value_pair& member : object) {
    const Field* field = findField(fields, member.key(), next);
    if (field && !member.value().is_null()) TRY(readMember(*field, member.value(), record));
  }
  return {};
}

Result<void> ReadForm(std::span<const Field> fields, const Form& form, void* record) {
  std::size_t next = 0;
  for (const auto& [key, text] : form) {
    const Field* field = findField(fields, key, next);
    if (!field) continue;
    if (field->Read) {
      if (!text.empty()) TRY(readNested(*field, text, record));
      continue;
    }
    const bool fits =
        std::visit([&text = text](auto* member) { return readPlain(text, *member); }, field->Of(record));
    if (!fits) return misfit(*field);
  }
  return {};
}

std::vector<Issue> CheckRules(std::span<const Field> fields, const void* record) {
  std::vector<Issue> issues;
  for (const Field& field : fields) {
    if (!field.Rule || !field.Of) continue;
    const Member member = field.Of(record);
    for (const std::string& rule : Split(field.Rule, ',')) {
      const std::size_t equals = std::min(rule.find('='), rule.size());
      const std::string name = rule.substr(0, equals);
      if (name == "omitempty") {
        if (std::visit([](const auto* value) { return isEmpty(*value); }, member)) break;
        continue;
      }
      const std::string parameter = equals < rule.size() ? rule.substr(equals + 1) : "";
      const std::string fault = breach(name, parameter, member);
      if (fault.empty()) continue;
      issues.push_back({{field.Json, name, parameter}, fmt::format("{} {}", field.Json, fault)});
      break;
    }
  }
  return issues;
}

// Programs go by the rule, so there always is one.
std::span<const Field> Fault::Fields() {
  static constexpr ::Field rule = [] {
    ::Field field = Key<&Fault::Rule>("rule").Means("which rule it breaks, such as taken, format or unknown");
    field.Write = [](std::string& text, const void* record) {
      const std::string& rule = static_cast<const Fault*>(record)->Rule;
      AppendJsonString(text, rule.empty() ? "invalid" : rule);
    };
    return field;
  }();
  static constexpr ::Field fields[] = {
      Key<&Fault::Field>("field"),
      rule,
      Key<&Fault::Param>("param").OmitEmpty().Means("a detail of the rule, such as who has taken the value"),
  };
  return fields;
}

std::span<const Field> Issue::Fields() {
  static constexpr ::Field fields[] = {
      Key<&Issue::Field>("field"),
      Key<&Issue::Rule>("rule"),
      Key<&Issue::Param>("param").OmitEmpty(),
      Key<&Issue::Message>("message"),
  };
  return fields;
}
