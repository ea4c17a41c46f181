// The ports of the host that lead to a client of an AmneziaWG inbound, as somebody typed them: "80, 443;
// 8000-8010". What doesn't read is left out.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

class ForwardedPorts {
 public:
  static constexpr std::size_t Cap = 100;  // a client may have no more

  explicit ForwardedPorts(std::string_view text);

  bool IsEmpty() const { return ranges_.empty(); }
  bool Include(std::int64_t port) const;
  bool ExceedCap() const { return expand(Cap + 1).size() > Cap; }

  // Ascending, each once, at most as many as a client may have.
  std::vector<std::int64_t> Expand() const { return expand(Cap); }

 private:
  struct Range {
    std::int64_t First = 0;
    std::int64_t Last = 0;
  };
  std::vector<std::int64_t> expand(std::size_t most) const;

  std::vector<Range> ranges_;
};
