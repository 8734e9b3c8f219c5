#include "formatupdaters/steps.h"

constinit const std::array<DmUpdateStep_t, 34> g_MapSteps{};
