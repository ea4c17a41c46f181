/*
 * Adds blame to errors and merges several into the first of them.
 */
#include "base/result.h"

#include <stdexcept>

void Throw(const Error& error) { throw std::runtime_error(error.Text); }

tl::unexpected<Error> FailAt(Fault fault, Error error) {
  // The first blame stays: callers further out can't replace it.
  if (!error.Fault) error.Fault = std::make_shared<const Fault>(std::move(fault));
  return tl::unexpected(std::move(error));
}

Result<void> Combine(std::vector<Error> errors) {
  if (errors.empty()) return {};
  Error all = std::move(errors.front());
  for (std::size_t i = 1; i < errors.size(); ++i) {
    all.Text += "\n" + errors[i].Text;
    all.Kinds.insert(all.Kinds.end(), errors[i].Kinds.begin(), errors[i].Kinds.end());
    // One error without a fault, or about another field, clears it for good. Otherwise the first
    // error's Rule and Param remain.
    if (all.Fault && !(errors[i].Fault && errors[i].Fault->Field == all.Fault->Field)) all.Fault.reset();
  }
  return tl::unexpected(std::move(all));
}
