// How the declared members of element classes become attributes.

#include "datamodel/members.h"

#include "datamodel/element.h"
#include "schemalib/transfer.h"

template <class T> CDmAttribute* CDmMemberArray<T>::Init(CDmElement* owner, TextView name, uint32_t flags) {
    this->m_pAttribute = owner->AddExternalAttribute(name, ArrayTypeOf(DmValueType<T>::type), &m_Value);
    if (this->m_pAttribute) this->m_pAttribute->AddFlag(flags);
    return this->m_pAttribute;
}
#define INIT(T, ...) template CDmAttribute* CDmMemberArray<T>::Init(CDmElement*, TextView, uint32_t);
DM_VALUE_TYPES(INIT)

// The member's value stays as its constructor left it: that is its default.
CDmAttribute* AddMemberAttribute(CDmElement& owner, const char* name, DmAttributeType_t type, void* storage) {
    return owner.AddAttribute(g_pDataModel->GetSymbol(name), type, storage);
}

void CDmElement::BindMembers(void* part, const ClassInfo& info) {
    if (info.base) BindMembers(info.operate(ClassOperation::ToBase, part), *info.base);
    for (const FieldInfo& field : info.fields) {
        const DmMemberTypeInfo* type = GetDmMemberType(field);
        if (!type) continue;
        CDmAttribute* attribute = type->bind(static_cast<char*>(part) + field.offset, *this, field.Key());
        if (type->elementClass && type->elementClass != &CDmElement::s_classInfo)
            attribute->SetElementTypeSymbol(g_pDataModel->GetSymbol(type->elementClass->Name()));
        if (field.options.flags & DMMEMBER_NEW_ELEMENT && !g_pDataModel->IsUnserializing())
            attribute->SetValue(g_pDataModel->CreateElement(type->elementClass->Name(), "", m_FileId));
        attribute->AddFlag(field.options.elementFlags);
    }
}

// --- What the schema library does with such members -----------------------------------------------------

// It leaves them alone: attributes are stored in element documents and copied with CDmElement::CopyAttributesTo.
static void Refuse(IErrorListener& context) {
    context.ReportFormattedError("The attributes of elements are stored in element documents only");
}

constinit const CustomFunctions dmMemberFunctions{
    .save = [](const void*, KeyValues3&, CKV3TransferSaveContext& context) { Refuse(context); },
    .load = [](void*, const KeyValues3&, CKV3TransferLoadContext& context) { Refuse(context); },
    .copy = [](void*, const void*) {},
    .equal = [](const void*, const void*) { return true; },
    .change = nullptr};
