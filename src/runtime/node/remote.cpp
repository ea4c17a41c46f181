#include "runtime/node/remote.h"

#include "base/encoding.h"
#include "base/logger.h"
#include "base/text.h"
#include "model/protocols/amneziawg.h"
#include "runtime/node/inbound_form.h"

namespace runtime {
namespace {

std::string inboundPath(std::int64_t id, const char* operation) {
  return fmt::format("panel/api/inbounds/{}/{}", id, operation);
}

std::string clientPath(const char* operation, const std::string& email) {
  return fmt::format("panel/api/clients/{}/{}", operation, UrlEncode(email));
}

NodeBody inboundIds(std::int64_t id) { return JsonBody(json::object{{"inboundIds", {id}}}); }

Result<void> unlessMissing(Result<void> deleted) {
  return !deleted && deleted.error().Is(MissingOnNode) ? Result<void>() : deleted;
}

}  // namespace

Result<void> Remote::post(const Context& context, const std::string& path, const NodeBody& body) {
  TRY(api_.Post(context, path, body));
  return {};
}

NodeForm Remote::formOf(const Inbound& inbound) const {
  return InboundForm(inbound, known_.TagThere(inbound.Tag));
}

// Inbounds --------------------------------------------------------------------------------------------------

Result<std::int64_t> Remote::findInbound(const Context& context, const std::string& tag) {
  if (const auto id = known_.FindId(tag)) return *id;
  TRY(ListInboundOptions(context));
  if (const auto id = known_.FindId(tag)) return *id;
  return tl::unexpected(
      Error{fmt::format("remote inbound with tag {} not found on node {}", Quoted(tag), Node().Name),
            {&NodeRefused, &MissingOnNode}});
}

Result<void> Remote::AddInbound(const Context& context, const Inbound& inbound) {
  TRY(checkAmneziaWGKernel(context, inbound));
  const NodeForm form = formOf(inbound);
  known_.ForgetPush(inbound.Tag);
  const RawJson answer = TRY(api_.Post(context, "panel/api/inbounds/add", FormBody(form)));
  const auto added = FromJson<RemoteInboundOption>(answer.Text);
  if (added && added->Id > 0 && !added->Tag.empty()) known_.SetId(added->Tag, added->Id);
  known_.NotePush(inbound.Tag, FingerprintOf(form));
  return {};
}

Result<void> Remote::UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) {
  const auto id = findInbound(context, old.Tag);
  if (!id) return AddInbound(context, inbound);
  TRY(checkAmneziaWGKernel(context, inbound));
  const NodeForm form = formOf(inbound);
  known_.ForgetPush(old.Tag);  // the node may change the inbound although its answer gets lost
  TRY(post(context, fmt::format("panel/api/inbounds/update/{}", *id), FormBody(form)));
  if (old.Tag != inbound.Tag) known_.Forget(old.Tag);
  known_.SetId(inbound.Tag, *id);
  known_.NotePush(inbound.Tag, FingerprintOf(form));
  return {};
}

Result<void> Remote::DelInbound(const Context& context, const Inbound& inbound) {
  const auto id = findInbound(context, inbound.Tag);
  if (!id) {
    logger::Warning("remote DelInbound: tag {} not found on {}: {}", inbound.Tag, Node().Name,
                    id.error().Text);
    return {};
  }
  TRY(post(context, fmt::format("panel/api/inbounds/del/{}", *id)));
  known_.Forget(inbound.Tag);
  return {};
}

Result<void> Remote::SetInboundSubSortIndex(const Context& context, const Inbound& inbound,
                                            std::int64_t index) {
  const std::int64_t id = TRY(findInbound(context, inbound.Tag));
  return post(context, inboundPath(id, "subSortIndex"), FormBody({{"subSortIndex", std::to_string(index)}}));
}

// Any answer of the node tells what it supports.
Result<void> Remote::checkAmneziaWGKernel(const Context& context, const Inbound& inbound) {
  if (inbound.Protocol != "amneziawg") return {};
  const auto settings = ParseJson(inbound.Settings.Text);
  const auto server = settings ? AmneziaWGServerOf(*settings) : std::nullopt;
  if (!server || !*server || !(*server)->KernelMode) return {};
  if (!api_.HasAnswered()) TRY(ListInboundOptions(context));
  if (api_.SupportsAmneziaWGKernel()) return {};
  return Fail(
      "node {} does not support AmneziaWG kernel mode; upgrade its panel or switch the inbound to the "
      "embedded datapath",
      Node().Name);
}

// The reconcile ---------------------------------------------------------------------------------------------

Result<bool> Remote::ReconcileInbound(const Context& context, const Inbound& inbound, bool isThere) {
  if (isThere && known_.IsPushed(inbound.Tag, FingerprintOf(formOf(inbound)))) return false;
  if (!isThere) known_.Forget(inbound.Tag);
  TRY(UpdateInbound(context, inbound, inbound));
  return true;
}

void Remote::RecordAdoptedInbound(const Inbound& inbound) {
  known_.NotePush(inbound.Tag, FingerprintOf(formOf(inbound)));
}

void Remote::AdvancePushedInbound(const Inbound& old, const Inbound& inbound) {
  known_.AdvancePush(inbound.Tag, FingerprintOf(formOf(old)), FingerprintOf(formOf(inbound)));
}

// Clients ---------------------------------------------------------------------------------------------------

Result<void> Remote::AddUser(const Context& context, const Inbound& inbound, const json::object&) {
  return UpdateInbound(context, inbound, inbound);
}

Result<void> Remote::RemoveUser(const Context& context, const Inbound& inbound, const std::string&) {
  return UpdateInbound(context, inbound, inbound);
}

// A call that failed may have changed the node all the same. So the next reconcile pushes the whole inbound,
// even if it then is what it was before.
Result<void> Remote::changeClient(const Context& context, const Inbound& inbound, const std::string& path,
                                  const NodeBody& body) {
  const auto done = post(context, path, body);
  if (!done) known_.ForgetPush(inbound.Tag);
  return done;
}

Result<void> Remote::AddClient(const Context& context, const Inbound& inbound, const Client& client) {
  const auto id = findInbound(context, inbound.Tag);
  if (!id) return Wrap(id.error(), "remote AddClient: resolve tag {}", Quoted(inbound.Tag));
  return changeClient(
      context, inbound, "panel/api/clients/add",
      JsonBody(RawJson{fmt::format(R"({{"client":{},"inboundIds":[{}]}})", ToJson(client).Text, *id)}));
}

Result<void> Remote::UpdateUser(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                                const Client& client) {
  const std::int64_t id = TRY(findInbound(context, inbound.Tag));
  const std::string path = clientPath("update", oldEmail.empty() ? client.Email : oldEmail);
  return changeClient(context, inbound, fmt::format("{}?inboundIds={}", path, id), JsonBody(ToJson(client)));
}

Result<void> Remote::DeleteUser(const Context& context, const Inbound& inbound, const std::string& email) {
  if (email.empty()) return {};
  const auto id = findInbound(context, inbound.Tag);
  if (!id) return Wrap(id.error(), "remote DeleteUser: resolve tag {}", Quoted(inbound.Tag));
  const std::string path = fmt::format("panel/api/clients/{}/detach", UrlEncode(email));
  return unlessMissing(changeClient(context, inbound, path, inboundIds(*id)));
}

Result<void> Remote::DeleteClient(const Context& context, const std::string& email) {
  if (email.empty()) return {};
  const auto deleted = unlessMissing(post(context, clientPath("del", email)));
  if (!deleted) known_.ForgetPushes();
  return deleted;
}

// Traffic ---------------------------------------------------------------------------------------------------

Result<void> Remote::ResetClientTraffic(const Context& context, const Inbound&, const std::string& email) {
  return post(context, clientPath("resetTraffic", email));
}

Result<void> Remote::ResetClientTraffics(const Context& context, const std::vector<std::string>& emails) {
  return post(context, "panel/api/clients/bulkResetTraffic",
              JsonBody(json::object{{"emails", json::value_from(emails)}}));
}

Result<void> Remote::ResetInboundTraffic(const Context& context, const Inbound& inbound) {
  const auto id = findInbound(context, inbound.Tag);
  if (!id) return Wrap(id.error(), "remote ResetInboundTraffic: resolve tag {}", Quoted(inbound.Tag));
  return post(context, inboundPath(*id, "resetTraffic"));
}

Result<void> Remote::ResetAllTraffics(const Context& context) {
  return post(context, "panel/api/inbounds/resetAllTraffics");
}

}  // namespace runtime
