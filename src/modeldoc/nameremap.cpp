#include "modeldoc/nameremap.h"

bool CModelDocNameRemapTable::RemapString(CUtlString& text, CModelDocNode* node) const {
    const auto found = m_Names.find(text);
    if (found == m_Names.end()) return false;
    if (node) node->MarkModified();
    text = found->second;
    return true;
}

bool CModelDocNameRemapTable::RemapStringList(CUtlVector<CUtlString>& texts, CModelDocNode* node) const {
    bool any = false;
    for (CUtlString& text : texts) any |= RemapString(text, node);
    return any;
}

bool CModelDocNode::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = false;
    for (IBaseToolAttr* attribute : GetStaticAttributes()) {
        const int editor = attribute->GetEditKind();
        IToolAttr_Value* value = editor == EDIT_BONE || editor == EDIT_JOINT ? attribute->AsValue() : nullptr;
        if (!value) continue;
        CUtlString text;
        value->GetValueAsString(GetPath(), &text);
        if (table.RemapString(text, nullptr)) any |= value->SetValueFromString(GetPath(), text.Get());
    }
    return any;
}
