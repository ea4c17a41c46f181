// Copies members between records by their lists of fields:
//
//   ClientRecord row;
//   CopyCommon(client, row);  // all that both have
//   CopyFields(PushedInboundFields(), before, inbound);  // some members of one type
#pragma once

#include "base/json/fields.h"

struct FieldPair {
  Field From;
  Field To;

  // Does nothing if the members have different types.
  void Copy(const void* from, void* to) const;
};

// Returns the pairs of fields with the same JSON key.
std::vector<FieldPair> PairFields(std::span<const Field> from, std::span<const Field> to);

template <class Record>
void CopyFields(std::span<const Field> fields, const Record& from, Record& to) {
  for (const Field& field : fields) FieldPair{field, field}.Copy(&from, &to);
}

// Copies the members that have the same JSON key and type in both records.
template <class From, class To>
void CopyCommon(const From& from, To& to) {
  static const std::vector<FieldPair> pairs = PairFields(From::Fields(), To::Fields());
  for (const FieldPair& pair : pairs) pair.Copy(&from, &to);
}
