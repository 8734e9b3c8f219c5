#pragma once
// Folders, which only group nodes, and nodes that hold a whole document.

#include "modeldoc/modeldoc.h"

class CModelDocFolder final : public CModelDocNode {
public:
    FIELDS(CModelDocFolder)
    END_FIELDS
    bool IsFolder() const override { return true; }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// A model that is built out of parts of this one. Its document isn't saved with this one.
class CModelDocChildDocument final : public CModelDocNode {
public:
    FIELDS(CModelDocChildDocument)
    END_FIELDS

    CModelDoc* GetOrCreateDocument();
    // "models/props/crate/piece1.kmdl" for the node piece1 of "models/props/crate.kmdl". Empty when that has an "@".
    CUtlString BuildModelPath(const char* parentModelPath) const;

    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ChildDocumentViewer"); }

private:
    std::unique_ptr<CModelDoc> m_pOwnDocument;
};
