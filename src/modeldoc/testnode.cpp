/*
 * Registers the test node and its enum, supplies the choices that editors offer, and stores the
 * embedded structure by hand. SaveMembers and LoadMembers share one walk over a list of names, so
 * both directions treat the same members in the same way.
 */
#include "modeldoc/testnode.h"

#include "schemalib/transfer.h"
#include "schemalib/values.h"

ENUM_ROWS(ModelDocTestEnum_t, TEST_ENUM_VALUES, .anyCase = true)
CLASS(CModelDocTestStruct, void, .save = CALL(CModelDocTestStruct::SaveMembers),
      .load = CALL(CModelDocTestStruct::LoadMembers))
MODEL_NODE(TestNode, CModelDocTestNode, CModelDocNode, .parents = {"RootNode"},
           .description = "Test/example node - has no effect.")

const ToolAttrHooks CModelDocTestStruct::kThreeChoices{
    .choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
        for (const char* text : {"Choice A", "Choice B", "Choice C"}) choices.push_back({0, text, "", 0});
    }};
const ToolAttrHooks CModelDocTestNode::kZeroAndOne{
    .choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
        choices.push_back({0, "zero", "", 0});
        choices.push_back({1, "one", "", 0});
    }};

// Calls `visit` with the address of each member that documents hold.
template <class Visit> static void ForEachStoredMember(const CModelDocTestStruct& object, const Visit& visit) {
    // The order of the names is the order of writing. A member that isn't named here, such as
    // m_NoMemberIntA, is neither written nor reset, so after a load it still has its 5.
    for (const std::string_view name : {"m_Int", "m_Str", "m_IntArray", "m_TestEnum", "m_EnumArray"})
        for (const FieldInfo& field : CModelDocTestStruct::s_classInfo.fields)
            if (field.name == name) visit(field, reinterpret_cast<const char*>(&object) + field.offset);
}

void CModelDocTestStruct::SaveMembers(CKV3TransferSaveContext& context) const {
    ForEachStoredMember(*this, [&](const FieldInfo& field, const void* value) {
        SaveValue(*field.type, value, *context.CurrentObject()->AddMember(field.name), context);
    });
}

void CModelDocTestStruct::LoadMembers(CKV3TransferLoadContext& context) {
    static const KeyValues3 none;
    ForEachStoredMember(*this, [&](const FieldInfo& field, const void* value) {
        // A missing member is loaded from an empty value instead of being skipped, which turns
        // m_Int into 0 and not into its default 7.
        const KeyValues3& stored = *context.CurrentObject()->FindMember(field.name, nullptr, &none);
        LoadValue(*field.type, const_cast<void*>(value), stored, context);
    });
}
