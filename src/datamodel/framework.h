#pragma once
// What follows from changes of elements: changed elements are resolved, their listeners hear of it, and operators
// compute attributes from other attributes.

#include "datamodel/handles.h"
#include "iface/appsystem.h"
#include "morv0/vector.h"

#include <memory>
#include <span>

class CDependencyGraph;

// What the framework is doing, and what may be changed meanwhile.
enum class DmFrameworkPhase_t : int {
    Edit = 0,         // everything
    OrphanSearch = 1, // everything, but no element is created
    Resolve = 2,      // attributes
    SortOperators = 3,
    Operate = 4, // values; no references and names
    ResolveOutput = 5,
    Output = 6, // nothing, until BeginEdit
};

// An element, too, which computes attributes from others.
class IDmeOperator {
public:
    virtual bool IsDirty() = 0; // has to run whether or not its inputs changed
    virtual void ClearDirty() = 0;
    virtual void Operate() = 0;
    virtual void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) = 0;
    virtual void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) = 0;
    virtual void SetSortKey(int key) = 0; // its place in the order of the last run

protected:
    ~IDmeOperator() = default;
};

class IDmFrameworkObserver {
public:
    virtual void OnElementsResolved() = 0;

protected:
    ~IDmFrameworkObserver() = default;
};

class CDmElementFramework final : public IAppSystem {
public:
    static constexpr const char* VERSION = "KDmElementFrameworkVersion001";

    DmFrameworkPhase_t GetPhase() const { return m_nPhase; }

    // Resolves what changed. After Operate, only goes back to editing.
    void BeginEdit();
    // Resolves what changed, runs the operators that this concerns, each after those whose results it reads, and
    // resolves what they changed. Undo has to be off meanwhile: what they compute is no edit, or each frame that is
    // played would be a step of undo, and would end redo.
    void Operate();
    void SetOperators(std::span<IDmeOperator* const> operators); // to choose from
    std::vector<IDmeOperator*> GetSortedOperators() const;       // those that ran last

    void AddObserver(IDmFrameworkObserver* observer) { m_Observers.push_back(observer); }
    void RemoveObserver(IDmFrameworkObserver* observer) { m_Observers.FindAndRemove(observer); }

    // --- For elements, which see to it that each is in a list once ---

    void AddToDirtyList(DmElementHandle_t element) { m_Dirty.push_back(element); }
    void AddToChangedList(DmElementHandle_t element) { m_Changed.push_back(element); }
    // For readers of documents: removes what is clean by now from all that has come since the list had this size.
    size_t GetDirtyListSize() const { return m_Dirty.size(); }
    void RemoveCleanElements(size_t sizeBefore);

    // --- App system ---

    bool Connect(CreateInterfaceFn) override { return true; }
    void Disconnect() override {}
    void* QueryInterface(const char* name) override;
    int Init() override { return 1; }
    void Shutdown() override;
    void PreShutdown() override {}
    const AppSystemDependency_t* GetDependencies() override { return nullptr; }
    int GetTier() override { return 6; }
    void Reconnect(CreateInterfaceFn, const char*) override {}
    bool IsSingleton() override { return true; }
    int GetBuildType() override { return 2; }

    CDmElementFramework();
    ~CDmElementFramework();

private:
    using Handles = std::vector<DmElementHandle_t>;

    void ProcessElementChanges();
    template <class Use> void Process(Handles& list, Use&& use);

    std::unique_ptr<CDependencyGraph> m_pGraph;
    Handles m_Dirty, m_Changed;
    Handles m_InProcess; // kept for its memory
    CUtlVector<IDmFrameworkObserver*> m_Observers;
    DmFrameworkPhase_t m_nPhase = DmFrameworkPhase_t::Edit;
};

extern CDmElementFramework* const g_pDmElementFramework;
