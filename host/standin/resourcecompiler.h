#pragma once
// A resource compiler for any kind of source file.

#include "iface/resourcecompiler.h"

#include <memory>

class StandInHost;

std::shared_ptr<IResourceCompilerSystem> MakeResourceCompiler(StandInHost& host);
