// A long text of which two machines have the same version. For the next one, only the difference is sent:
//
//   here:   const std::string delta = kept.DeltaTo(next);
//   there:  const std::string next = TRY(kept.Apply(delta, longest));
//
// It is kept compressed. Thread-safe.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

class KeptText {
 public:
  explicit KeptText(std::string_view text);

  // Tells this text from all others.
  const std::string& Digest() const { return digest_; }

  std::string DeltaTo(std::string_view next) const;

  // Returns how long the text is to which the delta leads, or 0 if it is no delta.
  static std::size_t SizeAfter(std::string_view delta);

  // Fails if the delta belongs to another text, or leads to more than `limit` bytes.
  Result<std::string> Apply(std::string_view delta, std::size_t limit) const;

 private:
  std::string text() const;

  const std::string digest_;
  const std::size_t size_;
  const std::string frame_;
};
