#include "servers/mtproto/proxy/whereabouts.h"

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace servers::mtproto {

Whereabouts::Whereabouts(net::Loop& loop, std::string file, Clients& clients,
                         std::chrono::milliseconds period)
    : file_(std::move(file)), clients_(clients), period_(period), timer_(loop, [this] { store(); }) {
  if (file_.empty()) return;
  read();
  stored_ = clients_.Moves();
  timer_.SetAt(net::Now() + period_);
}

void Whereabouts::read() {
  const auto text = ReadFile(file_);
  if (!text) return;
  if (const auto known = ListFromJson<Whereabout>(*text)) clients_.Recall(*known);
  else logger::Warning("{}: {}", file_, known.error().Text);
}

void Whereabouts::store() {
  timer_.SetAt(net::Now() + period_);
  if (stored_ == clients_.Moves()) return;
  stored_ = clients_.Moves();
  tasks_.Start("mtproto: where clients are", [this, known = clients_.Whereabouts()](const Context&) {
    if (const auto written = WriteFile(file_, ToJson(known).Text, 0600); !written)
      logger::Warning("{}", written.error().Text);
  });
}

}  // namespace servers::mtproto
