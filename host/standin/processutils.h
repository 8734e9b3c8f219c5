#pragma once
// Starts programs on this machine.

#include "iface/processutils.h"

#include <memory>

class StandInHost;

std::shared_ptr<IProcessUtils> MakeProcessUtils(StandInHost& host);
