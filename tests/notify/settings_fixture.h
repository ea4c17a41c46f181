// The panel's settings in a database of their own.
#pragma once

#include "store/panel/settings.h"
#include "support/temporary_folder.h"

namespace test {

class StoredSettings {
 public:
  explicit StoredSettings(const store::Settings::Texts& texts = {});

  void Set(const store::Settings::Texts& texts);

 private:
  const TemporaryFolder folder_;
  db::Database database_{db::Sqlite(folder_ / "panel.db")};
  store::Writer writer_{database_, SystemClock};
  const Codec codec_;

 public:
  store::Settings Settings{database_, writer_, codec_, Environment()};
};

}  // namespace test
