/*
 * Turns the classes and enumerations that the header declares into the list g_SampleClasses, which
 * tests pass to RegisterClasses before they load objects by class name. The macros defined here
 * are input for make_class_list.h and so must come before its include. The functions at the end
 * are those that the resource and custom type templates call for the sample members, and the two
 * that CGroupNode names as its save and load hooks.
 */
#include "sample_classes.h"

#include "schemalib/transfer.h"

#define ONLY_LINKED_CLASSES // one of them isn't written yet
#define CLASS_LIST g_SampleClasses
#define CLASS_LIST_FILE "schemalib/tests/sample_classes.inc"
#include "schemalib/make_class_list.h"

ENUM_ROWS(PieceShape_t, PIECE_SHAPES)
ENUM_ROWS(PieceSize_t, PIECE_SIZES, .anyCase = true, .fallback = 7)

CLASS(CPieceId, void)
CLASS(CBaseNode, void)
CLASS(CPieceHandle, void, .missingMembersAreNull = true)
CLASS(CGroupNode, CBaseNode, .label = "Group", .storesClassName = true, .save = CALL(CGroupNode::SaveWatched),
      .load = CALL(CGroupNode::LoadWatched))
CLASS(CPieceNode, CBaseNode, .name = "Piece", .metadata = {{"MKDataRoot"}, {"MKDataNodeType", 1}})

void CGroupNode::SaveWatched(CKV3TransferSaveContext& context) const {
    context.CurrentObject()->SetMemberInt("watched", m_nWatched);
}
void CGroupNode::LoadWatched(CKV3TransferLoadContext& context) {
    m_nWatched = context.CurrentObject()->GetMemberInt("watched");
}

void GetResourceName(const ModelName& model, CUtlString& name) { name = model.name; }
void SetResourceName(ModelName& model, const char* name) { model.name = name; }
void GetResourceName(const MaterialHandle& material, CUtlString& name) { name = material.loaded; }

// The new `to` is 5 higher than the old one, so the result differs from what was there: {0, 0}
// becomes {1, 5}.
void ChangeValue(Range& range) { range = {range.to + 1, range.to + 5}; }
void SaveValue(const Range& range, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(CUtlString::CreateFormatted("%d..%d", range.from, range.to));
}
void LoadValue(Range& range, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    // Cleared first, since a text like "3..x" fills only `from` before the mismatch is reported.
    range = {};
    if (K_sscanf(stored.GetString(), "%d..%d", &range.from, &range.to) != 2)
        context.ReportFormattedError("'%s' is no range", stored.GetString());
}

uint32_t HashKey(const CPieceId& id) { return id.m_id; }
