// The table of the core's transports, one row for each. Rules, checks, links and subscriptions read it.
#pragma once

#include <span>
#include <string>

struct StreamTransport {
  std::string_view Name;  // "ws"
  std::string_view OtherName;  // by which the core knows it, too; "" if there is none
  bool IsOverUdp = false;  // always; XHTTP may be, see UsesUdp
  bool IsHttp = false;  // so that a CDN or a web server can stand before the inbound
  bool IsUpgrade = false;  // it begins as a request of HTTP/1.1
  bool HasPath = false;  // its settings hold a "path" and a "host", which a host may replace
  bool FitsReality = false;
  bool IsSplit = false;  // a client opens connections of its own for what it sends
  bool MayExpectProxy = false;  // its settings can ask for the PROXY protocol

  // The stream's member that holds the transport's settings: "wsSettings".
  std::string SettingsKey() const { return std::string(Name) + "Settings"; }
};

std::span<const StreamTransport> StreamTransports();

// Finds a transport by either of its names. Returns null for an unknown one.
const StreamTransport* FindTransport(std::string_view network);
