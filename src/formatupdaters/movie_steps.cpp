#include "formatupdaters/steps.h"

constinit const std::array<DmUpdateStep_t, 21> g_MovieSteps{};
constinit const std::array<DmUpdateStep_t, 21> g_ModelSteps{};
constinit const std::array<DmUpdateStep_t, 21> g_SessionSteps{};
constinit const std::array<DmUpdateStep_t, 3> g_PresetSteps{};
constinit const std::array<DmUpdateStep_t, 1> g_ParticleSteps{};
