// What a node reports about itself.
#pragma once

#include <map>
#include <set>
#include <unordered_set>

#include "model/inbounds/host_groups.h"
#include "model/inbounds/inbound.h"
#include "runtime/node/answer.h"

namespace runtime {

// An inbound as a node lists it.
struct RemoteInboundOption {
  std::int64_t Id = 0;  // on the node
  std::string Tag;
  std::string Remark;
  std::string Listen;
  std::string Protocol;
  std::int64_t Port = 0;

  static std::span<const Field> Fields();
};

using ListsByGuid = std::map<std::string, std::vector<std::string>>;

// The state of a node's inbounds and clients, read at one moment. GUIDs name panels, as a node may have nodes
// of its own.
struct TrafficSnapshot {
  AnswerRoom Room;
  std::vector<Inbound> Inbounds;  // with their ClientStats
  std::set<std::string, std::less<>> InboundKeys;  // that the node's program gives them; empty: all
  std::string DataId;  // changes when the node imports a backup; "" from a panel that doesn't tell
  std::string MasterGuid;  // by which the node knows this panel
  std::optional<std::string> Mark;  // that this master has left there, or ""; nullopt from an older panel

  ListsByGuid OnlineTree;  // emails
  std::vector<std::string> OnlineEmails;  // only from a node that reports no tree
  ListsByGuid ActiveInboundTree;  // tags

  // For the synchronization to fill in.
  UnixMs AskedAt = 0;  // whatever was changed here since then may be missing
  std::vector<HostGroup> HostGroups;
  std::unordered_set<std::string> OthersClients;  // emails on inbounds that this panel doesn't manage
  bool MayKnowMore = false;  // than this panel, as nothing is known of what the node had before
  bool IsAddedAnew = false;  // the node was this panel's before; what its clients had used was charged then
  bool IsForOlderCopy = false;  // this panel knows that it has one; see store::HasSameClient
  bool MayBeForOlderCopy = false;  // also if only the node says that this panel has one
};

// The paths of the certificate that a panel's listener uses. They are files on that panel's machine.
struct WebCertFiles {
  std::string WebCertFile;
  std::string WebKeyFile;

  static std::span<const Field> Fields();
};

}  // namespace runtime
