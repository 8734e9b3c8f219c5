#pragma once

#include "mapdoc/buildrecords.h"

class CFGDClass;
class CMapGameDataNode;

// How the user has posed the entity's model. None for entities that can't be posed.
std::vector<MapBone_t> GetPosedBones(const CMapGameDataNode& entity);
bool CanPoseBones(const CMapGameDataNode& entity);
bool CanPoseBones(const CFGDClass& gameClass);                                  // of entities
void SetPosedBones(CMapGameDataNode& entity, std::span<const MapBone_t> bones); // of one that can
