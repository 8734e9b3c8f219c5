#pragma once
// The components of an animation-graph document: movement, look targets, scripts and whatever else isn't a node.
//
// A component is declared like a node (node.h): its members, its type information, and Compile.

#include "animgraph/component.h"
#include "animgraphdoclib/documentobject.h"
#include "morv0/random.h"

class CAnimGraphDoc_CompileContext;

class CAnimGraphDoc_Component : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_Component)
    FIELD(CUtlString, m_group, {}, .hidden = true)
    FIELD(AnimComponentID, m_id, AnimComponentID(uint32_t(RandomInt(0, 0x7fffffff))), .hidden = true)
    FIELD(bool, m_bStartEnabled, true, .label = "Start Enabled", .published = "bStartEnabled")
    FIELD(int32_t, m_nPriority, 100, .label = "Priority", .published = "nPriority")
    FIELD(AnimNodeNetworkMode, m_networkMode, {}, .label = "Network Mode", .published = "networkMode")
    END_FIELDS

    // The component of the running graph; null when there is nothing to run. Its id, network mode and whether it starts
    // enabled are set by the caller, and its name where Compile left it empty.
    virtual CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const = 0;

    // After the component was added to a document, and before it is removed: the parameters that it writes come and go.
    virtual void CreateOutputParameters() {}
    virtual void RemoveOutputParameters() {}

    const CUtlString& GetGroup() const { return m_group; }
    void SetGroup(const CUtlString& group) { m_group = group; }

protected:
    // A parameter that components of this class write, made when the graph has none yet. All components of the class
    // share it, and it goes with the last one. Invalid outside of a graph.
    AnimParamID AddOutputParameter(const char* name, AnimParamType_t type, const char* subGroup = "");
    void RemoveOutputParameter(AnimParamID id);
};

// Output parameters are found again by their name and their component's class.
AnimParamID MakeOutputParamID(std::string_view name, const Reflection::CTypeInfo& componentClass);

class CAnimGraphDoc_ComponentManager : public Reflection::Object, public AnimGraphDocList {
public:
    FIELDS(CAnimGraphDoc_ComponentManager)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Component>>, m_components, {}, .published = "components") // may hold null
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_ComponentManager)

    // Null for a class that isn't there, and for a second component where only one is allowed.
    CAnimGraphDoc_Component* AddComponent(const char* className);
    void RemoveComponent(CAnimGraphDoc_Component* component);
    std::vector<const Reflection::CTypeInfo*> GetCreatableComponentTypes(bool includeDeprecated) const;
    CAnimGraphDoc_Component* GetComponent(int index) const { // null when there is none
        return m_components.IsValidIndex(index) ? m_components[index].Get() : nullptr;
    }

    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner.Get(); }
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) { m_pOwner.Set(owner), SetOwnerOfParts(*this, owner); }
    void LinkParts() {}
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const { CollectIDsOfParts(*this, used); }
};
