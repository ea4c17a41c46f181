#include "servers/amneziawg/kernel_interfaces.h"

#include <filesystem>
#include <fstream>

#include <net/if.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "servers/amneziawg/host_network.h"

namespace servers::amneziawg {
namespace {

bool exists(const std::string& interface) { return if_nametoindex(interface.c_str()) != 0; }

// `awg` cites the lines and keys that it refuses. Of these only the name before the value is left.
std::string withoutKeys(std::string text) {
  for (std::size_t quote = 0; (quote = text.find('`', quote)) != text.npos; ++quote) {
    const std::size_t end = std::min(text.find('\'', quote), text.size());
    const std::size_t equals = text.find('=', quote);
    const bool isKey = text.find_first_not_of('=', equals) >= end;  // which may end in "="
    const std::size_t start = isKey ? quote : equals;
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

// In a container the file can't be written, but whoever runs it may have enabled forwarding.
Result<void> enableIPv4Forwarding(const KernelConfig& config) {
  const char* path = "/proc/sys/net/ipv4/ip_forward";
  if (config.Egress.empty() || ReadFile(path).value_or("").starts_with('1')) return {};
  std::ofstream file(path);
  if (file << "1\n" << std::flush) return {};
  return Fail("amneziawgkern: enabling IPv4 forwarding: can't write {}", path);
}

void logWarnings(const KernelConfig& config, std::int64_t inboundId) {
  for (const std::string& warning : config.Warnings)
    logger::Warning("amneziawgkern: inbound {}: {}", inboundId, warning);
}

}  // namespace

Result<KernelInterface> KernelInterfaces::Start(const Instance& instance) {
  KernelInterface started{.Config = TRY(MakeKernelConfig(instance, DefaultInterface)), .Served = instance};
  const KernelConfig& config = started.Config;
  const std::string file = TRY(readOwnFile(config.Name));
  if (exists(config.Name)) {
    TRY(checkOwner(config.Name, file));
    started.TakenOver = takeOver(config, file);
    if (!started.TakenOver) TRY(deleteLink(config.Name));
  }
  if (!started.TakenOver) TRY(create(config));
  started.IsForwarded = allowForwarding(config);
  logWarnings(config, instance.Id);
  logger::Info("amneziawgkern: {} {} for inbound {}",
               started.TakenOver ? "adopted running interface" : "started kernel interface", config.Name,
               instance.Id);
  return started;
}

// Returns false if only a new interface will do. The panel may have been killed while it made this one.
bool KernelInterfaces::takeOver(const KernelConfig& config, const std::string& oldFile) {
  if (InterfaceSection(oldFile) != InterfaceSection(config.File) ||
      !HasAddresses(config.Name, config.Addresses) || !IsUp(config.Name, config.MTU))
    return false;
  Result<void> taken = applyFile(config);
  if (taken) taken = applyNat(config);
  logger::WarnIfFailed(taken, "amneziawgkern: could not adopt {}, rebuilding", config.Name);
  return taken.has_value();
}

// Of two interfaces in one network, the kernel would send all packets for their clients to the first.
Result<void> KernelInterfaces::create(const KernelConfig& config) {
  if (const std::string other = OtherInterfaceWith(config.Addresses, config.Name); !other.empty())
    return Fail("amneziawgkern: its subnet is that of {}; give it another one", other);
  TRY(writeFile(config));
  Result<void> created = createLink(config);
  if (created) created = applyNat(config);
  if (!created && exists(config.Name))
    logger::WarnIfFailed(deleteLink(config.Name), "amneziawgkern: cleaning up half-built {}", config.Name);
  return created;
}

Result<bool> KernelInterfaces::Update(KernelInterface& interface, const Instance& instance) {
  const KernelConfig& old = interface.Config;
  if (!exists(old.Name)) return false;
  if (instance == interface.Served && EgressOf(instance.Server, DefaultInterface) == old.Egress) {
    TRY(enableIPv4Forwarding(old));  // something else may have turned it off
    return true;
  }
  KernelConfig config = TRY(MakeKernelConfig(instance, DefaultInterface));
  if (!config.HasStructureOf(old)) return false;
  const bool hasFile = config.File != old.File;
  const bool hasNat = config.Nat != old.Nat;
  if (hasFile) TRY(applyFile(config));
  if (hasNat) TRY(applyNat(config));
  if (config.Egress != old.Egress) interface.IsForwarded = allowForwarding(config);
  if (config.Warnings != old.Warnings) logWarnings(config, instance.Id);
  if (hasFile || hasNat) logger::Debug("amneziawgkern: synced {}", config.Name);
  interface.Config = std::move(config);
  interface.Served = instance;
  return true;
}

void KernelInterfaces::KeepRules(KernelInterface& interface) {
  const KernelConfig& config = interface.Config;
  if (config.Egress.empty()) return;
  const auto nat =
      run({.Program = "nft", .Arguments = {"list", "table", "ip", NatTable(interface.Served.Id)}});
  bool isForwarded = true;
  if (interface.IsForwarded)
    if (const auto rules = forwardRules(config.Name)) isForwarded = rules->size() >= 2;
  if (nat && isForwarded) return;
  logger::Warning("amneziawgkern: the host's firewall has lost the rules of {}; they are set again",
                  config.Name);
  if (const auto applied = applyNat(config); !applied) logger::Warning("{}", applied.error().Text);
  interface.IsForwarded = allowForwarding(config);
}

Result<void> KernelInterfaces::Remove(const KernelInterface& interface) {
  const std::string& name = interface.Config.Name;
  // Somebody may have deleted the file meanwhile; that doesn't make the interface less ours.
  if (const std::string file = TRY(readOwnFile(name)); exists(name) && !file.empty())
    TRY(checkOwner(name, file));
  return removeAll(interface.Served.Id, name);
}

Result<void> KernelInterfaces::RemoveLeftover(std::int64_t inboundId) {
  const std::string name = KernelInterfaceName(inboundId);
  const std::string file = TRY(readOwnFile(name));
  if (file.empty()) {
    if (!exists(name)) return {};
    return Fail("amneziawgkern: refusing to stop {} without an owned config", name);
  }
  if (exists(name)) TRY(checkOwner(name, file));
  return removeAll(inboundId, name);
}

Result<void> KernelInterfaces::removeAll(std::int64_t inboundId, const std::string& interface) {
  if (exists(interface)) TRY(deleteLink(interface));
  if (HasProgram("nft")) {  // else the panel was moved here, and there is no table either
    TRY(Wrap(run({.Program = "nft", .Arguments = {"-f", "-"}, .Input = NatRemoval(inboundId)}),
             "amneziawgkern: removing NAT for {}", interface));
  }
  removeForwarding(interface);
  // Last, as it is what shows that the rest is the panel's own.
  std::error_code error;
  std::filesystem::remove(pathOf(interface), error);
  if (error) return Fail("amneziawgkern: removing private config {}: {}", interface, error.message());
  return {};
}

std::vector<std::int64_t> KernelInterfaces::FindLeftovers(
    const std::function<bool(std::int64_t)>& isKnown) const {
  std::vector<std::int64_t> ids;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, error)) {
    const std::string file = entry.path().filename();
    if (!file.ends_with(".conf")) continue;
    const std::string name = file.substr(0, file.size() - 5);
    const auto id = InboundOfKernelInterface(name);
    if (id && !isKnown(*id) && !readOwnFile(name).value_or("").empty()) ids.push_back(*id);
  }
  std::ranges::sort(ids);
  return ids;
}

Result<std::string> KernelInterfaces::Dump(const KernelInterface& interface) const {
  const std::string& name = interface.Config.Name;
  return Wrap(run({.Program = "awg", .Arguments = {"show", name, "dump"}}), "amneziawgkern: awg show {} dump",
              name);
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

Result<void> KernelInterfaces::createLink(const KernelConfig& config) {
  const std::string& name = config.Name;
  std::vector<Command> steps{
      {.Program = "ip", .Arguments = {"link", "add", "dev", name, "type", "amneziawg"}},  // loads the module
      {.Program = "awg", .Arguments = {"setconf", name, pathOf(name)}},
  };
  for (const std::string& address : config.Addresses)
    steps.push_back({.Program = "ip", .Arguments = {"-4", "address", "add", address, "dev", name}});
  steps.push_back(
      {.Program = "ip", .Arguments = {"link", "set", "dev", name, "mtu", std::to_string(config.MTU), "up"}});
  for (const Command& step : steps)
    TRY(Wrap(run(step), "amneziawgkern: {} {}", step.Program, Join(step.Arguments, " ")));
  return {};
}

Result<void> KernelInterfaces::deleteLink(const std::string& interface) {
  auto deleted = run({.Program = "ip", .Arguments = {"link", "del", "dev", interface}});
  if (!exists(interface)) return {};
  if (deleted) return Fail("amneziawgkern: ip link del {} left the interface running", interface);
  return Wrap(std::move(deleted).error(), "amneziawgkern: ip link del {}", interface);
}

Result<void> KernelInterfaces::writeFile(const KernelConfig& config) {
  TRY(Wrap(MakeFolder(folder_), "amneziawgkern: creating {}", folder_));
  std::error_code ignored;
  std::filesystem::permissions(folder_, std::filesystem::perms::owner_all, ignored);
  return Wrap(WriteFile(pathOf(config.Name), config.File, 0600), "amneziawgkern: writing config");
}

Result<void> KernelInterfaces::applyFile(const KernelConfig& config) {
  TRY(writeFile(config));
  return Wrap(run({.Program = "awg", .Arguments = {"syncconf", config.Name, pathOf(config.Name)}}),
              "amneziawgkern: awg syncconf {}", config.Name);
}

Result<void> KernelInterfaces::applyNat(const KernelConfig& config) {
  TRY(Wrap(run({.Program = "nft", .Arguments = {"-f", "-"}, .Input = config.Nat}),
           "amneziawgkern: applying NAT for {}", config.Name));
  return enableIPv4Forwarding(config);
}

// Where another firewall drops forwarded traffic, these rules let that of the interface pass. Failures are
// only logged: most hosts need no such rule. Returns whether the rules are in place.
bool KernelInterfaces::allowForwarding(const KernelConfig& config) {
  removeForwarding(config.Name);
  if (config.Egress.empty() || !HasProgram("iptables")) return false;
  const std::string comment = commentOf(config.Name);
  const Words rules[] = {
      {"-I", "FORWARD", "1", "-i", config.Name, "-o", config.Egress, "-m", "comment", "--comment", comment,
       "-j", "ACCEPT"},
      {"-I", "FORWARD", "1", "-i", config.Egress, "-o", config.Name, "-m", "conntrack", "--ctstate",
       "RELATED,ESTABLISHED", "-m", "comment", "--comment", comment, "-j", "ACCEPT"},
  };
  bool areAdded = true;
  for (const Words& rule : rules) {
    if (logger::WarnIfFailed(run(iptables(rule)), "amneziawgkern: adding FORWARD accept for {}", config.Name))
      areAdded = false;
  }
  return areAdded;
}

void KernelInterfaces::removeForwarding(const std::string& interface) {
  if (!HasProgram("iptables")) return;
  const auto rules = forwardRules(interface);
  if (logger::WarnIfFailed(rules, "amneziawgkern: listing FORWARD rules")) return;
  for (Words rule : *rules) {
    rule[0] = "-D";
    logger::WarnIfFailed(run(iptables(std::move(rule))), "amneziawgkern: removing FORWARD accept for {}",
                         interface);
  }
}

// Returns the rules that allowForwarding has added, each beginning with "-A".
Result<std::vector<KernelInterfaces::Words>> KernelInterfaces::forwardRules(
    const std::string& interface) const {
  std::vector<Words> rules;
  for (const std::string& line : Split(TRY(run(iptables({"-S", "FORWARD"}))), '\n'))
    if (Words words = wordsOf(line); hasComment(words, commentOf(interface)))
      rules.push_back(std::move(words));
  return rules;
}

}  // namespace servers::amneziawg
