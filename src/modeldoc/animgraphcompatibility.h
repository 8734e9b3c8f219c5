#pragma once
// Models that an animation graph animates. What that replaces is hidden in them.

class CModelDocNode;
class IBaseToolAttr;

bool RequiresAnimGraphCompatibility(const CModelDocNode* node);
// A member with the metadata "animgraph_incompatible" in such a model, or one that the node itself hides.
bool IsModelDocAttributeHidden(const CModelDocNode& node, IBaseToolAttr& attribute);
