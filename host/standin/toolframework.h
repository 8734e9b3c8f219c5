#pragma once
// Editors by name. Opening one is logged, since there are none.

#include "iface/toolframework.h"

#include <memory>

class StandInHost;

std::shared_ptr<IToolFramework2> MakeToolFramework(StandInHost& host);
