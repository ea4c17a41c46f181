// The host's ports that are forwarded to a client of an AmneziaWG inbound, parsed from a text like "80, 443;
// 8000-8010". Malformed items are skipped.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

class ForwardedPorts {
 public:
  static constexpr std::size_t Cap = 100;  // the most ports that a client may have

  explicit ForwardedPorts(std::string_view text);

  bool IsEmpty() const { return ranges_.empty(); }
  bool Include(std::int64_t port) const;
  bool ExceedCap() const { return expand(Cap + 1).size() > Cap; }

  // Returns the distinct ports in ascending order, at most Cap of them.
  std::vector<std::int64_t> Expand() const { return expand(Cap); }

 private:
  struct Range {
    std::int64_t First = 0;
    std::int64_t Last = 0;
  };
  std::vector<std::int64_t> expand(std::size_t most) const;

  std::vector<Range> ranges_;
};
