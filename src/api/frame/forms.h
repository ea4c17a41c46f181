// Request bodies that several routes share.
#pragma once

#include "base/json/fields.h"

namespace api {

// Switches something on or off.
struct EnableForm {
  bool Enable = false;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&EnableForm::Enable>("enable")};
    return fields;
  }
};

}  // namespace api
