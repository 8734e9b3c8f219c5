#pragma once
// Materials that are written after the nodes that show them.

#include "mapdoc/mesh/materials.h"

class CMapNode;

bool IsMaterialMissing(const CMaterialHandle& material); // also when it was loaded, and its file has gone since
void ShowWhenMaterialWritten(TextView name, const CMapNode& node, void (*show)(CMapNode& node)); // as ShowWhenWritten
// What the node is drawn with. It is drawn anew when the material is only written later.
CMaterialHandle LoadDrawnMaterial(TextView name, const CMapNode& node);
