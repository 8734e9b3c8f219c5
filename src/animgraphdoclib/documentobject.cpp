#include "animgraphdoclib/documentobject.h"

#include "animgraphdoclib/logmanager.h"
#include "animgraphdoclib/subgraphmanager.h"
#include "morv0/kv3text.h"
#include "reflection/attributes.h"
#include "schemalib/serialize.h"
#include "schemalib/storedform.h"
#include "storedforms.h"

#include <algorithm>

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

// --- What files say -------------------------------------------------------------------------------------

void CAnimGraphDoc_Object::RememberStoredForm(CKV3TransferLoadContext& context) {
    auto* forms = static_cast<AnimGraphDocStoredForms*>(context.FindInterface(AnimGraphDocStoredForms::kID));
    m_pStored = forms ? std::shared_ptr<const KeyValues3>(forms->m_pFile, context.CurrentObject()) : nullptr;
}

void CAnimGraphDoc_Object::KeepStoredForm(CKV3TransferSaveContext& context) const {
    auto* forms = static_cast<AnimGraphDocStoredForms*>(context.FindInterface(AnimGraphDocStoredForms::kID));
    if (forms && m_pStored) forms->m_Saved.push_back({context.ObjectDepth(), context.CurrentObject(), this});
}

void AnimGraphDocStoredForms::Remember(CAnimGraphDoc_SubGraph& document) const {
    document.m_pStored = {m_pFile, m_pFile->Root()};
}

static constexpr CKV3MemberName kClassMember[] = {"_class"};

static void KeepComments(KeyValues3& written, const KeyValues3& stored) {
    if (const KV3Annotation* comments = stored.GetAnnotation())
        if (KV3Annotation* own = written.GetAnnotationForWrite()) *own = *comments;
}

// Objects of the runtime don't remember their stored form. They are found again by a member that tells them apart.
static void KeepOwnedObjects(KeyValues3* written, const KeyValues3* stored, const ClassInfo& base,
                             const CKV3MemberName& identity) {
    for (int i = 0; written && stored && i < written->GetArrayElementCount(); ++i) {
        KeyValues3& own = *written->GetArrayElement(i);
        const KeyValues3* id = own.FindMember(identity);
        const ClassInfo* info = FindClass(own.GetMemberString("_class"), base);
        for (int j = 0; id && info && j < stored->GetArrayElementCount(); ++j) {
            const KeyValues3& former = *stored->GetArrayElement(j);
            const KeyValues3* formerId = former.FindMember(identity);
            if (!formerId || !id->IsEqual(*formerId)) continue;
            KeepStoredMembers(own, former, *info, kClassMember);
            KeepComments(own, former);
            break;
        }
    }
}

void AnimGraphDocStoredForms::Restore(const CAnimGraphDoc_SubGraph& document, KeyValues3& root) {
    // Inner objects first: where nothing has changed, an outer one takes all of its stored form back.
    std::ranges::stable_sort(m_Saved, std::greater(), &Saved::depth);
    for (const Saved& saved : m_Saved) {
        KeepStoredMembers(*saved.table, *saved.object->m_pStored, saved.object->GetClassInfo(), kClassMember);
        KeepComments(*saved.table, *saved.object->m_pStored);
    }
    if (!document.m_pStored) return;
    const KeyValues3& stored = *document.m_pStored;
    KeepOwnedObjects(root.FindMember("m_localParameters"),
                     stored.FindMember("m_localParameters"),
                     CAnimParameterBase::s_classInfo,
                     "m_id");
    KeepOwnedObjects(
        root.FindMember("m_localTags"), stored.FindMember("m_localTags"), CAnimTagBase::s_classInfo, "m_tagID");
    KeyValues3* settings = root.FindMember("m_pSettingsManager");
    const KeyValues3* formerSettings = stored.FindMember("m_pSettingsManager");
    if (settings && settings->IsTable() && formerSettings && formerSettings->IsTable()) {
        KeepOwnedObjects(settings->FindMember("m_settingsGroups"),
                         formerSettings->FindMember("m_settingsGroups"),
                         CAnimGraphSettingsGroup::s_classInfo,
                         "_class");
        KeepStoredMembers(*settings, *formerSettings, CAnimGraphSettingsManager::s_classInfo, kClassMember);
    }
    KeepStoredMembers(root, stored, document.GetClassInfo(), kClassMember);
    KeepComments(root, stored);
}
