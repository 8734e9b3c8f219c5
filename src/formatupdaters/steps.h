#pragma once
// A step for each format version: the first brings a document from version 1 to 2.

#include "datamodel/documents.h"

#include <array>

extern const std::array<DmUpdateStep_t, 34> g_MapSteps;
extern const std::array<DmUpdateStep_t, 21> g_MovieSteps;
extern const std::array<DmUpdateStep_t, 21> g_ModelSteps;
extern const std::array<DmUpdateStep_t, 21> g_SessionSteps;
extern const std::array<DmUpdateStep_t, 3> g_PresetSteps;
extern const std::array<DmUpdateStep_t, 1> g_ParticleSteps;
