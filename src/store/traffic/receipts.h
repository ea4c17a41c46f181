// Receipts of charged batches of traffic, by the batch's id. Whoever isn't sure that a batch has been charged
// can charge it again: the second time finds the receipt.
#pragma once

#include "store/writer.h"

namespace store {

// Records that this write charges the batch. Returns false if it has been charged already.
Result<bool> AddReceipt(Write& write, const std::string& batchId);

// Deletes the receipt of a batch that is known to be charged, and that nobody will charge again.
Result<void> DeleteReceipt(Write& write, const std::string& batchId);

}  // namespace store
