#include "base/json/copy_fields.h"

void FieldPair::Copy(const void* from, void* to) const {
  const Member target = To.Of(to);
  std::visit(
      [&]<class T>(const T* value) {
        if (T* const* same = std::get_if<T*>(&target)) **same = *value;
      },
      From.Of(from));
}

std::vector<FieldPair> PairFields(std::span<const Field> from, std::span<const Field> to) {
  std::vector<FieldPair> pairs;
  for (const Field& field : from)
    for (const Field& other : to)
      if (field.Json && other.Json && field.Of && other.Of && std::string_view(field.Json) == other.Json)
        pairs.push_back({field, other});
  return pairs;
}
