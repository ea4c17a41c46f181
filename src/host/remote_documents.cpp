#include "host/remote_documents.h"

#include "base/text/text.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds documentPatience = 10s;
constexpr std::size_t largest = 1 << 20;
constexpr std::chrono::milliseconds keptFor = 1h;
constexpr std::chrono::milliseconds failureKeptFor = 10min;
constexpr int mostWaiting = 4;
constexpr std::size_t longestMargin = 1 << 10;  // white space before the first tag

}  // namespace

// A task fetches the document, so that it arrives even if whoever asked first has gone.
Result<std::string> RemoteDocuments::Fetch(const Context& context, const std::string& url) {
  const auto ended = context.OnCancel([this] {
    const LockGuard lock(mutex_);
    fetched_.notify_all();
  });
  UniqueLock lock(mutex_);
  Document& document = documents_[url];
  if (!document.IsBeingFetched && !IsDue(clock_(), document.Until, keptFor)) return document.Body;
  if (!document.IsBeingFetched)
    document.IsBeingFetched =
        tasks_.Start("remote document", [=, this, &document](auto& life) { fetch(life, url, document); });
  if (!document.IsBeingFetched || document.Waiting == mostWaiting) return Fail("{} is not there yet", url);
  ++document.Waiting;
  fetched_.wait(lock, [&] { return !document.IsBeingFetched || context.Ended(); });
  --document.Waiting;
  TRY(context.Check());
  return document.Body;
}

void RemoteDocuments::fetch(const Context& life, const std::string& url, Document& document) {
  Result<std::string> body = Fail("{} can't be fetched", url);
  RunGuarded("remote document", [&] { body = fetchNow(life, url); });
  const LockGuard lock(mutex_);
  document.Until = clock_() + (body ? keptFor : failureKeptFor).count();
  document.Body = std::move(body);
  document.IsBeingFetched = false;
  fetched_.notify_all();
}

Result<std::string> RemoteDocuments::fetchNow(const Context& context, const std::string& url) const {
  net::Request request{.Url = url, .AllowPrivate = true, .Time = documentPatience, .BodyLimit = largest};
  if (proxy_) request.Proxy = proxy_();
  net::Response response = TRY(client_.Send(context, request));
  if (response.Status != 200) return Fail("HTTP {}", response.Status);
  TRY(RefuseWebPage(response));
  return std::move(response.Body);
}

// A server may name the wrong type for a file, so the content tells.
Result<void> RefuseWebPage(const net::Response& response) {
  if (response.Status != 200 || !Trim(response.Body.substr(0, longestMargin)).starts_with('<')) return {};
  return Fail("another page has answered, as in networks that ask for a login first");
}

}  // namespace host
