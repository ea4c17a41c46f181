/*
 * Runs the core's executable and turns what it prints into the answers for the inbound forms. Key
 * pairs come from core::MakeKeyPair, while ECH and VLESS encryption go through linesOf and are
 * picked out of the printed lines, so they depend on the layout of that output. For VLESS
 * encryption the printed variants are parsed first, and further modes are then derived from them
 * by changing text, without running the core again.
 */
#include "host/keys.h"

#include "base/text/text.h"
#include "core/program/executable.h"

namespace host {
namespace {

std::string unquoted(std::string_view text) {
  // Text of only quotes and spaces, or none, becomes empty: npos is cut to the size here, and in
  // the next line npos + 1 wraps to 0.
  text.remove_prefix(std::min(text.find_first_not_of("\" "), text.size()));
  return std::string(text.substr(0, text.find_last_not_of("\" ") + 1));
}

// Makes a stable id from a printed label: "ML-KEM-768" becomes "mlkem768", also with more words
// around it. A label with neither known name yields its own lower-case letters without dashes,
// underscores and spaces.
std::string vlessEncAuthID(std::string_view label) {
  std::string id = LowerAscii(label);
  std::erase_if(id, [](char c) { return c == '-' || c == '_' || c == ' '; });
  for (const char* known : {"mlkem768", "x25519"})
    if (id.contains(known)) return known;
  return id;
}

std::vector<VlessAuth> parseVlessEncAuths(const std::vector<std::string>& lines) {
  std::vector<VlessAuth> auths;
  for (const std::string& line : lines) {
    // Splits at the first colon, so the value may contain others.
    const std::size_t colon = line.find(':');
    if (colon == line.npos) continue;
    const std::string name = Trim(line.substr(0, colon));
    std::string value = Trim(line.substr(colon + 1));
    if (name == "Authentication") auths.push_back({.Id = vlessEncAuthID(value), .Label = value});
    // A key belongs to the last "Authentication" line above it. Lines before the first one have no
    // entry to go to, and back() needs one.
    if (auths.empty()) continue;
    if (value.ends_with(',')) value.pop_back();
    // The names are compared with their quotes, as these lines are printed like JSON. From
    // "decryption": "a.native.b", the comma goes first and then the quotes, which leaves
    // a.native.b.
    if (name == R"("decryption")") auths.back().Decryption = unquoted(value);
    if (name == R"("encryption")") auths.back().Encryption = unquoted(value);
  }
  return auths;
}

// Replaces the first ".native." only: "a.native.b" in mode "xorpub" becomes "a.xorpub.b". Other
// text is returned as it is.
std::string inMode(std::string text, const std::string& mode) {
  constexpr std::string_view native = ".native.";
  const std::size_t place = text.find(native);
  return place == text.npos ? text : text.replace(place, native.size(), "." + mode + ".");
}

std::vector<VlessAuth> deriveVlessEncModes(const std::vector<VlessAuth>& auths) {
  std::vector<VlessAuth> derived;
  for (const VlessAuth& auth : auths)
    for (const std::string mode : {"xorpub", "random"}) {
      VlessAuth other{.Id = auth.Id + "_" + mode,
                      .Label = fmt::format("{} ({})", auth.Label, mode),
                      .Decryption = inMode(auth.Decryption, mode),
                      .Encryption = inMode(auth.Encryption, mode)};
      // Without ".native." in either key the result would be the same variant under another name,
      // so it is dropped.
      if (other.Decryption != auth.Decryption || other.Encryption != auth.Encryption)
        derived.push_back(std::move(other));
    }
  return derived;
}

// Apps ignore an ECH configuration whose public name is no domain of several labels.
bool isPublicName(const std::string& name) {
  const auto isLabel = [](const std::string& label) {
    // isalnum needs the unsigned char, as negative values are undefined for it.
    return !label.empty() && !label.starts_with('-') && !label.ends_with('-') &&
           std::ranges::all_of(label, [](unsigned char c) { return std::isalnum(c) || c == '-'; });
  };
  const std::vector<std::string> labels = Split(name, '.');
  // "example.com" passes; "localhost" has a single label, and "a_b.com" has a character that isn't
  // allowed.
  return labels.size() > 1 && std::ranges::all_of(labels, isLabel);
}

}  // namespace

std::span<const Field> MLDSA65Response::Fields() {
  static constexpr Field fields[] = {Key<&MLDSA65Response::Seed>("seed"),
                                     Key<&MLDSA65Response::Verify>("verify")};
  return fields;
}

std::span<const Field> MLKEM768Response::Fields() {
  static constexpr Field fields[] = {Key<&MLKEM768Response::Seed>("seed"),
                                     Key<&MLKEM768Response::Client>("client")};
  return fields;
}

std::span<const Field> EchResponse::Fields() {
  static constexpr Field fields[] = {Key<&EchResponse::ServerKeys>("echServerKeys"),
                                     Key<&EchResponse::ConfigList>("echConfigList")};
  return fields;
}

std::span<const Field> VlessAuth::Fields() {
  static constexpr Field fields[] = {
      Key<&VlessAuth::Id>("id"),
      Key<&VlessAuth::Label>("label"),
      Key<&VlessAuth::Decryption>("decryption").OmitEmpty(),
      Key<&VlessAuth::Encryption>("encryption").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> VlessEncResponse::Fields() {
  static constexpr Field fields[] = {Nested<&VlessEncResponse::Auths>("auths")};
  return fields;
}

Result<std::vector<std::string>> KeyGenerator::linesOf(std::vector<std::string> arguments) const {
  const Finished finished = TRY(RunCommand(context_, core::CoreCommand(environment_, std::move(arguments))));
  if (finished.Status != 0) return Fail("{}", finished.Describe());
  return Split(finished.Output, '\n');
}

// Fills Pair by position, so its first field must be the one for the secret and its second the one
// for the public part. Swapping them in the struct would still compile.
template <class Pair>
Result<Pair> KeyGenerator::newPair(const char* kind) const {
  core::KeyPair pair = TRY(core::MakeKeyPair(context_, environment_, kind));
  return Pair{std::move(pair.Secret), std::move(pair.Public)};
}

Result<MLDSA65Response> KeyGenerator::GetNewmldsa65() const { return newPair<MLDSA65Response>("mldsa65"); }

Result<MLKEM768Response> KeyGenerator::GetNewmlkem768() const {
  return newPair<MLKEM768Response>("mlkem768");
}

Result<EchResponse> KeyGenerator::GetNewEchCert(const std::string& serverName) const {
  std::vector<std::string> command{"tls", "ech"};
  // Any other name is left out without an error, and the core then chooses the public name itself.
  if (isPublicName(serverName)) command.insert(command.end(), {"--serverName", serverName});
  const auto lines = TRY(linesOf(std::move(command)));
  if (lines.size() < 4) return Fail("invalid ech cert\n");
  return EchResponse{.ServerKeys = lines[3], .ConfigList = lines[1]};  // each below its heading
}

Result<VlessEncResponse> KeyGenerator::GetNewVlessEnc() const {
  std::vector<VlessAuth> auths = parseVlessEncAuths(TRY(linesOf({"vlessenc"})));
  // The derived variants are complete in a vector of their own before the first is appended, so
  // the growth of auths can't disturb the loop over it.
  std::ranges::move(deriveVlessEncModes(auths), std::back_inserter(auths));
  return VlessEncResponse{std::move(auths)};
}

}  // namespace host
