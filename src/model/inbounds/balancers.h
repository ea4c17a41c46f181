// The rules of subscription balancers. The record is in model/inbounds/hosts.h.
#pragma once

#include "model/inbounds/hosts.h"

// Returns the balancer as it is stored: remark trimmed, defaults filled in, and without the weights of
// inbounds that aren't members. Doesn't check that the inbounds exist.
Result<SubBalancer> ValidateSubBalancer(SubBalancer balancer);
