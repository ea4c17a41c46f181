// Runs the core's executable on a document that exists only for that run, and reads why it refused it.
#pragma once

#include "core/program/executable.h"

namespace core {

struct DocumentRun {
  Finished Answer;
  std::string Output;  // the content of the file that the arguments name as "OUTPUT"
};

// The document's path becomes the last argument. Fails if the executable can't be run or doesn't end in time.
Result<DocumentRun> RunOnDocument(const Context& context, const Environment& environment,
                                  const std::string& document, std::vector<std::string> arguments);

inline constexpr ErrorKind RefusedByCore;

// Returns the reason in the core's words, without the document's path.
Error RefusalIn(const DocumentRun& run);

// Whether the run was killed or lacked memory, so that it says nothing about the document.
bool WasCutShort(const Error& refusal);

// Whether the refusal may be cached. A missing file or a killed run may not happen again.
bool IsLasting(const Error& refusal);

// Identifies the version of the executable and of the geodata files, to which a document may refer.
std::string CoreStamp(const Environment& environment);

}  // namespace core
