#pragma once
// What all objects of an animation-graph document share: they know their document, and a file that is loaded and saved
// again still says all that it said, also what this version doesn't know.
//
// The first class of each family (nodes, components, actions, …) derives from CAnimGraphDoc_Object first, and says so
// in its type information:
//
//     REFLECTED_CLASS(CAnimGraphDoc_Action, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Action))
//
// Members own other objects by COwnedPtr, and the class says so below its fields:
//
//     class CAnimGraphDoc_Playlist : public CAnimGraphDoc_Node {
//     public:
//         FIELDS(CAnimGraphDoc_Playlist)
//         FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Action>>, m_actions)
//         END_FIELDS
//         HOLDS_OBJECTS(CAnimGraphDoc_Playlist)
//     };
//
// A family also has a class that stands for those which this version doesn't know: unknownclasses.h.

#include "animgraph/ids.h"
#include "reflection/typeinfo.h"
#include "schemalib/ownedptr.h"
#include "schemalib/serialize.h"
#include "schemalib/storedform.h"

#include <unordered_set>

class AnimGraphDocScriptNames;
class CAnimGraphDoc_Graph;
class CAnimGraphDoc_SubGraphManager;
class CAnimGraphLogManager;
class CModel;

// --- Pointers up ----------------------------------------------------------------------------------------

// The base of what others point up to.
class AnimGraphDocTarget {
public:
    AnimGraphDocTarget() = default;
    AnimGraphDocTarget(const AnimGraphDocTarget&) {}
    AnimGraphDocTarget& operator=(const AnimGraphDocTarget&) { return *this; }

private:
    template <class T> friend class AnimGraphDocPointerUp;
    const std::shared_ptr<const bool> m_pToken = std::make_shared<bool>(true);
};

// To what an object lies in; null once that is gone. A copied object is in the same place, as far as it knows. One that
// another is assigned to stays where it is.
template <class T> class AnimGraphDocPointerUp {
public:
    AnimGraphDocPointerUp() = default;
    AnimGraphDocPointerUp(const AnimGraphDocPointerUp&) = default;
    AnimGraphDocPointerUp& operator=(const AnimGraphDocPointerUp&) { return *this; }

    void Set(T* target) {
        m_pTarget = target;
        m_pToken = target ? static_cast<const AnimGraphDocTarget*>(target)->m_pToken : nullptr;
    }
    T* Get() const { return m_pToken.expired() ? nullptr : m_pTarget; }

private:
    T* m_pTarget = nullptr;
    std::weak_ptr<const bool> m_pToken;
};

// The way from any object to its document.
struct CAnimGraphDoc_DocumentContext : AnimGraphDocTarget {
    explicit CAnimGraphDoc_DocumentContext(CAnimGraphDoc_Graph& graph);
    ~CAnimGraphDoc_DocumentContext();

    CAnimGraphDoc_Graph& m_Graph;
    const CSmartPtr<CAnimGraphLogManager> m_pLogManager;
    const CSmartPtr<CAnimGraphDoc_SubGraphManager> m_pSubGraphManager;
};

// --- Objects --------------------------------------------------------------------------------------------

// Ids that somebody uses, each once, in the order in which they were found.
struct AnimGraphDocUsedIDs {
    struct Hash {
        size_t operator()(AnimID id) const { return HashKey(id); }
    };
    CUtlOrderedSet<AnimParamID, Hash> m_Parameters;
    CUtlOrderedSet<AnimTagID, Hash> m_Tags;
    bool m_bSubGraphs = true; // also what the sub-graphs inside use
    bool m_bGroups = true;    // also all of the groups that sub-graphs refer to

    // An invalid id is none.
    void Add(AnimParamID id) {
        if (id.IsValid()) m_Parameters.Add(id);
    }
    void Add(AnimTagID id) {
        if (id.IsValid()) m_Tags.Add(id);
    }
    bool Has(AnimParamID id) const { return m_Parameters.HasElement(id); }
    bool Has(AnimTagID id) const { return m_Tags.HasElement(id); }
    bool IsEmpty() const { return m_Parameters.IsEmpty() && m_Tags.IsEmpty(); }
    // `isGone` is asked for both kinds.
    template <class Predicate> void RemoveIf(const Predicate& isGone) {
        m_Parameters.RemoveIf(isGone);
        m_Tags.RemoveIf(isGone);
    }
    // A member that is switched off, before the base collects those of the object.
    void Ignore(const AnimID& member) { m_Ignored.insert(&member); }

    std::unordered_set<const AnimID*> m_Ignored;
    // For texts. Made with the first one, so that nothing may be renamed before the last.
    std::shared_ptr<const AnimGraphDocScriptNames> m_pScriptNames;
};

class CAnimGraphDoc_Object : public Reflection::Object, public CRefMT, public RemembersStoredForm {
public:
    // Null outside of a document. All that the object holds gets the owner too.
    virtual void SetOwner(CAnimGraphDoc_DocumentContext* owner);
    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner.Get(); }
    CAnimGraphDoc_Graph* GetGraph() const { return GetOwner() ? &GetOwner()->m_Graph : nullptr; }
    // Sets other pointers up in what the object holds, whenever that may have changed.
    virtual void LinkParts() {}

    // Adds the parameters and tags that declared members name, also inside of what the object holds. An override adds
    // those in texts, and ignores what is switched off.
    virtual void CollectUsedIDs(AnimGraphDocUsedIDs& used) const;

    // Brings members of old files into their present form; true when something changed. Some need the model.
    virtual bool UpgradeData(const CModel* model);

private:
    AnimGraphDocPointerUp<CAnimGraphDoc_DocumentContext> m_pOwner;
};

// Members that make objects themselves, such as lists, know the document too.
struct AnimGraphDocList {
    AnimGraphDocPointerUp<CAnimGraphDoc_DocumentContext> m_pOwner;
};

// The same for all that lies in something which is no such object.
void SetOwnerOfParts(ObjectRef holder, CAnimGraphDoc_DocumentContext* owner);
void CollectIDsOfParts(ObjectRef holder, AnimGraphDocUsedIDs& used);
bool UpgradeParts(ObjectRef holder, const CModel* model);

// For the functions of holders that add to their lists. Null stays out of them.
template <class T> T* AddPart(CUtlVector<COwnedPtr<T>>& list, T* object, CAnimGraphDoc_DocumentContext* owner) {
    if (!object) return nullptr;
    list.push_back(object);
    object->SetOwner(owner);
    return object;
}

template <class T> T* CloneAs(const T& object) { return static_cast<T*>(object.Clone(Reflection::GetTypeID<T>())); }

// What people call an object: its own name, else that of its class.
CUtlString GetAnimGraphDocObjectName(const Reflection::Object& object);

// A random id for which `isUsed` answers false.
template <class ID, class IsUsed> ID NewAnimID(const IsUsed& isUsed);

// ---------------------------------------------------------------------------------------------------------------

// Copies bring objects along that know their former place.
template <class Class> class AnimGraphDocCopyHook {
public:
    AnimGraphDocCopyHook() = default;
    AnimGraphDocCopyHook(const AnimGraphDocCopyHook&) { GetHolder().LinkParts(); }
    AnimGraphDocCopyHook& operator=(const AnimGraphDocCopyHook&) {
        GetHolder().SetOwner(GetHolder().GetOwner());
        return *this;
    }

private:
    Class& GetHolder() {
        return *reinterpret_cast<Class*>(reinterpret_cast<char*>(this) - offsetof(Class, m_CopyHook));
    }
};
// After all other members, since it is copied last.
#define HOLDS_OBJECTS(Class) AnimGraphDocCopyHook<Class> m_CopyHook;

int RandomInt(int min, int max);

template <class ID, class IsUsed> ID NewAnimID(const IsUsed& isUsed) {
    ID id;
    do id = ID(uint32_t(RandomInt(0, 0x7fffffff)));
    while (isUsed(id));
    return id;
}
