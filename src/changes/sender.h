// Who asks for a change.
#pragma once

namespace changes {

// A master manages this panel as its node. It has validated what it sends, and keeps the directory of its
// clients itself.
enum class Sender { Panel, Master };

}  // namespace changes
