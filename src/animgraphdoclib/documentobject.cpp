/*
 * Carries three operations through everything a document object holds: setting the owner,
 * collecting the ids in use and upgrading data. All three use one walk over the reflected fields,
 * with different callbacks. The walk stops at each document object it meets and calls that
 * object's own method, which by default starts a new walk from there. This way an object can add
 * to or replace what happens to its parts.
 */
#include "animgraphdoclib/documentobject.h"

#include "animgraphdoclib/floatvalue.h"
#include "animgraphdoclib/graph.h"
#include "animgraphdoclib/logmanager.h"
#include "animgraphdoclib/statemachine/conditions.h"
#include "reflection/attributes.h"

// The sub-graph manager is given this context while it is still under construction.
CAnimGraphDoc_DocumentContext::CAnimGraphDoc_DocumentContext(CAnimGraphDoc_Graph& graph)
    : m_Graph(graph), m_pLogManager(new CAnimGraphLogManager),
      m_pSubGraphManager(new CAnimGraphDoc_SubGraphManager(*this)) {}
CAnimGraphDoc_DocumentContext::~CAnimGraphDoc_DocumentContext() = default;

// Asks the getter in the class's ObjectName attribute first. Without that attribute, or when it
// gives an empty text, the friendly name of the class is used.
CUtlString GetAnimGraphDocObjectName(const Reflection::Object& object) {
    const auto value = Reflection::CValueRef::To(object);
    auto* name = object.GetTypeInfo().FindAttribute<Attribute::ObjectName>();
    const CUtlString text = name ? name->m_Value.get.Get(value) : CUtlString();
    return text.IsEmpty() ? CUtlString(object.GetTypeInfo().GetFriendlyName()) : text;
}

// --- The walk -------------------------------------------------------------------------------------------

namespace {

// Visits what declared members hold, at any depth: `visitObject` gets the document objects, which go on by themselves,
// and `visitClass` all other objects and records, which are entered when it answers true.
template <class VisitObject, class VisitClass> class PartWalk {
public:
    PartWalk(VisitObject visitObject, VisitClass visitClass) : m_VisitObject(visitObject), m_VisitClass(visitClass) {}

    void WalkMembers(void* object, const ClassInfo& info) {
        // Offsets of fields count from the class that declares them, so the pointer is converted
        // to the base before its fields are visited. Fields with a property are skipped.
        if (info.base) WalkMembers(info.operate(ClassOperation::ToBase, object), *info.base);
        for (const FieldInfo& field : info.fields)
            if (!field.property) WalkValue(*field.type, static_cast<char*>(object) + field.offset);
    }

private:
    void WalkValue(const TypeInfo& type, void* value) {
        switch (type.kind) {
        case TypeKind::Class:
            if (m_VisitClass(value, *type.classInfo)) WalkMembers(value, *type.classInfo);
            break;
        case TypeKind::Pointer:
            if (void* object = type.pointer->get(value)) WalkObject(*type.classInfo, object);
            break;
        case TypeKind::Vector:
        case TypeKind::Array:
            // Relies on the order of TypeKind: kinds before Class hold nothing to visit, so a long
            // vector of plain numbers is passed over without a loop. A new kind that can contain
            // objects must not come before Class.
            if (type.element->kind < TypeKind::Class) break;
            for (size_t i = 0, count = ElementCount(type, value); i < count; ++i)
                WalkValue(*type.element, ElementAt(type, value, i));
            break;
        case TypeKind::Map: {
            // The callback is a plain function without captures, so the walk and the element type
            // travel through the context pointer. Only the values of the map are visited.
            struct Context {
                PartWalk& walk;
                const TypeInfo& type;
            } context{*this, *type.element};
            type.map->visit(value, &context, [](void* to, const void*, void* element) {
                static_cast<Context*>(to)->walk.WalkValue(static_cast<Context*>(to)->type, element);
            });
            break;
        }
        default: break;
        }
    }

    // Parameters, tags and settings are no document objects.
    void WalkObject(const ClassInfo& declaredClass, void* object) {
        if (!declaredClass.DerivesFrom(Reflection::Object::s_classInfo)) return;
        // The void pointer must first be adjusted to the Reflection::Object part, since
        // dynamic_cast needs a real polymorphic type to start from.
        auto* base =
            static_cast<Reflection::Object*>(CastToBase(object, declaredClass, Reflection::Object::s_classInfo));
        if (auto* part = dynamic_cast<CAnimGraphDoc_Object*>(base)) m_VisitObject(*part);
    }

    VisitObject m_VisitObject;
    VisitClass m_VisitClass;
};

// The cast goes to List first, as that is where the pointer leads; the step to AnimGraphDocList
// may shift the address and is left to the compiler.
template <class List> AnimGraphDocList* AsList(void* object, const ClassInfo& info) {
    return info.DerivesFrom(List::s_classInfo) ? static_cast<List*>(CastToBase(object, info, List::s_classInfo))
                                               : nullptr;
}

} // namespace

// Lists are members by value and no document objects, so they get the owner here. The answer is
// true for them as well, or their entries would never be reached.
void SetOwnerOfParts(ObjectRef holder, CAnimGraphDoc_DocumentContext* owner) {
    PartWalk walk([owner](CAnimGraphDoc_Object& part) { part.SetOwner(owner); },
                  [owner](void* object, const ClassInfo& info) {
                      AnimGraphDocList* list = AsList<CAnimGraphDoc_NodeManager>(object, info);
                      if (!list) list = AsList<CAnimGraphDoc_ComponentManager>(object, info);
                      if (!list) list = AsList<CAnimGraphDoc_ConditionContainer>(object, info);
                      if (list) list->m_pOwner.Set(owner);
                      return true;
                  });
    walk.WalkMembers(holder.object, *holder.info);
}

void CollectIDsOfParts(ObjectRef holder, AnimGraphDocUsedIDs& used) {
    auto add = [&]<class ID>(const ID& id) {
        // m_Ignored holds addresses, not values: if two members hold the same id and one is
        // ignored, the other still adds it.
        if (!used.m_Ignored.contains(&id)) used.Add(id);
    };
    PartWalk walk([&](const CAnimGraphDoc_Object& part) { part.CollectUsedIDs(used); },
                  [&](const void* object, const ClassInfo& info) {
                      if (&info == &AnimParamID::s_classInfo) add(*static_cast<const AnimParamID*>(object));
                      if (&info == &AnimTagID::s_classInfo) add(*static_cast<const AnimTagID*>(object));
                      // A float value that isn't set to a parameter is not entered, so an id
                      // inside it doesn't count as used.
                      return &info != &CFloatAnimValue::s_classInfo ||
                             static_cast<const CFloatAnimValue*>(object)->IsParameter();
                  });
    walk.WalkMembers(holder.object, *holder.info);
}

bool UpgradeParts(ObjectRef holder, const CModel* model) {
    bool isChanged = false;
    // The operator |= always evaluates its right side, so the remaining parts are upgraded even
    // after one has reported a change.
    PartWalk walk([&](CAnimGraphDoc_Object& part) { isChanged |= part.UpgradeData(model); },
                  [](void*, const ClassInfo&) { return true; });
    walk.WalkMembers(holder.object, *holder.info);
    return isChanged;
}

// The object's own owner comes first, so LinkParts can use it. The parts get theirs only
// afterwards, so LinkParts can't count on their owner being up to date.
void CAnimGraphDoc_Object::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    m_pOwner.Set(owner);
    LinkParts();
    SetOwnerOfParts(*this, owner);
}
// An override must still call CollectIDsOfParts or this version, or the ids in nested parts are
// missed. The same goes for UpgradeData and UpgradeParts.
void CAnimGraphDoc_Object::CollectUsedIDs(AnimGraphDocUsedIDs& used) const { CollectIDsOfParts(*this, used); }
bool CAnimGraphDoc_Object::UpgradeData(const CModel* model) { return UpgradeParts(*this, model); }
