// Reads the figures of the container in which the panel runs. /proc describes the whole machine there, or
// only partly the container, so they come from the container's control group.
//
// Needs control groups of version 2, mounted so that the container's is the root, as LXC, Docker and Podman
// do. Anywhere else there is no container as far as this class knows. Thread-safe.
#pragma once

#include "host/machine.h"

namespace host {

// What can't be read is nullopt.
struct ContainerStats {
  std::string Scope;  // the container's kind, such as "lxc" or "docker"
  std::optional<std::chrono::microseconds> CPU;  // processor time since the container started
  std::optional<double> CPUs;  // its quota in processors; also nullopt without a quota
  std::optional<Usage> Mem;  // Total is the largest integer without a limit
  std::optional<Usage> Swap;  // Total is the largest integer without a limit
  std::optional<std::int64_t> Uptime;  // seconds
};

class ContainerReader {
 public:
  // `root` is put in front of all paths.
  explicit ContainerReader(std::string root = "");

  // Returns nullopt outside a container.
  std::optional<ContainerStats> Read() const;

  // Whether the history must keep the container's figures apart from those of a whole machine.
  bool UseScopedHistory() const { return !scope_.empty(); }

 private:
  std::string read(const std::string& path) const;
  std::string readGroup(const std::string& name) const { return read("/sys/fs/cgroup/" + name); }
  std::string findScope() const;
  std::optional<Usage> readUsage(const std::string& controller) const;
  std::optional<std::int64_t> readUptime() const;

  const std::string root_;
  const std::string scope_;
};

}  // namespace host
