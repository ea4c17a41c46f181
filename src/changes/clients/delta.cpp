/*
 * Sorts an edit's swaps by email: renaming a to b puts b in Changed and a in Removed, deleting a
 * only fills Removed.
 */
#include "changes/clients/delta.h"

namespace changes {

store::ClientTables::Delta DeltaOf(const std::vector<ClientSwap>& clients) {
  store::ClientTables::Delta delta;
  for (const ClientSwap& swap : clients) {
    if (swap.After) delta.Changed.push_back(swap.After->Email);
    if (!swap.Before.empty() && (!swap.After || swap.After->Email != swap.Before))
      delta.Removed.push_back(swap.Before);
  }
  return delta;
}

}  // namespace changes
