// What the handlers of the API may use. The panel owns it all and outlives every request.
#pragma once

#include <chrono>

#include "api/frame/links.h"
#include "api/frame/notifiers.h"
#include "base/json.h"
#include "base/time.h"

class Environment;

namespace changes {
class BulkClients;
class ClientResets;
class ClientTransfer;
class Directory;
class Inbounds;
}  // namespace changes
namespace db {
class Database;
}
namespace core {
class Builder;
class GeodataStore;
class Template;
class XrayService;
}  // namespace core
namespace host {
class Monitor;
class PanelUpdate;
}  // namespace host
namespace runtime {
class Router;
}
namespace store {
class ApiTokens;
class Devices;
class Settings;
class SettingsPage;
class Users;
class Writer;
}  // namespace store
namespace web {
class Hub;
class Languages;
class Sessions;
}  // namespace web

namespace api {

struct Services {
  const ::Environment& Environment;
  db::Database& Database;
  store::Writer& Writer;
  store::Settings& Settings;
  store::SettingsPage& SettingsPage;
  store::Users& Users;
  store::ApiTokens& ApiTokens;
  const core::Builder& CoreConfig;
  core::XrayService& Xray;
  core::Template& Template;
  core::GeodataStore& Geodata;
  host::Monitor& Monitor;
  host::PanelUpdate& PanelUpdate;
  runtime::Router& Runtime;
  changes::Inbounds& Inbounds;
  changes::Directory& Clients;
  changes::BulkClients& BulkClients;
  changes::ClientResets& ClientResets;
  changes::ClientTransfer& ClientTransfer;
  store::Devices& Devices;
  const web::Languages& Languages;
  const web::Sessions& Sessions;
  web::Hub& Hub;
  Clock Now;

  // Calls that go up. An absent one does nothing.
  api::Notifiers Notifiers = {};
  api::Links Links = {};
  std::function<json::array()> SubscriptionOutbounds = {};  // of all that are enabled
  std::function<RawJson()> AmneziaWGReadiness = {};  // whether the host's kernel can serve it
  std::function<RawJson()> GeodataSources = {};  // where the known data files come from
  std::function<void(std::chrono::milliseconds delay)> RestartPanel = {};  // returns at once
};

}  // namespace api
