/*
 * Turns a search text into a SQL condition and the pattern to bind to it. ASCII text goes to LIKE,
 * unless similar letters count too. Other text is spelled letter by letter as bracket sets, for
 * GLOB on SQLite or a regular expression on PostgreSQL. The constructor fills `Pattern` and the
 * two halves that In puts around a column, so a pattern fits only the condition of its own object.
 * PlainLetters uses the same groups of letters to reduce a text instead.
 */
#include "db/ignoring_case.h"

#include "base/text/text.h"
#include "base/text/unicode.h"

namespace db {
namespace {

// Small letters that are taken for each other, the plainest first.
constexpr std::string_view alike[] = {
    "aàáâãäåāăąǎạảấầẩẫậắằẳẵặ",
    "cçćčĉċ",
    "dđďð",
    "eèéêëēĕėęěẹẻẽếềểễệ",
    "gğģĝġ",
    "iıìíîïĩīĭįịỉ",
    "kķ",
    "lłĺļľ",
    "nñńņň",
    "oòóôõöøōŏőơọỏốồổỗộớờởỡợ",
    "rŕŗř",
    "sśŝşšș",
    "tţťț",
    "uùúûüũūŭůűųưụủứừửữự",
    "wŵ",
    "yýÿŷỳỵỷỹ",
    "zźżž",
    "её",
    "гґ",
    "ий",
    "اأإآ",
    "یيىئ",
    "کك",
    "هةۀ",
    "وؤ",
    "0٠۰",
    "1١۱",
    "2٢۲",
    "3٣۳",
    "4٤۴",
    "5٥۵",
    "6٦۶",
    "7٧۷",
    "8٨۸",
    "9٩۹",
};

// Returns the letters that are taken for a small one, or just that.
std::string_view thoseLike(std::string_view small) {
  const auto* found =
      std::ranges::find_if(alike, [&](std::string_view group) { return group.contains(small); });
  // The view points into the table or into the argument, so the argument must outlive it.
  return found == std::end(alike) ? small : *found;
}

bool isAscii(char c) { return static_cast<unsigned char>(c) < 0x80; }

std::string likePattern(std::string_view text) {
  std::string pattern;
  for (const char c : LowerAscii(text)) {
    // The backslash is the ESCAPE character of the condition, so it needs one itself: "5%_"
    // becomes "5\%\_".
    if (c == '\\' || c == '%' || c == '_') pattern += '\\';
    pattern += c;
  }
  return pattern;
}

std::string quotedInGlob(char c) {
  // GLOB has no escape character, but a set of one matches literally: "*" becomes "[*]".
  return c == '*' || c == '?' || c == '[' ? fmt::format("[{}]", c) : std::string(1, c);
}

std::string quotedInRegex(char c) {
  // A backslash before a digit could mean a back reference, so digits stay bare. ASCII letters
  // don't get here, as lettersOf writes them as sets.
  const bool isWord = !isAscii(c) || (c >= '0' && c <= '9');
  return isWord ? std::string(1, c) : std::string{'\\', c};
}

// Writes each letter as the set of its capital, its small letter and maybe those like it. GLOB and regular
// expressions spell such sets in the same way.
std::string lettersOf(std::string_view text, IgnoringCase::Extent extent, std::string (*quoted)(char)) {
  std::string pattern;
  while (!text.empty()) {
    const std::string_view character = TakeCharacter(text);
    const std::string letter = LowerUnicode(character);
    const std::string small(extent == IgnoringCase::Alike ? thoseLike(letter) : letter);
    const std::string capital = UpperUnicode(small);
    // A character without another case or similar letters needs no set. With Part, "é." becomes
    // "[ééÉ]" and a quoted dot.
    if (small != capital || small != letter)
      pattern.append("[").append(character).append(small).append(capital).append("]");
    else if (character.size() > 1) pattern += character;
    else pattern += quoted(character[0]);
  }
  return pattern;
}

}  // namespace

IgnoringCase::IgnoringCase(const Handle& handle, std::string_view text, Extent extent) {
  const auto part = [&](const std::string& pattern, const char* any) {
    return extent == Whole ? pattern : any + pattern + any;
  };
  if (extent != Alike && std::ranges::all_of(text, isAscii)) {  // LIKE is several times as fast
    Pattern = part(likePattern(text), "%");
    // SQLite's LIKE ignores the case of ASCII by itself; PostgreSQL's doesn't, so the column is
    // lowered like the pattern. With the collation "C", "I" becomes "i" even under a Turkish
    // locale.
    if (handle.IsPostgres()) opening_ = "LOWER((", closing_ = ") COLLATE \"C\")";
    closing_ += " LIKE ? ESCAPE '\\'";
  } else if (handle.IsPostgres()) {
    Pattern = lettersOf(text, extent, quotedInRegex);
    // A regular expression matches anywhere in the column, so Whole needs anchors. GLOB must match
    // the whole column, so there the other extents need stars.
    if (extent == Whole) Pattern = "^" + Pattern + "$";
    closing_ = " ~ ?";
  } else {
    Pattern = part(lettersOf(text, extent, quotedInGlob), "*");
    closing_ = " GLOB ?";
  }
}

std::string HasWideLetters(const Handle& handle, const std::string& column) {
  // In UTF-8, only ASCII characters take a single byte: "José" has 5 bytes but 4 characters.
  const std::string bytes =
      handle.IsPostgres() ? "OCTET_LENGTH(" + column + ")" : "LENGTH(CAST(" + column + " AS BLOB))";
  return bytes + " > LENGTH(" + column + ")";
}

std::string PlainLetters(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    // `letter` needs a name, as `group` may point into it. "É" becomes "é", whose group begins
    // with "e".
    const std::string letter = LowerUnicode(TakeCharacter(text));
    std::string_view group = thoseLike(letter);
    plain += TakeCharacter(group);
  }
  return plain;
}

}  // namespace db
