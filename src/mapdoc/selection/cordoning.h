#pragma once
// Hides what lies outside of the map's cordons while the user works inside of them.

#include "mapdoc/boxes/box.h"
#include "mapdoc/mapdoc.h"

class CCordonMgr final : public IMapDocService {
public:
    explicit CCordonMgr(CMapDoc& document);

    bool IsOn() const;
    void SetOn(bool on); // saved with the map

private:
    bool IsNodeShown(const CMapNode& node) const override;
    void OnFrameUpdate() override; // nodes may have come in or gone out
    static void Refresh(void* manager, const void* event = nullptr);

    CMapDoc& m_Document;
    mutable std::optional<CUtlVector<CMapCordon*>> m_Cordons; // nothing: not known
    const CToolEventRegistration m_OnChanged, m_OnLoaded, m_OnUnloaded;
};
