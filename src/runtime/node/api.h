// Calls of one node panel's JSON API, the same that its pages use.
//
//   const RawJson inbounds = TRY(api.Get(context, "panel/api/inbounds/list"));
//   TRY(api.Post(context, "panel/api/clients/bulkResetTraffic", JsonBody({{"emails", emails}})));
//
// A call goes on for as long as its line makes progress, however slow that is, but ends after 10 s without
// any. It takes at most 64 MiB, fails with one error, and never repeats itself. Thread-safe.
#pragma once

#include <atomic>

#include "base/encoding/kept_text.h"
#include "base/threads/guarded.h"
#include "runtime/node/transport.h"

namespace runtime {

// Also NodeRefused: the inbound or client has changed on the node since it reported it.
inline constexpr ErrorKind ChangedOnNode;

// Blames the node's API token if an answer has this status because of it.
std::optional<Fault> FaultOfToken(int status);

struct NodeBody {
  std::string Text = {};
  std::string ContentType = {};  // "" for a request without body

  // What the body was made for, or "" if that doesn't matter: the StateOf the inbound, or the date of the
  // client's form. The node refuses the call with ChangedOnNode if it has something later by now. Older
  // panels don't.
  std::string State = {};

  // Names the change, so that a node makes it once although it is asked again. "" for one that may be made
  // again. Older panels make it each time.
  std::string Key = {};

  // The marks of which the node has one, or "" for a call that does no harm however late it arrives. Once
  // this panel has left another one, the node refuses the call with ChangedOnNode. Older panels don't.
  std::string Marks = {};
};

NodeBody JsonBody(const json::value& value);
NodeBody JsonBody(RawJson value);

using NodeForm = std::map<std::string, std::string>;  // values by name

// The body is up to three times as long as the form.
NodeBody FormBody(const NodeForm& form);

class NodeApi {
 public:
  // The transport must outlive it.
  NodeApi(::Node node, const NodeTransport& transport) : Node(std::move(node)), transport_(transport) {}

  // Returns the "obj" of the answer, or "" if that is null. For the kinds of failures, see runtime/runtime.h.
  Result<NodeJson> Get(const Context& context, const std::string& path);

  // Like Get, for one long answer that changes little from call to call: only the difference is transferred.
  // With a `masterGuid`, the node also tells which mark of that master it has; see Mark.
  Result<NodeJson> GetChanging(const Context& context, const std::string& path,
                               const std::string& masterGuid = "");

  // Asks for the answer of GetChanging, but reads only its headers, as what it holds is known.
  Result<void> LookAt(const Context& context, const std::string& path, const std::string& masterGuid);

  // Like Get, with the method POST.
  Result<NodeJson> Post(const Context& context, const std::string& path, const NodeBody& body = {});

  // Whether the node has answered anything yet.
  bool HasAnswered() const { return hasAnswered_; }

  // Whether the latest call got no answer.
  bool IsSilent() const { return isSilent_; }

  // Whether the node's last answer said that it can run AmneziaWG in the kernel.
  bool SupportsAmneziaWGKernel() const { return supportsAmneziaWGKernel_; }

  // Returns what the node last said about which data it has, or "".
  std::string DataId() const { return dataId_.Get(); }

  // Returns the latest mark of this master that the node has told, see store/nodes/sync_marks.h. nullopt if
  // it has never told any, as it is an older panel.
  std::optional<std::string> Mark() const { return mark_.Get(); }

  const ::Node Node;

 private:
  Result<NodeAnswer> send(const Context& context, const std::string& path, net::Request request);
  Result<NodeJson> call(const Context& context, const std::string& method, const std::string& path,
                        const NodeBody& body);
  net::Request requestOf(const std::string& method, const NodeBody& body) const;
  net::Request requestForChanges(const std::string& masterGuid, const KeptText* base) const;
  void noteCapabilities(const net::Response& answer);

  const NodeTransport& transport_;
  std::atomic<bool> hasAnswered_ = false;
  std::atomic<bool> isSilent_ = false;
  std::atomic<bool> supportsZstd_ = false;
  std::atomic<bool> supportsAmneziaWGKernel_ = false;
  std::atomic<bool> supportsDeltas_ = false;
  Guarded<std::string> dataId_;
  Guarded<std::optional<std::string>> mark_;
  Guarded<std::shared_ptr<const KeptText>> latest_;  // the answer to GetChanging; null if the node keeps none
};

}  // namespace runtime
