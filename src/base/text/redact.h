// Secrets in texts that are logged or shown.
#pragma once

#include <string>
#include <string_view>

// Replaces each occurrence of the secret by "***".
inline void Redact(std::string& text, std::string_view secret) {
  if (secret.empty()) return;
  for (std::size_t at = 0; (at = text.find(secret, at)) != text.npos; at += 3)
    text.replace(at, secret.size(), "***");
}
