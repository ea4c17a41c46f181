/*
 * Answers each request on a loopback port with the kernel's status text for this process and a
 * count of its open descriptors.
 */
#include "app/profile.h"

#include <filesystem>

#include "base/files/files.h"

namespace app {
namespace {

web::Response figures(web::Request&) {
  std::error_code error;
  const std::filesystem::directory_iterator open("/proc/self/fd", error);
  std::string text = ReadFile("/proc/self/status").value_or("");
  // The iterator holds a descriptor itself while it counts, so 10 others show as 11. 0 means that
  // the folder couldn't be opened.
  text += fmt::format("OpenFiles:\t{}\n", error ? 0 : std::distance(begin(open), end(open)));
  return {.ContentType = "text/plain", .Body = text};
}

}  // namespace

Result<std::unique_ptr<ProfilePage>> ProfilePage::Start(std::uint16_t port) {
  std::unique_ptr<ProfilePage> page(new ProfilePage);
  const auto listener = TRY(web::Listener::Open("127.0.0.1", port));
  page->server_ = TRY(web::Server::Start(listener, {.Threads = 1}, figures, page->workers_));
  return page;
}

}  // namespace app
