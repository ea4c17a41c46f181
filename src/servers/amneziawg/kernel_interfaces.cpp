#include "servers/amneziawg/kernel_interfaces.h"

#include <filesystem>
#include <fstream>

#include <net/if.h>

#include "base/files.h"
#include "base/logger.h"
#include "base/programs.h"
#include "base/text.h"
#include "servers/amneziawg/host_network.h"

namespace servers::amneziawg {
namespace {

bool exists(const std::string& interface) { return if_nametoindex(interface.c_str()) != 0; }

// `awg` cites the lines that it refuses, and some of them hold keys.
std::string withoutKeys(std::string text) {
  for (std::size_t quote = 0; (quote = text.find('`', quote)) != text.npos; ++quote) {
    const std::size_t end = std::min(text.find('\'', quote), text.size());
    const std::size_t equals = text.find('=', quote);
    const std::size_t start = equals < end ? equals : quote;
    text.replace(start + 1, end - start - 1, "...");
  }
  return text;
}

std::string commentOf(const std::string& interface) { return "korvo:" + interface; }

// Whether the line of `iptables -S` is a rule with this comment.
bool hasComment(const std::vector<std::string>& words, const std::string& comment) {
  if (words.size() < 3 || words[0] != "-A") return false;
  const auto option = std::ranges::find(words, "--comment");
  return option != words.end() && option + 1 != words.end() && option[1] == comment;
}

std::vector<std::string> wordsOf(const std::string& line) {
  std::vector<std::string> words;
  for (std::string word : Split(line, ' ')) {
    if (word.size() > 1 && word.starts_with('"') && word.ends_with('"'))
      word = word.substr(1, word.size() - 2);
    if (!word.empty()) words.push_back(std::move(word));
  }
  return words;
}

Command iptables(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {"-w", "5"});
  return {.Program = "iptables", .Arguments = std::move(arguments)};
}

Result<void> enableIPv4Forwarding(const KernelConfig& config) {
  if (config.Egress.empty()) return {};
  std::ofstream file("/proc/sys/net/ipv4/ip_forward");
  if (file << "1\n" << std::flush) return {};
  return Fail("amneziawgkern: enabling IPv4 forwarding: can't write /proc/sys/net/ipv4/ip_forward");
}

}  // namespace

Result<KernelInterface> KernelInterfaces::Start(const Instance& instance) {
  KernelInterface started{.Config = TRY(MakeKernelConfig(instance, DefaultInterface))};
  const KernelConfig& config = started.Config;
  const std::string file = TRY(readOwnFile(config.Name));
  for (const std::string& warning : config.Warnings)
    logger::Warning("amneziawgkern: inbound {}: {}", instance.Id, warning);
  if (exists(config.Name)) {
    TRY(checkOwner(config.Name, file));
    if (InterfaceSection(file) == InterfaceSection(config.File) &&
        HasAddresses(config.Name, config.Addresses) && MtuOf(config.Name) == config.MTU) {
      Result<void> taken = applyFile(config);
      if (taken) taken = applyNat(config);
      if (taken) {
        allowForwarding(config);
        logger::Info("amneziawgkern: adopted running interface {} for inbound {}", config.Name, instance.Id);
        started.TakenOver = true;
        return started;
      }
      logger::Warning("amneziawgkern: could not adopt {}, rebuilding: {}", config.Name, taken.error().Text);
    }
    TRY(deleteLink(config.Name));
  }

  TRY(writeFile(config));
  Result<void> created = create(config);
  if (created) created = applyNat(config);
  if (!created) {
    if (exists(config.Name))
      if (const auto deleted = deleteLink(config.Name); !deleted)
        logger::Warning("amneziawgkern: cleaning up half-built {}: {}", config.Name, deleted.error().Text);
    return tl::unexpected(std::move(created).error());
  }
  allowForwarding(config);
  logger::Info("amneziawgkern: started kernel interface {} for inbound {}", config.Name, instance.Id);
  return started;
}

Result<bool> KernelInterfaces::Update(KernelInterface& interface, const Instance& instance) {
  KernelConfig config = TRY(MakeKernelConfig(instance, DefaultInterface));
  const KernelConfig& old = interface.Config;
  if (!exists(config.Name) || !config.HasStructureOf(old)) return false;
  const bool hasFile = config.File != old.File;
  const bool hasNat = config.Nat != old.Nat;
  if (hasFile) {
    for (const std::string& warning : config.Warnings)
      logger::Warning("amneziawgkern: inbound {}: {}", instance.Id, warning);
    TRY(applyFile(config));
  }
  if (hasNat) TRY(applyNat(config));
  else TRY(enableIPv4Forwarding(config));  // something else may have turned it off
  if (config.Egress != old.Egress) allowForwarding(config);
  if (hasFile || hasNat) logger::Debug("amneziawgkern: synced {}", config.Name);
  interface.Config = std::move(config);
  return true;
}

Result<void> KernelInterfaces::Remove(const KernelInterface& interface, std::int64_t inboundId) {
  const std::string& name = interface.Config.Name;
  // Somebody may have deleted the file meanwhile; that doesn't make the interface less ours.
  if (const std::string file = TRY(readOwnFile(name)); exists(name) && !file.empty())
    TRY(checkOwner(name, file));
  return removeAll(inboundId, name);
}

Result<void> KernelInterfaces::RemoveLeftover(std::int64_t inboundId) {
  const std::string name = KernelInterfaceName(inboundId);
  const std::string file = TRY(readOwnFile(name));
  if (exists(name)) TRY(checkOwner(name, file));
  return file.empty() ? Result<void>() : removeAll(inboundId, name);
}

Result<void> KernelInterfaces::removeAll(std::int64_t inboundId, const std::string& interface) {
  if (exists(interface)) TRY(deleteLink(interface));
  if (auto removed = run({.Program = "nft", .Arguments = {"-f", "-"}, .Input = NatRemoval(inboundId)});
      !removed)
    return Wrap(std::move(removed).error(), "amneziawgkern: removing NAT for {}", interface);
  removeForwarding(interface);
  // Last, as it is what shows that the rest is the panel's own.
  std::error_code error;
  std::filesystem::remove(pathOf(interface), error);
  if (error) return Fail("amneziawgkern: removing private config {}: {}", interface, error.message());
  return {};
}

std::vector<std::int64_t> KernelInterfaces::FindOwn() const {
  std::vector<std::int64_t> ids;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, error)) {
    const std::string file = entry.path().filename();
    if (!file.ends_with(".conf")) continue;
    const std::string name = file.substr(0, file.size() - 5);
    const auto id = InboundOfKernelInterface(name);
    if (id && !readOwnFile(name).value_or("").empty()) ids.push_back(*id);
  }
  std::ranges::sort(ids);
  return ids;
}

Result<std::string> KernelInterfaces::Dump(const KernelInterface& interface) const {
  const std::string& name = interface.Config.Name;
  auto dump = run({.Program = "awg", .Arguments = {"show", name, "dump"}});
  if (!dump) return Wrap(std::move(dump).error(), "amneziawgkern: awg show {} dump", name);
  return dump;
}

Result<Finished> KernelInterfaces::RunOnHost(const Command& command) {
  return RunCommand(Context().WithTimeout(std::chrono::seconds(20)), command);
}

// Returns the output.
Result<std::string> KernelInterfaces::run(Command command) const {
  command.Environment["LC_ALL"] = "C";
  const Finished finished = TRY(run_(command));
  const std::string output = Trim(finished.Output + finished.Errors);
  if (finished.Status != 0) return Fail("{} ({})", finished.Describe(), withoutKeys(output));
  return output;
}

std::string KernelInterfaces::pathOf(const std::string& interface) const {
  return fmt::format("{}/{}.conf", folder_, interface);
}

// Returns "" if there is no file. Fails if it isn't one that a panel has written.
Result<std::string> KernelInterfaces::readOwnFile(const std::string& interface) const {
  const std::string path = pathOf(interface);
  std::error_code error;
  const auto status = std::filesystem::symlink_status(path, error);
  if (status.type() == std::filesystem::file_type::not_found) return "";
  if (status.type() != std::filesystem::file_type::regular)
    return Fail("amneziawgkern: refusing non-regular config {}", path);
  std::string file = TRY(ReadFile(path));
  if (!IsKernelFile(file, interface)) return Fail("amneziawgkern: refusing untrusted config {}", path);
  return file;
}

Result<void> KernelInterfaces::checkOwner(const std::string& interface, const std::string& file) const {
  if (file.empty())
    return Fail("amneziawgkern: refusing occupied interface {} without an owned config", interface);
  const auto refuse = [&](Error error) {
    return Wrap(std::move(error), "amneziawgkern: refusing to manage {}", interface);
  };
  auto own = PublicKeyOfKernelFile(file);
  if (!own) return refuse(std::move(own).error());
  auto live = run({.Program = "awg", .Arguments = {"show", interface, "public-key"}});
  if (!live) return refuse({"cannot verify live AmneziaWG interface: " + live.error().Text, {}});
  if (*live == *own || *live == "(none)" || live->empty()) return {};
  return refuse({"live interface key does not match its owned config", {}});
}

Result<void> KernelInterfaces::create(const KernelConfig& config) {
  std::error_code error;
  if (!std::filesystem::exists("/sys/module/amneziawg", error))
    if (auto loaded = run({.Program = "modprobe", .Arguments = {"amneziawg"}}); !loaded)
      return Wrap(std::move(loaded).error(), "amneziawgkern: modprobe amneziawg");
  const std::string& name = config.Name;
  std::vector<Command> steps{
      {.Program = "ip", .Arguments = {"link", "add", "dev", name, "type", "amneziawg"}},
      {.Program = "awg", .Arguments = {"setconf", name, pathOf(name)}},
  };
  for (const std::string& address : config.Addresses)
    steps.push_back({.Program = "ip", .Arguments = {"-4", "address", "add", address, "dev", name}});
  steps.push_back(
      {.Program = "ip", .Arguments = {"link", "set", "dev", name, "mtu", std::to_string(config.MTU), "up"}});
  for (const Command& step : steps)
    if (auto done = run(step); !done)
      return Wrap(std::move(done).error(), "amneziawgkern: {} {}", step.Program, Join(step.Arguments, " "));
  return {};
}

Result<void> KernelInterfaces::deleteLink(const std::string& interface) {
  auto deleted = run({.Program = "ip", .Arguments = {"link", "del", "dev", interface}});
  if (!exists(interface)) return {};
  if (deleted) return Fail("amneziawgkern: ip link del {} left the interface running", interface);
  return Wrap(std::move(deleted).error(), "amneziawgkern: ip link del {}", interface);
}

Result<void> KernelInterfaces::writeFile(const KernelConfig& config) {
  TRY(MakeFolder(folder_));
  std::error_code ignored;
  std::filesystem::permissions(folder_, std::filesystem::perms::owner_all, ignored);
  auto written = WriteFile(pathOf(config.Name), config.File, 0600);
  if (!written) return Wrap(std::move(written).error(), "amneziawgkern: writing config");
  return written;
}

Result<void> KernelInterfaces::applyFile(const KernelConfig& config) {
  TRY(writeFile(config));
  auto synced = run({.Program = "awg", .Arguments = {"syncconf", config.Name, pathOf(config.Name)}});
  if (!synced) return Wrap(std::move(synced).error(), "amneziawgkern: awg syncconf {}", config.Name);
  return {};
}

Result<void> KernelInterfaces::applyNat(const KernelConfig& config) {
  if (auto applied = run({.Program = "nft", .Arguments = {"-f", "-"}, .Input = config.Nat}); !applied)
    return Wrap(std::move(applied).error(), "amneziawgkern: applying NAT for {}", config.Name);
  return enableIPv4Forwarding(config);
}

// Where another firewall drops forwarded traffic, these rules let that of the interface pass. Failures are
// only logged: most hosts need no such rule.
void KernelInterfaces::allowForwarding(const KernelConfig& config) {
  removeForwarding(config.Name);
  if (config.Egress.empty() || !HasProgram("iptables")) return;
  const std::string comment = commentOf(config.Name);
  const std::vector<std::string> rules[] = {
      {"-I", "FORWARD", "1", "-i", config.Name, "-o", config.Egress, "-m", "comment", "--comment", comment,
       "-j", "ACCEPT"},
      {"-I", "FORWARD", "1", "-i", config.Egress, "-o", config.Name, "-m", "conntrack", "--ctstate",
       "RELATED,ESTABLISHED", "-m", "comment", "--comment", comment, "-j", "ACCEPT"},
  };
  for (const std::vector<std::string>& rule : rules)
    if (const auto added = run(iptables(rule)); !added)
      logger::Warning("amneziawgkern: adding FORWARD accept for {}: {}", config.Name, added.error().Text);
}

void KernelInterfaces::removeForwarding(const std::string& interface) {
  if (!HasProgram("iptables")) return;
  const auto rules = run(iptables({"-S", "FORWARD"}));
  if (!rules) return logger::Warning("amneziawgkern: listing FORWARD rules: {}", rules.error().Text);
  for (const std::string& line : Split(*rules, '\n')) {
    std::vector<std::string> words = wordsOf(line);
    if (!hasComment(words, commentOf(interface))) continue;
    words[0] = "-D";
    if (const auto removed = run(iptables(std::move(words))); !removed)
      logger::Warning("amneziawgkern: removing FORWARD accept for {}: {}", interface, removed.error().Text);
  }
}

}  // namespace servers::amneziawg
