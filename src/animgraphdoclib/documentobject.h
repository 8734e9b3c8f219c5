#pragma once
// What all objects of an animation-graph document share: they know their document, and a file that is loaded and saved
// again still says all that it said, also what this version doesn't know.
//
// The first class of each family (nodes, components, actions, …) derives from CAnimGraphDoc_Object first, and says so
// in its type information:
//
//     REFLECTED_CLASS(CAnimGraphDoc_Action, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Action))
//
// A family also has a class that stands for those which this version doesn't know: unknownclasses.h.

#include "animgraph/ids.h"
#include "morv0/refcount.h"
#include "reflection/typeinfo.h"
#include "schemalib/storedform.h"

class CAnimGraphDoc_Graph;
class CAnimGraphDoc_SubGraphManager;
class CAnimGraphLogManager;

// The way from any object to its document.
struct CAnimGraphDoc_DocumentContext {
    explicit CAnimGraphDoc_DocumentContext(CAnimGraphDoc_Graph& graph);
    ~CAnimGraphDoc_DocumentContext();

    CAnimGraphDoc_Graph& m_Graph;
    const CSmartPtr<CAnimGraphLogManager> m_pLogManager;
    const CSmartPtr<CAnimGraphDoc_SubGraphManager> m_pSubGraphManager;
};

// Ids that somebody uses, each once, in the order in which they were found.
struct AnimGraphDocUsedIDs {
    struct Hash {
        size_t operator()(AnimID id) const { return HashKey(id); }
    };
    CUtlOrderedSet<AnimParamID, Hash> m_Parameters;
    CUtlOrderedSet<AnimTagID, Hash> m_Tags;
    bool m_bNested = true; // also what the nodes inside of containers use
    bool m_bGroups = true; // also all of the groups that sub-graphs refer to

    // An invalid id is none.
    void Add(AnimParamID id) {
        if (id.IsValid()) m_Parameters.Add(id);
    }
    void Add(AnimTagID id) {
        if (id.IsValid()) m_Tags.Add(id);
    }
};

class CAnimGraphDoc_Object : public Reflection::Object, public CRefMT, public RemembersStoredForm {
public:
    // Null outside of a document. Whoever holds other objects passes the owner on to them, after its base has it.
    virtual void SetOwner(CAnimGraphDoc_DocumentContext* owner) { m_pOwner = owner; }
    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner; }
    CAnimGraphDoc_Graph* GetGraph() const { return m_pOwner ? &m_pOwner->m_Graph : nullptr; }

    // Adds the declared members of the types AnimParamID and AnimTagID. An override adds what stands elsewhere: in
    // values, lists or texts.
    virtual void CollectUsedIDs(AnimGraphDocUsedIDs& used) const;

private:
    CAnimGraphDoc_DocumentContext* m_pOwner = nullptr;
};

// What people call an object: its own name, else that of its class.
CUtlString GetAnimGraphDocObjectName(const Reflection::Object& object);

// A random id for which `isUsed` answers false.
template <class ID, class IsUsed> ID NewAnimID(const IsUsed& isUsed);

// ---------------------------------------------------------------------------------------------------------------

int RandomInt(int min, int max);

template <class ID, class IsUsed> ID NewAnimID(const IsUsed& isUsed) {
    ID id;
    do id = ID(uint32_t(RandomInt(0, 0x7fffffff)));
    while (isUsed(id));
    return id;
}
