/*
 * Carries changes of elements through a run of phases, held in m_nPhase. Elements put their
 * handles in m_Dirty and m_Changed; ProcessElementChanges works through both and then tells the
 * observers. BeginEdit does this after an orphan search; Operate does it once the operators have
 * run, and before them too when the phase is Edit. The dependency graph keeps the operators and
 * their order.
 */
#include "datamodel/framework.h"

#include "datamodel/dependencygraph.h"
#include "datamodel/element.h"
#include "datamodel/listeners.h"
#include "morv0/logging.h"

#include <cstring>

CDmElementFramework::CDmElementFramework() : m_pGraph(std::make_unique<CDependencyGraph>()) {}
CDmElementFramework::~CDmElementFramework() = default;

void* CDmElementFramework::QueryInterface(const char* name) { return strcmp(name, VERSION) == 0 ? this : nullptr; }
void CDmElementFramework::Shutdown() { m_pGraph->Cleanup(); }

void CDmElementFramework::SetOperators(std::span<IDmeOperator* const> operators) { m_pGraph->Reset(operators); }
std::vector<IDmeOperator*> CDmElementFramework::GetSortedOperators() const { return m_pGraph->GetSortedOperators(); }

void CDmElementFramework::BeginEdit() {
    if (m_nPhase == DmFrameworkPhase_t::Edit) {
        m_nPhase = DmFrameworkPhase_t::OrphanSearch;
        g_pDataModel->RunPendingOrphanSearch();
        m_nPhase = DmFrameworkPhase_t::Resolve;
        ProcessElementChanges();
    }
    m_nPhase = DmFrameworkPhase_t::Edit;
}

void CDmElementFramework::Operate() {
    if (m_nPhase == DmFrameworkPhase_t::Edit) BeginEdit();
    m_nPhase = DmFrameworkPhase_t::SortOperators;
    if (!m_pGraph->SelectAndSortOperators()) Warning("Operator cycle found during dependency graph traversal!\n");
    m_nPhase = DmFrameworkPhase_t::Operate;
    for (IDmeOperator* op : m_pGraph->GetSortedOperators()) op->Operate();
    m_nPhase = DmFrameworkPhase_t::ResolveOutput;
    ProcessElementChanges();
    m_nPhase = DmFrameworkPhase_t::Output;
}

// Elements that enter the list meanwhile stay there for the next time.
template <class Use> void CDmElementFramework::Process(Handles& list, Use&& use) {
    // Takes the whole list out and leaves the empty m_InProcess in its place, so that use may add
    // handles to the list without disturbing the loop.
    Handles handles = std::exchange(list, std::move(m_InProcess));
    for (const DmElementHandle_t handle : handles)
        if (CDmElement* element = g_pDataModel->GetElement(handle)) use(*element);
    handles.clear();
    m_InProcess = std::move(handles);
}

void CDmElementFramework::ProcessElementChanges() {
    Process(m_Dirty, [](CDmElement& element) {
        element.Resolve();
        element.ClearDirty();
    });
    // Comes second, so that elements which Resolve puts in m_Changed are reported in the same
    // pass.
    Process(m_Changed, [](CDmElement& element) { element.ReportChanges(); });
    CallListeners(m_Observers, [](IDmFrameworkObserver& observer) { observer.OnElementsResolved(); });
}

void CDmElementFramework::RemoveCleanElements(size_t sizeBefore) {
    if (sizeBefore >= m_Dirty.size()) return; // the list may have been processed meanwhile
    const auto isClean = [](DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        return !element || !element->IsDirty();
    };
    // Only the part from sizeBefore on is searched; handles whose element is gone count as clean
    // and go too.
    m_Dirty.erase(std::remove_if(m_Dirty.begin() + ptrdiff_t(sizeBefore), m_Dirty.end(), isClean), m_Dirty.end());
}
