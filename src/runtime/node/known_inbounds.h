// What this panel remembers about the inbounds of one node: their ids there, and what was last pushed. A tag
// may have the node's prefix or not. Thread-safe.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "base/fields.h"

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

class KnownInbounds {
 public:
  explicit KnownInbounds(std::int64_t nodeId) : nodeId_(nodeId) {}

  // Returns nullopt if the node has no such inbound, as far as is known.
  std::optional<std::int64_t> FindId(const std::string& tag) const;

  void SetId(const std::string& tag, std::int64_t id);

  // Replaces all ids by those of the inbounds that the node lists. An adopted inbound that is not among them
  // is forgotten.
  template <class Listed>
  void SetAll(const std::vector<Listed>& inbounds) {
    std::map<std::string, std::int64_t> ids;
    for (const Listed& inbound : inbounds)
      if (!inbound.Tag.empty()) ids[inbound.Tag] = inbound.Id;
    setAll(std::move(ids));
  }

  // Whether the last form that was pushed under the tag has this fingerprint.
  bool IsPushed(const std::string& tag, const std::string& fingerprint) const;

  void NotePush(const std::string& tag, const std::string& fingerprint);

  // Like NotePush, but only if `old` is what was pushed before.
  void AdvancePush(const std::string& tag, const std::string& old, const std::string& fingerprint);

  // The next reconcile will push the inbound again.
  void ForgetPush(const std::string& tag);

  // Like ForgetPush, for all inbounds.
  void ForgetPushes();

  // Forgets everything about the inbound.
  void Forget(const std::string& tag);

  // From now on, the tag stands for an inbound that the node has under another one.
  void Adopt(const std::string& tag, const RemoteInboundOption& inbound);

  // Returns the tags that adopted inbounds have on the node, by their tags here.
  std::map<std::string, std::string> Adopted() const;

  // Returns the tag under which the node has the inbound, or would get it.
  std::string TagThere(const std::string& tag) const;

 private:
  void setAll(std::map<std::string, std::int64_t> ids);

  const std::int64_t nodeId_;
  mutable std::mutex mutex_;
  std::map<std::string, std::int64_t> ids_;
  std::map<std::string, std::string> pushed_;
  std::map<std::string, std::string> adopted_;
};

}  // namespace runtime
