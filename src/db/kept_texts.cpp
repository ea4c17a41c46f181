/*
 * Keeps long texts in memory by their MD5 hash, and writes the SQL that compares such columns, by
 * hash on PostgreSQL and by the text itself on SQLite. Both forms of Keep fill one map, limited in
 * bytes and in number. `order_` holds the same hashes as the map, and one mutex guards both.
 */
#include "db/kept_texts.h"

#include <algorithm>

#include "base/encoding/hash.h"

namespace db {
namespace {

constexpr std::size_t shortest = 16'384;
constexpr std::size_t mostBytes = 64 << 20;
constexpr std::size_t mostTexts = 256;  // each reader sends their hashes

}  // namespace

bool IsLongText(std::string_view table, std::string_view column) {
  return table == "inbounds" && column == "settings";
}

std::string ReadLongText(const std::string& column) { return fmt::format("{0} AS kept_{0}", column); }

std::string HoldsLongText(const Handle& handle, const std::string& column) {
  return (handle.IsPostgres() ? HashColumn(column) : column) + " = ?";
}

Value SameLongText(const Handle& handle, const std::string& text) {
  if (handle.IsPostgres()) return Md5Hex(text);
  // This passes the address of the text, so the caller must keep the text until the statement has
  // run.
  return &text;
}

std::string HashColumn(const std::string& column) { return column + "_hash"; }

std::string HashDefinition(const std::string& column) {
  return fmt::format("{} TEXT GENERATED ALWAYS AS (md5({})) STORED", HashColumn(column), column);
}

KeptTexts::Texts KeptTexts::All() const {
  const LockGuard lock(mutex_);
  // The copied map shares the texts, so a reader can still use one that is forgotten meanwhile.
  return texts_;
}

void KeptTexts::Keep(std::string_view hash, std::string_view text) {
  if (text.size() < shortest || text.size() > mostBytes) return;
  const LockGuard lock(mutex_);
  // A known hash moves to the end too, which marks it as just used.
  std::erase(order_, hash);
  order_.emplace_back(hash);
  if (texts_.contains(hash)) return;
  texts_.emplace(hash, std::make_shared<const std::string>(text));
  // The 257th text pushes out the one at the front. The new text stands last and fits the limit
  // alone, so it stays.
  for (bytes_ += text.size(); bytes_ > mostBytes || texts_.size() > mostTexts; order_.erase(order_.begin())) {
    const auto oldest = texts_.find(order_.front());
    bytes_ -= oldest->second->size();
    texts_.erase(oldest);
  }
}

void KeptTexts::Keep(std::string_view text) {
  if (text.size() >= shortest) Keep(Md5Hex(text), text);
}

}  // namespace db
