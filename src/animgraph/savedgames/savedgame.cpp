// A running graph in a saved game: its settings, parameters and tags, and the records of its components and nodes.
//
// The host's save system gets each record as a block, with a name for everything in it. So the graph may change: the
// nodes, components and parameters that are still there get their state.

#include "animgraph/graph.h"
#include "animgraph/graphinstance.h"
#include "animgraph/look.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Writes the records that the layout lists for an owner: a component, a node, the tag manager, or
// null for the settings. A negative count marks a single record, written as plain fields. Others
// are arrays, with their count ahead of the elements so that RestoreRecords can compare it first.
void SaveRecords(const void* owner, CAnimUpdateContext& context, ISave& save) {
    std::byte* data = context.GetInstanceData().GetBytes().data();
    for (const auto& record : context.GetGraph().GetInstanceLayout()->GetSavedRecords(owner)) {
        const int fieldCount = int(record.fields.size());
        if (record.count < 0) {
            save.WriteFields(record.name, data + record.offset, record.fields.data(), fieldCount);
            continue;
        }
        save.StartNamedBlock(record.name);
        save.WriteInt(record.count);
        for (int i = 0; i < record.count; ++i)
            save.WriteFields(
                "elem", data + record.offset + uint32_t(i) * record.size, record.fields.data(), fieldCount);
        if (!record.ids.empty()) { // behind the elements: games from before have none
            save.StartNamedBlock("ids");
            for (uint32_t id : record.ids) save.WriteInt(int32_t(id));
            save.EndBlock();
        }
        save.EndBlock();
    }
}

using SavedRecord = CAnimInstanceDataBuilder::SavedRecord;

// What was saved goes to the elements with the same ids. Of equal ids, the first belongs to the first.
void RestoreElements(const SavedRecord& record, int count, std::byte* array, IRestore& restore) {
    // The returns in this function may leave the record's block half read; RestoreRecords ends it
    // in any case.
    if (count < 0) return; // damaged
    std::vector<std::byte> saved;
    const int fieldCount = int(record.fields.size());
    for (int i = 0; i < count; ++i) {
        // Elements are read into copies because their ids come only afterwards. Each copy starts
        // with the bytes of the array's first element, which supply whatever ReadFields doesn't
        // fill. The buffer grows by one element at a time, so a huge damaged count stops at the
        // first element that can't be read, with the array still untouched.
        saved.insert(saved.end(), array, array + record.size);
        if (!restore.ReadFields("elem", &saved[size_t(i) * record.size], record.fields.data(), fieldCount))
            return; // damaged
    }
    // Without saved ids, the present ones stand in for them, which matches elements by position.
    // That only works for equal counts, hence the return below.
    std::vector<std::optional<uint32_t>> left(record.ids.begin(), record.ids.end());
    if (restore.EnterBlock("ids")) {
        left.assign(size_t(count), {});
        for (std::optional<uint32_t>& id : left) id = uint32_t(restore.ReadInt());
        restore.EndBlock();
    } else if (count != record.count) {
        return;
    }
    for (int i = 0; i < record.count; ++i) {
        // Saved ids 7, 7, 9 and present ids 7, 9, 7 give the elements the saved places 0, 2 and 1.
        // An element whose id wasn't saved keeps its present state.
        const auto found = std::find(left.begin(), left.end(), record.ids[i]);
        if (found == left.end()) continue;
        std::memcpy(array + size_t(i) * record.size, &saved[size_t(found - left.begin()) * record.size], record.size);
        // An empty entry equals no id, so the next element with the same id finds the next saved
        // one.
        found->reset();
    }
}

// The counterpart of SaveRecords, with the same branches in the same order. A record whose block
// is absent keeps its present values.
void RestoreRecords(const void* owner, CAnimUpdateContext& context, IRestore& restore) {
    std::byte* data = context.GetInstanceData().GetBytes().data();
    for (const auto& record : context.GetGraph().GetInstanceLayout()->GetSavedRecords(owner)) {
        const int fieldCount = int(record.fields.size());
        if (record.count < 0) {
            restore.ReadFields(record.name, data + record.offset, record.fields.data(), fieldCount);
            continue;
        }
        if (!restore.EnterBlock(record.name)) continue;
        const int count = restore.ReadInt();
        if (!record.ids.empty()) {
            RestoreElements(record, count, data + record.offset, restore);
            restore.EndBlock();
            continue;
        }
        // Without ids nothing tells which element is which, so an array of another length is left
        // as it is.
        if (count != record.count)
            Msg("tried to restore a CRelativeOffsetArray, but the number of elements did not match\n");
        for (int i = 0; count == record.count && i < count; ++i)
            restore.ReadFields(
                "elem", data + record.offset + uint32_t(i) * record.size, record.fields.data(), fieldCount);
        restore.EndBlock();
    }
}

} // namespace

// Writes what belongs to the graph as a whole. Nodes aren't included; SaveDebugSnapshot adds them
// through SaveNodeState. The blocks for parameters and tags are written even when the graph has
// neither, and RestoreState enters them in this same order.
void CAnimUpdateContext::SaveState(ISave& save) {
    save.StartNamedBlock("UpdateContext");
    save.WriteField("m_bSequenceFinished", FIELDTYPE_BOOLEAN, &m_bSequenceFinished);
    save.EndBlock();
    SaveRecords(nullptr, *this, save); // the settings
    save.StartNamedBlock("Parameters");
    if (m_pGraph->m_pParamListUpdater) m_pGraph->m_pParamListUpdater->SaveValues(*this, save);
    save.EndBlock();
    save.StartNamedBlock("Tags");
    if (m_pGraph->m_pTagManagerUpdater) SaveRecords(m_pGraph->m_pTagManagerUpdater.Get(), *this, save);
    save.EndBlock();
    save.StartNamedBlock("Managers");
    ForEachComponent([&](const CAnimComponentUpdater& component) {
        save.StartNamedBlock("Manager");
        // The id goes first, since RestoreState needs it to choose the component before it can
        // read the records.
        save.WriteInt(int32_t(component.m_id.m_id));
        SaveRecords(&component, *this, save);
        save.EndBlock();
    });
    save.EndBlock();
}

void CAnimUpdateContext::RestoreState(IRestore& restore) {
    if (restore.EnterBlock("UpdateContext")) {
        restore.ReadField("m_bSequenceFinished", FIELDTYPE_BOOLEAN, &m_bSequenceFinished);
        restore.EndBlock();
    }
    RestoreRecords(nullptr, *this, restore);
    if (restore.EnterBlock("Parameters")) {
        if (m_pGraph->m_pParamListUpdater) m_pGraph->m_pParamListUpdater->RestoreValues(*this, restore);
        restore.EndBlock();
    }
    if (restore.EnterBlock("Tags")) {
        if (m_pGraph->m_pTagManagerUpdater) RestoreRecords(m_pGraph->m_pTagManagerUpdater.Get(), *this, restore);
        restore.EndBlock();
    }
    if (!restore.EnterBlock("Managers")) return;
    // The components of several copies of a sub-graph have the same ids, and come in the same order.
    std::vector<const CAnimComponentUpdater*> left;
    ForEachComponent([&](const CAnimComponentUpdater& component) { left.push_back(&component); });
    // Each saved component takes the first one left with its id and removes it from the list. With
    // two copies that both have id 4, the second block thus reaches the second copy. A block whose
    // component is gone is passed over.
    while (restore.EnterBlock("Manager")) {
        const auto found =
            std::ranges::find(left, AnimComponentID(uint32_t(restore.ReadInt())), &CAnimComponentUpdater::m_id);
        if (found != left.end()) {
            RestoreRecords(*found, *this, restore);
            left.erase(found);
        }
        restore.EndBlock();
    }
    restore.EndBlock();
}

void CAnimUpdateContext::SaveNodeState(const CAnimUpdateNodeBase& node, ISave& save) {
    SaveRecords(&node, *this, save);
}
void CAnimUpdateContext::RestoreNodeState(const CAnimUpdateNodeBase& node, IRestore& restore) {
    RestoreRecords(&node, *this, restore);
}

// Makes loaded data usable at the given time, or at its own when there is none. It must run after
// all records are in place, because components and nodes restore their state from them.
void CAnimUpdateContext::BringIntoOrder(std::optional<float> time) {
    if (!std::isfinite(m_Settings.m_flNextAnimTime)) m_Settings.m_flNextAnimTime = time.value_or(0); // it was damaged
    const float saved = m_Settings.m_flNextAnimTime, step = saved - m_Settings.m_flPrevAnimTime;
    // Saved at 50 with a step of 0.1 and loaded at 3, the data is shifted by 3 - 50 = -47. Loaded
    // at 0, it would start at 0.1, so that the previous time isn't negative. A step of 1 or more,
    // or one that is no number, counts as 0 here.
    const float now = std::max(time.value_or(saved), step < 1 ? step : 0); // the step stays as it was, from 0 on
    m_pGraph->GetInstanceLayout()->Repair(m_InstanceData, now - saved);
    ForEachComponent([&](const CAnimComponentUpdater& component) {
        component.RestoreInstanceState(*this);
        auto* look = dynamic_cast<const CLookComponentUpdater*>(&component);
        if (look && time) look->ForgetLastHeading(*this); // without one, the next update follows the last
    });
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : m_pGraph->m_nodes) {
        if (!node) continue;
        // Data copied in the middle of an update may have this set, but that update isn't running
        // here.
        node->GetInstanceRecord(*this).m_bInProgress = false;
        node->RestoreInstanceState(*this);
    }
    // Loading writes the bytes directly, so no single variable was marked as changed.
    m_InstanceData.m_NetVarChanges.m_bAll = true;
}

// --- The instance ---------------------------------------------------------------------------------------------

static constexpr int kSnapshotVersion = 1;

void CAnimationGraphInstance::SaveDebugSnapshot(ISave& save) {
    save.StartNamedBlock("AnimGraph");
    save.WriteInt(kSnapshotVersion);
    save.StartNamedBlock("AnimGraphInstance");
    save.WriteField("m_bTagDispatchDirty", FIELDTYPE_BOOLEAN, &m_bTagDispatchDirty);
    save.EndBlock();
    m_pContext->SaveState(save);
    save.StartNamedBlock("GraphNodes");
    save.WriteInt(GetGraph().m_nodes.Count());
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : GetGraph().m_nodes) {
        save.StartNamedBlock("Node");
        const std::span<const AnimNodeID> path = node ? node->m_nodePath.Ids() : std::span<const AnimNodeID>();
        // A null node still gets its block, with a path of length 0, so the number of blocks
        // agrees with the count above.
        save.WriteInt(int(path.size()));
        for (AnimNodeID id : path) save.WriteInt(int32_t(id.m_id));
        if (node) m_pContext->SaveNodeState(*node, save);
        save.EndBlock();
    }
    save.EndBlock();
    save.EndBlock();
}

void CAnimationGraphInstance::RestoreDebugSnapshot(IRestore& restore) {
    // Set before anything can fail: even when the snapshot can't be read, the next exchange covers
    // all variables.
    m_pContext->GetInstanceData().m_NetVarChanges.m_bAll = true;
    if (!restore.EnterBlock("AnimGraph")) return;
    if (restore.ReadInt() == kSnapshotVersion) {
        // Taken before RestoreState, which replaces the settings and the animation times in them.
        const float now = m_pContext->GetTime();
        if (restore.EnterBlock("AnimGraphInstance")) {
            restore.ReadField("m_bTagDispatchDirty", FIELDTYPE_BOOLEAN, &m_bTagDispatchDirty);
            restore.EndBlock();
        }
        m_pContext->RestoreState(restore);
        if (restore.EnterBlock("GraphNodes")) {
            for (int left = restore.ReadInt(); left > 0 && restore.EnterBlock("Node"); --left) {
                CAnimNodePath path;
                // Limits the path to what CAnimNodePath holds, whatever length was read; a
                // negative one gives an empty path.
                const int length = std::min(restore.ReadInt(), CAnimNodePath::kMaxCount);
                for (int i = 0; i < length; ++i) path.Append(AnimNodeID(uint32_t(restore.ReadInt())));
                // Nodes are found by path and not by position, so they may have moved within the
                // graph. The state of one that is gone is dropped.
                if (const CAnimUpdateNodeBase* node = GetGraph().GetNodeByPath(path))
                    m_pContext->RestoreNodeState(*node, restore);
                restore.EndBlock();
            }
            restore.EndBlock();
        }
        m_pContext->BringIntoOrder(now);
        m_Clock.Load(m_pContext->GetTime()); // whoever made the instance may not have told it the time
        m_pContext->m_PoseCache.Clear();     // what the character did before is over
        m_pContext->m_FiredEvents.clear();
        // Has to come before BuildTagEvents, whose new events would otherwise be cleared too.
        m_pTagManager->ClearEvents();
        m_pContext->DropEarlyTags();
        if (m_bTagDispatchDirty)
            m_pTagManager->BuildTagEvents(); // nobody has heard of them yet
        else
            m_pContext->m_bSequenceFinished = false; // older games keep it after that
    }
    restore.EndBlock();
}

// --- All bytes at once ----------------------------------------------------------------------------------------

std::vector<std::byte> CAnimationGraphInstance::SaveInstanceData() const {
    // A plain copy without names, so it fits only an instance with the same layout, unlike a
    // snapshot.
    const std::span<const std::byte> data = m_pContext->GetInstanceData().GetBytes();
    return {data.begin(), data.end()};
}

bool CAnimationGraphInstance::RestoreInstanceData(std::span<const std::byte> data, std::optional<float> time) {
    // Checked before anything is written, so a refusal leaves the instance as it was.
    if (!GetGraph().GetInstanceLayout()->IsOfThisLayout(data)) return false;
    // A copy and not a reference, because the next line overwrites the settings along with
    // everything else. KeepRole needs the old ones to put back what belongs to this instance and
    // not to the loaded data.
    const PerTickSettings_t own = GetSettings();
    std::ranges::copy(data, m_pContext->GetInstanceData().GetBytes().begin());
    GetSettings().KeepRole(own);
    m_pContext->BringIntoOrder(time);
    // BringIntoOrder may have settled on another time than the one given, so the clock takes it
    // from the context.
    m_Clock.Load(m_pContext->GetTime());
    return true;
}
