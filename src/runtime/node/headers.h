// What a master and its node agree on beyond the API: headers in which they tell each other what they have,
// and which older panels ignore.
#pragma once

#include <cstddef>

namespace runtime {

// In a request for the inbounds: the master's GUID.
inline constexpr const char* MasterHeader = "X-kor-Master";

// In a request for the status: what the master claims, see runtime/node/leadership.h. In the answer to that:
// what others have claimed there, or NoClaims.
inline constexpr const char* ClaimHeader = "X-kor-Claim";
inline constexpr const char* OthersHeader = "X-kor-Others";
inline constexpr const char* NoClaims = "none";

// In the answer to MasterHeader: the latest mark that this master has left, see store/nodes/sync_marks.h, or
// NoMark. In a request that changes inbounds or clients: the marks of which one was there when it was sent,
// separated by blanks. If there is another one, the request comes too late, and the answer has the status
// 409.
inline constexpr const char* MarkHeader = "X-kor-Mark";
inline constexpr const char* NoMark = "none";

// In a request that replaces an inbound: the state of the inbound that it is made for, see StateOf
// (runtime/node/inbound_form.h). In one that replaces or detaches a client: the date of the form that it is
// made from. If the inbound has another state, or the client a later form, the answer has the status 409.
inline constexpr const char* StateHeader = "X-kor-State";

// What a master packs with zstd unpacks to no more: an inbound with 50,000 clients takes up to 50 MB. It
// sends longer bodies as they are.
inline constexpr std::size_t LongestPackedBody = 64 << 20;

}  // namespace runtime
