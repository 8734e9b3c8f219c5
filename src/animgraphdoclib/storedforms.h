#pragma once
// What a document's file says of each object, while the document is loaded and saved.

#include "animgraphdoclib/graph.h"
#include "schemalib/transfer.h"

struct AnimGraphDocStoredForms {
    static constexpr uint32_t kID = TransferInterfaceID("FORM");

    std::shared_ptr<CKeyValues3Context> m_pFile; // while loading

    struct Saved {
        int depth;
        KeyValues3* table;
        const CAnimGraphDoc_Object* object;
    };
    std::vector<Saved> m_Saved{}; // while saving

    void Remember(CAnimGraphDoc_SubGraph& document) const;
    // Into the saved document.
    void Restore(const CAnimGraphDoc_SubGraph& document, KeyValues3& root);
};
