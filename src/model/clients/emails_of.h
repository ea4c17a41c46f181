#pragma once

#include <string>
#include <vector>

// Returns the emails of clients, traffic rows or whatever else has an `Email`, in their order.
std::vector<std::string> EmailsOf(const auto& clients) {
  std::vector<std::string> emails;
  for (const auto& client : clients) emails.push_back(client.Email);
  return emails;
}
