#pragma once
// Shows for a proxy node what the proxy stands for. It belongs to the proxy and is never edited itself.

#include "mapdoc/instances/instance.h"

class CMapProxyInstance : public CMapInstance {
public:
    FIELDS(CMapProxyInstance)
    FIELD(CDmMemberElement<CMapNode>, m_SourceProxy, {}, .key = "sourceProxy", .elementFlags = DMATTRIBUTE_NEVER_FOLLOW)
    END_FIELDS

    MapInstanceKind GetInstanceKind() const override { return MapInstanceKind::Proxy; }
    int GetTransformCapabilities() const override { return 0; }
    bool AddChild(CMapNode* child) override { return CMapNode::AddChild(child); } // what it shows is the user's
    bool CanSetPivot() const override { return false; }
    bool ShouldSaveToFile() const override { return !m_SourceProxy || m_SourceProxy->SavesPreview(); }
    // Directly in the world, it is left over unless a proxy has it as its preview.
    bool IsNodeValid() const override;
    CUtlString GetDisplayName() const override { return "Proxy Instance"; }
};
