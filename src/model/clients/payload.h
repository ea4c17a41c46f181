// Clients together with their inbounds and traffic, as they are created, exported, imported and listed.
#pragma once

#include "model/clients/client.h"
#include "model/clients/record.h"
#include "model/traffic/client.h"

// The part of a traffic row that is exported and imported with its client.
struct ClientPortableTraffic {
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t ResetCount = 0;
  UnixMs LastOnline = 0;
  UnixMs LastSubFetch = 0;

  static std::span<const Field> Fields();
};

// A client to create. In JSON, "limitHwid" is a field of the "client" object, and "enable" defaults to true.
struct ClientCreatePayload {
  ::Client Client;
  std::vector<std::int64_t> InboundIds;
  std::int64_t LimitHwid = 0;
  std::optional<ClientPortableTraffic> Traffic;
  std::int64_t Renewals = 0;  // so far, as a master tells beside him; not in this JSON

  static std::span<const Field> Fields();
};

// A client whom a request adds. If the panel has him already, only the values that the request names change.
struct ClientToAdd : ClientCreatePayload {
  std::vector<std::string> Named;  // the keys that the "client" object has with a value

  static std::span<const Field> Fields();
};

// Tells what an exported client's inbound is, so that other panels can find theirs.
struct ExportedInbound {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Protocol;
  std::int64_t Port = 0;

  static std::span<const Field> Fields();
};

// A client on its way to another panel, or back to this one.
struct ExportedClient : ClientCreatePayload {
  std::vector<ExportedInbound> Inbounds;  // those of InboundIds; none in the files of earlier versions
  std::string Panel;  // the GUID of the panel whose ids these are; "" in the files of earlier versions

  static std::span<const Field> Fields();
};

// A row of the directory with its attachments and its traffic row, serialized as one JSON object.
struct ClientWithAttachments : ClientRecord {
  std::vector<std::int64_t> InboundIds;
  std::optional<ClientTraffic> Traffic;

  static std::span<const Field> Fields();
};

// A client as requests send him. They may send back what an answer showed, a ClientRecord: its numeric "id"
// is ignored and its "uuid" counts, and "allowedIPs" may be one text.
struct SentClient : Client {
  std::optional<std::int64_t> LimitHwid;

  static std::span<const Field> Fields();
};
