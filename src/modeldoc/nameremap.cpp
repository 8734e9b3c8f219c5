/*
 * Looks up names in the table and writes the new ones into strings, lists and a node's bone
 * attributes. RemapReferences takes each such attribute as text and writes back what the table
 * has.
 */
#include "modeldoc/nameremap.h"

bool CModelDocNameRemapTable::RemapString(CUtlString& text, CModelDocNode* node) const {
    const auto found = m_Names.find(text);
    if (found == m_Names.end()) return false;
    if (node) node->MarkModified();
    // Each text is looked up once, so entries a to b and b to a swap the two names.
    text = found->second;
    return true;
}

bool CModelDocNameRemapTable::RemapStringList(CUtlVector<CUtlString>& texts, CModelDocNode* node) const {
    bool any = false;
    for (CUtlString& text : texts) any |= RemapString(text, node);
    return any;
}

static bool NamesBone(int editKind) {
    switch (editKind) {
    case EDIT_BONE:
    case EDIT_JOINT:
    case EDIT_PHYSICS_BODY: // a body is called as its bone
    case EDIT_PARENT_PHYSICS_BODY: return true;
    default: return false;
    }
}

bool CModelDocNode::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = false;
    for (IBaseToolAttr* attribute : GetStaticAttributes()) {
        IToolAttr_Value* value = NamesBone(attribute->GetEditKind()) ? attribute->AsValue() : nullptr;
        if (!value) continue;
        CUtlString text;
        value->GetValueAsString(GetPath(), &text);
        // Null, since the text is a local copy here.
        if (table.RemapString(text, nullptr)) any |= value->SetValueFromString(GetPath(), text.Get());
    }
    return any;
}
