// Splits the work on the core's logs between the core and the panel, which reads the access log.
#pragma once

#include <memory>
#include <optional>

#include "base/json/json.h"
#include "base/text/pattern.h"

namespace core {

// The length of the time at the beginning of each record: "2026/01/02 15:04:05.279923 ".
inline constexpr std::size_t TimeLength = 27;
bool BeginsWithTime(std::string_view record);

// Hides parts of the addresses in a log, as the setting "maskAddress" asks for.
class AddressMask {
 public:
  // Returns nullopt for a setting that the core refuses.
  static std::optional<AddressMask> Read(std::string_view setting);

  // Takes a line that begins with its date and time. Returns any other unchanged.
  std::string Apply(std::string_view line) const;

 private:
  AddressMask(int bits4, int bits6);

  int bits4_;
  int bits6_;
  Pattern v4_;
  Pattern v6_;
};

// Where the lines of a log go.
struct LogTarget {
  enum Kind { None, Console, File } Is = None;
  std::string Path;  // of the file
};

struct LogSection {
  // Reads the section "log" as the operator has written it.
  explicit LogSection(std::string_view text);

  // Returns the section for a core that writes both logs to its standard output, and masks nothing.
  std::string ForCore() const;

  LogTarget Access;
  LogTarget Error;
  std::string Mask;  // "maskAddress"

 private:
  json::object rest_;
};

// Returns the section for a trial of the core, which would open the files of the logs and may fail to.
std::string WithoutLogFiles(const std::string& section);

}  // namespace core
