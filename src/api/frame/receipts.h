// Makes a change once even if the panel was killed before it could answer, and the request is repeated.
//
// What Repeats knows ends with the process. For a change that adds to what is there, such as 30 more days,
// that is too soon, so its write leaves a receipt in the database. A repeat that finds it is refused with
// 410.
#pragma once

#include "api/frame/route.h"

namespace api {

// Returns the answer of `make`, which makes the change in one write, the first of the calling thread.
web::Response MakeOnce(const Services& panel, const web::Request& request,
                       const std::function<web::Response()>& make);

}  // namespace api
