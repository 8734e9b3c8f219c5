/*
 * Asks the material system whether a material can be had, and when it can't, registers the node to
 * be drawn anew once the file is written.
 */
#include "mapdoc/mesh/missingmaterials.h"

#include "common/resourcename.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "mapdoc/mapnode.h"
#include "mapdoc/missingresources.h"

bool IsMaterialMissing(const CMaterialHandle& material) {
    // Without a material system nothing counts as missing, so no node starts to wait.
    return g_pMaterialSystem2 && (!material || !g_pMaterialSystem2->GetMaterial(material.Get()));
}

void ShowWhenMaterialWritten(TextView name, const CMapNode& node, void (*show)(CMapNode&)) {
    if (!name.empty()) ShowWhenWritten(ComposeResourceFileName(name, ResourceType("kmat")), node, show);
}

CMaterialHandle LoadDrawnMaterial(TextView name, const CMapNode& node) {
    const CMaterialHandle material = LoadMaterial(name);
    if (IsMaterialMissing(material))
        ShowWhenMaterialWritten(name, node, [](CMapNode& waiting) { waiting.InvalidateRenderables(); });
    return material;
}
