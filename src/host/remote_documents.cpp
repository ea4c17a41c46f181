#include "host/remote_documents.h"

#include "base/due.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds patience = 10s;
constexpr std::size_t largest = 1 << 20;
constexpr std::chrono::milliseconds keptFor = 1h;
constexpr std::chrono::milliseconds failureKeptFor = 10min;

}  // namespace

Result<std::string> RemoteDocuments::Fetch(const std::string& url) {
  Document& document = [&]() -> Document& {
    const std::lock_guard lock(mutex_);
    return documents_[url];
  }();
  const std::lock_guard lock(document.mutex);
  if (IsDue(clock_(), document.until, keptFor)) {
    document.body = fetchNow(url);
    document.until = clock_() + (document.body ? keptFor : failureKeptFor).count();
  }
  return document.body;
}

Result<std::string> RemoteDocuments::fetchNow(const std::string& url) const {
  net::Request request{.Url = url, .AllowPrivate = true, .Time = patience, .BodyLimit = largest};
  if (proxy_) request.Proxy = proxy_();
  net::Response response = TRY(client_.Send(Context(), request));
  if (response.Status != 200) return Fail("HTTP {}", response.Status);
  return std::move(response.Body);
}

}  // namespace host
