#pragma once

#include <chrono>
#include <map>
#include <string>
#include <vector>

// How a node serves its clients, as far as its latest probes have told.
struct NodeService {
  int Unanswered = 0;  // probes in a row
  std::chrono::steady_clock::time_point AnsweredAt;  // the latest time
  int Stopped = 0;  // answers in a row without a running core
  std::map<std::string, std::string> LeftOut;  // see NodeHeartbeat
  std::vector<std::string> BeyondIPs;
};
