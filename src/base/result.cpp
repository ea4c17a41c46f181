#include "base/result.h"

Result<void> Combine(std::vector<Error> errors) {
  if (errors.empty()) return {};
  Error all = std::move(errors.front());
  for (std::size_t i = 1; i < errors.size(); ++i) {
    all.Text += "\n" + errors[i].Text;
    all.Kinds.insert(all.Kinds.end(), errors[i].Kinds.begin(), errors[i].Kinds.end());
  }
  return tl::unexpected(std::move(all));
}
