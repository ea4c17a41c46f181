// One list of fields for each record, from which its JSON, its validation, its table and its SQL are derived:
//
//   std::span<const Field> ClientGroup::Fields() {
//     static constexpr Field fields[] = {
//         Column<&ClientGroup::Id>("id", "id"),  // the key first
//         Column<&ClientGroup::Name>("name", "name").Unique().Must("required"),
//     };
//     return fields;
//   }
//
// The list is read at run time, so another record costs next to nothing to compile.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/json/json.h"

// A pointer to a member, of any type that a field can have. An empty vector is null in JSON and in its
// column; use an optional vector where empty and absent must differ.
using Member = std::variant<std::int64_t*, std::string*, bool*, double*, std::optional<std::int64_t>*,
                            RawJson*, std::vector<std::string>*, std::vector<std::int64_t>*,
                            std::optional<std::vector<std::int64_t>>*, std::map<std::int64_t, double>*>;

enum class Index { None, Plain, Unique };

// Describes a record type, for code that documents fields instead of reading values.
struct RecordKind {
  std::span<const struct Field> (*Fields)() = nullptr;
  const void* (*Blank)() = nullptr;  // returns a default-constructed record
  bool IsList = false;
  std::string_view Name = {};  // of the type, without its namespace
};

struct Field {
  const char* Column = nullptr;  // null: not stored
  const char* Json = nullptr;  // null: never in JSON
  Member (*Of)(const void* record) = nullptr;  // write through it only if the record is not const
  ::Index Indexed = ::Index::None;
  bool OmitsEmpty = false;
  bool ShowsEmptyList = false;
  const char* Rule = nullptr;
  const char* Meaning = nullptr;

  // Set in place of `Of` for a member that is a record or a list of records; see Nested.
  void (*Write)(std::string& text, const void* record) = nullptr;
  Result<void> (*Read)(std::string_view text, void* record) = nullptr;
  RecordKind Inner = {};

 private:
  constexpr Field with(auto change) const {
    Field field = *this;
    change(field);
    return field;
  }

 public:
  constexpr Field Unique() const {
    return with([](Field& field) { field.Indexed = Index::Unique; });
  }
  constexpr Field Indexes() const {
    return with([](Field& field) { field.Indexed = Index::Plain; });
  }

  // Left out of JSON when empty, absent, zero or false.
  constexpr Field OmitEmpty() const {
    return with([](Field& field) { field.OmitsEmpty = true; });
  }

  // An empty list is written as [] instead of null.
  constexpr Field ShowEmptyList() const {
    return with([](Field& field) { field.ShowsEmptyList = true; });
  }

  // Sets the validation rule for request bodies: "required", "min=1,max=65535", "oneof=node listen custom".
  // Rules after "omitempty" are skipped for a missing or zero value.
  constexpr Field Must(const char* rule) const {
    return with([=](Field& field) { field.Rule = rule; });
  }

  // Tells what the key doesn't: the unit, what 0 or empty means, the choices. This is the one place for it,
  // which readers of the code and callers of the API see alike.
  constexpr Field Means(const char* text) const {
    return with([=](Field& field) { field.Meaning = text; });
  }
};

template <auto pointer>
struct MemberOf;
template <class Record, class T, T Record::*pointer>
struct MemberOf<pointer> {
  using Type = T;
  static Member Get(const void* record) { return &Reach(record); }
  static T& Reach(const void* record) { return static_cast<Record*>(const_cast<void*>(record))->*pointer; }
};

// Returns the fields of a record, and behind them those that a record deriving from it adds.
std::vector<Field> WithMore(std::span<const Field> fields, std::initializer_list<Field> more);

// Returns the fields. Those without a meaning take the one that the same key has among `others`.
std::vector<Field> WithMeaningsOf(std::span<const Field> others, std::span<const Field> fields);

// A field that is stored in `column` and has the key `json`.
template <auto pointer>
constexpr Field Column(const char* column, const char* json) {
  return {.Column = column, .Json = json, .Of = &MemberOf<pointer>::Get};
}

// A field that exists only in JSON, as in a request body.
template <auto pointer>
constexpr Field Key(const char* json) {
  return {.Json = json, .Of = &MemberOf<pointer>::Get};
}

// Serializes the record as a JSON object, in the order of the fields.
void AppendJson(std::string& text, std::span<const Field> fields, const void* record);

// Parses a JSON object into the record. Keys are case-insensitive and unknown keys are ignored. A member
// whose key is missing or null keeps its value. A RawJson member takes the value's bytes as they are, or the
// content of a JSON string.
Result<void> ReadJson(std::span<const Field> fields, std::string_view text, void* record);

// Reads the record from an object that is already parsed, by the rules for JSON text. An integer member also
// accepts a number such as 5.0.
Result<void> ReadJson(std::span<const Field> fields, const json::object& object, void* record);

// The names and values of an HTML form, already decoded.
using Form = std::vector<std::pair<std::string, std::string>>;

// Reads a form into the record. A list member collects every value of its name.
Result<void> ReadForm(std::span<const Field> fields, const Form& form, void* record);

// A validation failure of one field, as API callers receive it. Its rule is "required", "min", "max", "oneof"
// or "type".
struct Issue : Fault {
  std::string Message;

  static std::span<const ::Field> Fields();
};

// Validates the record against the rules set with Field::Must. Returns at most one issue for each field.
std::vector<Issue> CheckRules(std::span<const Field> fields, const void* record);

template <class Record>
RawJson ToJson(const Record& record) {
  RawJson json;
  AppendJson(json.Text, Record::Fields(), &record);
  return json;
}

template <class Record>
RawJson ToJson(const std::vector<Record>& records) {
  RawJson json{"["};
  for (const Record& record : records) {
    if (json.Text.size() > 1) json.Text += ',';
    AppendJson(json.Text, Record::Fields(), &record);
  }
  json.Text += ']';
  return json;
}

template <class Record>
Result<Record> FromJson(std::string_view text) {
  Record record;
  TRY(ReadJson(Record::Fields(), text, &record));
  return record;
}

template <class Record>
Result<Record> FromJson(const json::object& object) {
  Record record;
  TRY(ReadJson(Record::Fields(), object, &record));
  return record;
}

template <class Record>
Result<std::vector<Record>> ListFromJson(std::string_view text) {
  const std::vector<std::string_view> elements = TRY(SplitJsonArray(text));
  TRY(JsonAllowance::Take(elements.size(), sizeof(Record)));
  std::vector<Record> records;
  records.reserve(elements.size());
  for (const std::string_view element : elements) records.push_back(TRY(FromJson<Record>(element)));
  return records;
}

// "Client" for Client and for store::Client.
template <class Record>
constexpr std::string_view NameOfType() {
  std::string_view name = __PRETTY_FUNCTION__;  // "... [with Record = store::Client; ...]"
  name.remove_prefix(name.find("Record = ") + 9);
  name = name.substr(0, name.find_first_of(";]"));
  return name.substr(name.rfind(':') + 1);
}

template <class Record>
constexpr RecordKind KindOf() {
  return {.Fields = &Record::Fields,
          .Blank = []() -> const void* {
            static const Record blank{};
            return &blank;
          },
          .Name = NameOfType<Record>()};
}

// A field whose member is a record, a std::optional of one, or a std::vector of them.
template <auto pointer>
constexpr Field Nested(const char* json) {
  using M = MemberOf<pointer>;
  using T = typename M::Type;
  Field field{.Json = json};
  field.Write = [](std::string& text, const void* record) {
    const T& value = M::Reach(record);
    if constexpr (requires { value.has_value(); }) text += value ? ToJson(*value).Text : "null";
    else text += ToJson(value).Text;
  };
  field.Read = [](std::string_view text, void* record) -> Result<void> {
    T& value = M::Reach(record);
    if constexpr (requires { value.has_value(); }) value = TRY(FromJson<typename T::value_type>(text));
    else if constexpr (requires { value.push_back({}); })
      value = TRY(ListFromJson<typename T::value_type>(text));
    else TRY(ReadJson(T::Fields(), text, &value));
    return {};
  };
  if constexpr (requires { typename T::value_type; }) field.Inner = KindOf<typename T::value_type>();
  else field.Inner = KindOf<T>();
  field.Inner.IsList = requires(T value) { value.push_back({}); };
  return field;
}
