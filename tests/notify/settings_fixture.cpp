/*
 * Gives a test the panel's settings in a database of its own; the schema is prepared before texts
 * are stored, and a failure throws its reason.
 */
#include "notify/settings_fixture.h"

#include "store/schema/tables.h"

namespace test {

StoredSettings::StoredSettings(const store::Settings::Texts& texts) {
  if (const auto ready = store::PrepareSchema(database_); !ready)
    throw std::runtime_error(ready.error().Text);
  Set(texts);
}

void StoredSettings::Set(const store::Settings::Texts& texts) {
  if (const auto stored = Settings.SetAll(texts); !stored) throw std::runtime_error(stored.error().Text);
}

}  // namespace test
