/*
 * Compares the troubles of each status with those of the previous one, and logs a warning for what
 * is new and an info for what is gone. Note gathers the present troubles in a new map, then looks
 * through lasting_ for those missing from it, and at last puts the new map in its place. The
 * closing words are stored while a trouble lasts, because a later status no longer tells its
 * subject.
 */
#include "host/trouble_log.h"

#include "base/logging/logger.h"
#include "base/text/text.h"

namespace host {
namespace {

constexpr struct {
  std::string_view Part;
  std::string_view Begins;
  std::string_view Ends;
} told[] = {
    {"reality", "Clients can't connect", "Clients can connect again"},
    {"leftOut", "Not served by its node", "Served by its node again"},
    {"endedCertificate", "A certificate has ended", "No longer with an ended certificate"},
};

// Whether nothing is known of the inbounds that nodes leave out.
bool isNodeAway(const Status& status) { return std::ranges::count(status.Troubles, "nodes", &Trouble::Part); }

}  // namespace

void TroubleLog::Note(const Status& status) {
  std::map<std::string, std::string> lasting;
  const auto note = [&](const std::string& trouble, const std::string& begins, const std::string& ends) {
    if (!lasting_.contains(trouble)) logger::Warning("{}", begins);
    lasting[trouble] = ends;
  };
  for (const auto& [part, reason] : status.Troubles)
    for (const auto& [name, begins, ends] : told)
      if (part == name)
        for (const std::string_view line : LinesOf(reason)) {
          // What follows may change while it lasts.
          const std::string_view subject = line.substr(0, line.find(": "));
          // The key leaves the reason out: "leftOut" with the line "a: port taken" gives "leftOut
          // a", so another reason for the same subject is no new trouble. A line without ": " is
          // its own subject.
          note(fmt::format("{} {}", part, subject), fmt::format("{}: {}", begins, line),
               fmt::format("{}: {}", ends, subject));
        }
  if (status.DiskFull) note("disk", "The disk is full", "The disk has room again");

  for (const auto& [trouble, ends] : lasting_) {
    if (lasting.contains(trouble)) continue;
    // While nodes are in trouble, a missing entry doesn't prove that the inbound is served again,
    // so it is carried over silently until they are back.
    if (trouble.starts_with("leftOut ") && isNodeAway(status)) lasting[trouble] = ends;
    else logger::Info("{}", ends);
  }
  lasting_ = std::move(lasting);
}

}  // namespace host
