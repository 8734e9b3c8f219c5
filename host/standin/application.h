#pragma once
// What gameinfo.gi says of the game.

#include "iface/application.h"

#include <memory>

class StandInHost;

std::shared_ptr<IApplication> MakeApplication(StandInHost& host);
