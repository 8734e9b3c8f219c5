#pragma once
// A compiled animation graph.

#include "animgraph/component.h"
#include "animgraph/parameters/parameterlist.h"
#include "animgraph/scripts.h"
#include "animgraph/settings.h"
#include "animgraph/staticposes.h"
#include "animgraph/tags/taglist.h"

#include <mutex>

class CAnimationGraphInstance;
class CFootLockUpdateNode;
class IErrorListener;

// All characters share one object, which doesn't change after Finish.
class CAnimUpdateSharedData : public CRefMT {
public:
    using NodeMap = CUtlHashtable<CAnimNodePath, int32_t>;

    CAnimUpdateSharedData();
    ~CAnimUpdateSharedData() override;
    FIELDS(CAnimUpdateSharedData)
    FIELD(CUtlVector<CSmartPtr<CAnimUpdateNodeBase>>, m_nodes)
    FIELD(NodeMap, m_nodeIndexMap)
    FIELD(CUtlVector<CSmartPtr<CAnimComponentUpdater>>, m_components)
    FIELD(CSmartPtr<CAnimParameterManagerUpdater>, m_pParamListUpdater)
    FIELD(CSmartPtr<CAnimTagManagerUpdater>, m_pTagManagerUpdater)
    FIELD(CSmartPtr<CAnimScriptManager>, m_scriptManager)
    FIELD(CAnimGraphSettingsManager, m_settings)
    FIELD(CSmartPtr<CStaticPoseCache>, m_pStaticPoseCache)
    FIELD(CSmartPtr<CAnimSkeleton>, m_pSkeleton)
    FIELD(CAnimNodePath, m_rootNodePath)
    END_ROOT

    // Finds the children of all nodes, compiles the scripts and lays out the instance data. References to what doesn't
    // exist are left out, and the log says so. The first instance does it; any thread may, and only once counts.
    void Finish(const char* name = "");
    // These are null before Finish, and the skeleton also when the file's isn't valid.
    const CAnimInstanceDataBuilder* GetInstanceLayout() const { return m_pLayout.get(); }
    const CSmartPtr<CAnimSkeleton>& GetSkeleton() const { return m_pUsableSkeleton; }
    // Where the instance data holds what the game tells the graph: its parameters, where to go, where to look.
    struct DataRange {
        uint32_t offset, size;
    };
    std::span<const DataRange> GetReplayInputRanges() const { return m_ReplayInputs; }

    // Null and -1 when there is none.
    const CAnimUpdateNodeBase* GetNode(int index) const {
        return m_nodes.IsValidIndex(index) ? m_nodes[index].Get() : nullptr;
    }
    int GetNodeIndex(const CAnimNodePath& path) const;
    const CAnimUpdateNodeBase* GetNodeByPath(const CAnimNodePath& path) const { return GetNode(GetNodeIndex(path)); }
    const CAnimUpdateNodeBase* GetRootNode() const { return GetNodeByPath(m_rootNodePath); }

    // The last one, which places the feet; null when there is none.
    const CFootLockUpdateNode* GetFootLockNode() const { return m_pFootLockNode; }

    // The first of exactly that class; null when there is none.
    template <class Component> const Component* FindComponentOfClass() const {
        for (const CSmartPtr<CAnimComponentUpdater>& component : m_components)
            if (component && &component->GetClassInfo() == &Component::s_classInfo)
                return static_cast<const Component*>(component.Get());
        return nullptr;
    }

private:
    void Prepare(IErrorListener& errors);
    void FindChildren(IErrorListener& errors);
    void BreakLoops(IErrorListener& errors);
    std::once_flag m_Finished;
    CSmartPtr<CAnimSkeleton> m_pUsableSkeleton;
    const CFootLockUpdateNode* m_pFootLockNode = nullptr;
    std::unique_ptr<CAnimInstanceDataBuilder> m_pLayout;
    std::vector<DataRange> m_ReplayInputs;
};
