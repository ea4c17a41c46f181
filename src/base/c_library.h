// For calls of libraries that are written in C:
//
//   const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
//   EVP_DigestUpdate(context.get(), BytesOf(text), text.size());
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

// Owns an object of a library, which `release` frees.
template <class T, auto release>
using Owned = std::unique_ptr<T, std::integral_constant<decltype(release), release>>;

inline const unsigned char* BytesOf(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
inline unsigned char* BytesOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
