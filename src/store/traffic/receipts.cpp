/*
 * Keeps a row for each charged batch, so that the insert itself tells whether a batch is new.
 */
#include "store/traffic/receipts.h"

namespace store {

Result<bool> AddReceipt(Write& write, const std::string& batchId) {
  if (batchId.empty()) return Fail("TUIC traffic batch has no ID");
  // On a conflict nothing is inserted, so the count is 0 and the result false.
  return TRY(write.Execute("INSERT INTO tuic_traffic_receipts (id) VALUES (?) ON CONFLICT DO NOTHING",
                           batchId)) > 0;
}

Result<void> DeleteReceipt(Write& write, const std::string& batchId) {
  return write.Execute("DELETE FROM tuic_traffic_receipts WHERE id = ?", batchId);
}

}  // namespace store
