#include "animgraphdoclib/documentobject.h"

#include "animgraphdoclib/graph.h"
#include "animgraphdoclib/logmanager.h"
#include "reflection/attributes.h"

CAnimGraphDoc_DocumentContext::CAnimGraphDoc_DocumentContext(CAnimGraphDoc_Graph& graph)
    : m_Graph(graph), m_pLogManager(new CAnimGraphLogManager),
      m_pSubGraphManager(new CAnimGraphDoc_SubGraphManager(*this)) {}
CAnimGraphDoc_DocumentContext::~CAnimGraphDoc_DocumentContext() = default;

// --- Questions ------------------------------------------------------------------------------------------

static void CollectDeclaredIDs(void* object, const ClassInfo& info, AnimGraphDocUsedIDs& used) {
    if (info.base) CollectDeclaredIDs(info.operate(ClassOperation::ToBase, object), *info.base, used);
    for (const FieldInfo& field : info.fields) {
        const void* member = static_cast<char*>(object) + field.offset;
        if (field.property) continue;
        if (field.type->classInfo == &AnimParamID::s_classInfo && field.type->kind == TypeKind::Class)
            used.Add(*static_cast<const AnimParamID*>(member));
        if (field.type->classInfo == &AnimTagID::s_classInfo && field.type->kind == TypeKind::Class)
            used.Add(*static_cast<const AnimTagID*>(member));
    }
}

void CAnimGraphDoc_Object::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CollectDeclaredIDs(GetCompleteObject(), GetClassInfo(), used);
}

CUtlString GetAnimGraphDocObjectName(const Reflection::Object& object) {
    const auto value = Reflection::CValueRef::To(object);
    auto* name = object.GetTypeInfo().FindAttribute<Attribute::ObjectName>();
    const CUtlString text = name ? name->m_Value.get.Get(value) : CUtlString();
    return text.IsEmpty() ? CUtlString(object.GetTypeInfo().GetFriendlyName()) : text;
}
