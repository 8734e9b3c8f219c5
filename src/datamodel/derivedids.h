#pragma once
// Until the end of the scope, the ids of new elements follow from this one and from their order, unless somebody has
// them already. What is made anew for each file so is the same in all of them:
//
//     const CDmDerivedIds ids(GetSavedId(node));
//     node.PreSaveToFile();

#include "datamodel/handles.h"

class CDmDerivedIds {
public:
    explicit CDmDerivedIds(const DmElementId_t& source);
    CDmDerivedIds(const CDmDerivedIds&) = delete;
    ~CDmDerivedIds();

    static DmElementId_t Next(); // of the innermost scope; none outside of all

private:
    const DmElementId_t m_Source;
    uint32_t m_nCount = 0;
    CDmDerivedIds* const m_pOuter;
};
