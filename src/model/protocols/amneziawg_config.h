// The obfuscation parameters as lines of a configuration file's [Interface] section, in the form that the
// tools of the kernel and the apps of clients share.
#pragma once

#include "model/protocols/amneziawg_obfuscation.h"

struct ObfuscationLine {
  std::string Text;  // "Jc = 4"
  bool IsCommon = false;  // both ends of a tunnel must have the same value
};

std::vector<ObfuscationLine> ObfuscationLines(const Obfuscation31& parameters);
