// One list of fields for each record, from which its JSON, its checks, its table and its SQL are made:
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

#include "base/json.h"

// The types that a member can have. An empty list and an absent one are both null in JSON and in its column;
// an optional list keeps the empty one apart.
using Member = std::variant<std::int64_t*, std::string*, bool*, double*, std::optional<std::int64_t>*,
                            RawJson*, std::vector<std::string>*, std::vector<std::int64_t>*,
                            std::optional<std::vector<std::int64_t>>*, std::map<std::int64_t, double>*>;

enum class Index { None, Plain, Unique };

// A kind of record, for who tells about its fields and not about values.
struct RecordKind {
  std::span<const struct Field> (*Fields)() = nullptr;
  const void* (*Blank)() = nullptr;  // a new record
  bool IsList = false;
};

struct Field {
  const char* Column = nullptr;  // null: not stored
  const char* Json = nullptr;  // null: never in JSON
  Member (*Of)(const void* record) = nullptr;  // write through it only when the record is yours to change
  ::Index Indexed = ::Index::None;
  bool OmitsEmpty = false;
  bool ShowsEmptyList = false;
  const char* Rule = nullptr;

  // For members that are records or lists of records; Of is null then.
  void (*Write)(std::string& text, const void* record) = nullptr;
  Result<void> (*Read)(std::string_view text, void* record) = nullptr;
  RecordKind Inner = {};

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

  // An empty list is [] and not null.
  constexpr Field ShowEmptyList() const {
    return with([](Field& field) { field.ShowsEmptyList = true; });
  }

  // Checked on request bodies: "required", "min=1,max=65535", "oneof=node listen custom". After "omitempty" a
  // missing or zero value passes.
  constexpr Field Must(const char* rule) const {
    return with([=](Field& field) { field.Rule = rule; });
  }

 private:
  constexpr Field with(auto change) const {
    Field field = *this;
    change(field);
    return field;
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

template <auto pointer>
constexpr Field Column(const char* column, const char* json) {
  return {.Column = column, .Json = json, .Of = &MemberOf<pointer>::Get};
}

// For what is only JSON, such as a request's body.
template <auto pointer>
constexpr Field Key(const char* json) {
  return {.Json = json, .Of = &MemberOf<pointer>::Get};
}

// Writes in the order of the fields.
void AppendJson(std::string& text, std::span<const Field> fields, const void* record);

// The letter case of keys does not matter, unknown keys are ignored, members without a key or with null keep
// their value. RawJson members take the bytes as they are, or the text of a JSON string.
Result<void> ReadJson(std::span<const Field> fields, std::string_view text, void* record);

// The same of a document that is parsed already. Whole numbers may be written with a fraction there: 5.0.
Result<void> ReadJson(std::span<const Field> fields, const json::object& object, void* record);

// A form's pairs, already decoded; lists take every pair of their name.
using Form = std::vector<std::pair<std::string, std::string>>;
Result<void> ReadForm(std::span<const Field> fields, const Form& form, void* record);

// A broken rule of a field, in the words that API callers get.
struct Issue {
  std::string Field;
  std::string Rule;  // "required", "min", "max", "oneof" or "type"
  std::string Param;
  std::string Message;

  static std::span<const ::Field> Fields();
};
// At most one for each field.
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
  std::vector<Record> records;
  for (const std::string_view element : TRY(SplitJsonArray(text)))
    records.push_back(TRY(FromJson<Record>(element)));
  return records;
}

template <class Record>
constexpr RecordKind KindOf() {
  return {.Fields = &Record::Fields, .Blank = []() -> const void* {
            static const Record blank{};
            return &blank;
          }};
}

// A member that is a record itself, a std::optional of one, or a std::vector of them.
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
