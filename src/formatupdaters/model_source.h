#pragma once
// Where a model document has its model, and which tool exported it. The tools store their axes differently.

#include "datamodel/element.h"

#include <optional>

enum class DmxModelSource_t : int { Unknown, Maya, Modo, SketchUp, Tolmer, Houdini, Fbx, XwUtils };
const char* GetModelSourceName(DmxModelSource_t source);

CDmElement* FindModel(CDmElement* root);
CDmElement* FindModelRoot(CDmElement* element); // the document's root, from itself or from its model

DmxModelSource_t GetModelSource(CDmElement* root);

// As "DmeAxisSystem" elements have them.
struct AxisSystem {
    int upAxis, forwardParity, coordSys;
};
// What the source and the model's "upAxis" imply, if anything.
std::optional<AxisSystem> GetDefaultAxisSystem(CDmElement* root);
