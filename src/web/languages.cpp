/*
 * Picks the language for a request and looks up its texts by id. The constructor only stores the
 * JSON of each catalogue, which is parsed when a text of that language is first wanted. Choose
 * turns the wishes of a cookie or header into the name of a catalogue, and callers pass this name
 * back with an id. A lookup tries that language, then en-US, and fill puts the parameters into the
 * text found.
 */
#include "web/languages.h"

#include <ranges>

#include "base/encoding/encoding.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "web/files.h"
#include "web/http.h"

namespace web {
namespace {

constexpr std::string_view standard = "en-US";
constexpr std::size_t mostWishes = 20;  // browsers send fewer

enum class Values { AsTheyAre, Escaped };

// Values are never searched for placeholders themselves.
std::string fill(std::string_view text, Languages::Parameters parameters, Values form = Values::AsTheyAre) {
  // With Name = "Bob", "Hi {{ .Name }}!" becomes "Hi Bob!". Each round copies the text before a
  // placeholder, adds the value and cuts both off the template.
  std::string filled;
  while (true) {
    const auto begin = text.find("{{");
    // If there is no "{{", `begin` is npos and this search fails too, so one test of `end` covers
    // both cases. An opening without its "}}" is copied as it stands.
    const auto end = text.find("}}", begin);
    filled += text.substr(0, end == text.npos ? text.npos : begin);
    if (end == text.npos) return filled;
    const std::string name = Trim(text.substr(begin + 2, end - begin - 2));
    // A name without the leading dot, or without a parameter, adds nothing: the placeholder
    // vanishes from the text.
    for (const auto& [parameter, value] : parameters)
      if (name.starts_with('.') && name.substr(1) == parameter)
        filled += form == Values::Escaped ? EscapeHtml(value) : std::string(value);
    text.remove_prefix(end + 2);
  }
}

struct Wish {
  std::string Language;
  double Weight = 1;
};

// "zh" for "zh-TW"
std::string_view withoutRegion(std::string_view language) { return language.substr(0, language.find('-')); }

// "de;q=0.5, fr" gives "fr" with weight 1, then "de" with 0.5.
std::vector<Wish> parseWishes(std::string_view accepted) {
  std::vector<Wish> wishes;
  for (const std::string& entry : Split(accepted, ',') | std::views::take(mostWishes)) {
    const auto parts = Split(entry, ';');
    Wish wish{Trim(parts.front())};
    for (const std::string& part : parts)
      if (const std::string weight = Trim(part); weight.starts_with("q="))
        wish.Weight = std::strtod(weight.c_str() + 2, nullptr);
    // An unreadable weight counts as 0 and drops the wish. A weight of 0 doesn't ban a language,
    // which may still be chosen as the standard.
    if (!wish.Language.empty() && wish.Weight > 0) wishes.push_back(std::move(wish));
  }
  // Stable, so that wishes of equal weight keep the order in which the browser sent them.
  std::ranges::stable_sort(wishes, std::greater(), &Wish::Weight);
  return wishes;
}

}  // namespace

Languages::Languages() {
  for (const auto& [path, file] : Catalogues()) catalogues_[path.substr(0, path.find('.'))].Json = file.Bytes;
}

// Threads may ask for the same catalogue at once: one parses, the others wait. Afterwards the
// texts don't change, so they are read without a lock and pointers to them stay valid.
const Languages::Texts& Languages::textsOf(Catalogue& catalogue) {
  std::call_once(catalogue.IsParsed, [&] {
    const json::object texts = ParseJsonObject(catalogue.Json).value();
    for (const auto& [id, text] : texts)
      if (text.is_string()) catalogue.Texts[id] = text.get_string();
  });
  return catalogue.Texts;
}

// The heaviest wish with any match wins, so a mere relative of it beats an exact match for a
// lighter one.
std::string_view Languages::Choose(std::string_view accepted) const {
  for (const Wish& wish : parseWishes(accepted))
    if (const std::string_view language = closest(wish.Language); !language.empty()) return language;
  return standard;
}

std::string_view Languages::Of(const Request& request) const {
  const std::string_view chosen = request.Cookie("lang");
  // The cookie is parsed like the header, so an unknown language in it yields the standard. The
  // header isn't consulted then.
  return Choose(chosen.empty() ? request.GetHeader("Accept-Language") : chosen);
}

// Returns an exact match if there is one, else the first catalogue that differs only in region:
// "en-GB" finds "en-US". Empty if neither exists.
std::string_view Languages::closest(std::string_view wanted) const {
  // Three languages use traditional Chinese, but have no catalogue of their own.
  for (const std::string_view traditional : {"zh-HK", "zh-MO", "zh-Hant"})
    if (EqualIgnoringCase(wanted.substr(0, traditional.size()), traditional)) wanted = "zh-TW";
  std::string_view kin;
  for (const auto& [language, catalogue] : catalogues_) {
    if (EqualIgnoringCase(language, wanted)) return language;
    if (kin.empty() && EqualIgnoringCase(withoutRegion(language), withoutRegion(wanted))) kin = language;
  }
  return kin;
}

std::string Languages::Text(std::string_view language, std::string_view id, Parameters parameters) const {
  const std::string* text = findOrLog(language, id);
  return text ? fill(*text, parameters) : "";
}

// Only the values are escaped. The text itself goes in unchanged, so markup in a catalogue takes
// effect.
std::string Languages::Html(std::string_view language, std::string_view id, Parameters parameters) const {
  const std::string* text = findOrLog(language, id);
  return text ? fill(*text, parameters, Values::Escaped) : "";
}

// For ids that may lack a text: a miss isn't logged.
std::string Languages::TextOrId(std::string_view language, std::string_view id, Parameters parameters) const {
  const std::string* text = find(language, id);
  return text ? fill(*text, parameters) : std::string(id);
}

const std::string* Languages::findOrLog(std::string_view language, std::string_view id) const {
  const std::string* text = find(language, id);
  if (!text) logger::Error("Failed to localize message: {}", id);
  return text;
}

const std::string* Languages::find(std::string_view language, std::string_view id) const {
  // An unknown language is skipped like a missing text, so both end at the standard.
  for (const std::string_view candidate : {language, standard}) {
    const auto catalogue = catalogues_.find(candidate);
    if (catalogue == catalogues_.end()) continue;
    const Texts& texts = textsOf(catalogue->second);
    if (const auto found = texts.find(id); found != texts.end()) return &found->second;
  }
  return nullptr;
}

}  // namespace web
