/*
 * Keeps a proxy's preview valid only while it has a target and, directly in a world, while an
 * element of the same file refers to it as "rootPreviewInstance".
 */
#include "mapdoc/proxies/proxyinstance.h"

CLASS(CMapProxyInstance, CMapInstance)

bool CMapProxyInstance::IsNodeValid() const {
    if (!GetTarget()) return false;
    if (GetParent() != GetParentWorld()) return CMapInstance::IsNodeValid();
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (TextView(attribute.GetName()) == "rootPreviewInstance" && attribute.GetOwner()->GetFileId() == GetFileId())
            return CMapInstance::IsNodeValid();
    return false;
}
