/*
 * Turns a compiled graph and a model into a running character and drives it tick by tick. Update
 * settles the step's times, transforms, replay state and network values, then RunGraph lets the
 * nodes fill the context's pose recipe and tag events. Nothing is posed or reported at that point:
 * two dirty flags tell GetPose to execute the recipe and DispatchEvents to call the listeners, so
 * both belong after Update. Finished poses go into a cache ordered by time, from which
 * GetPoseAtTime blends. A debug replay or a demo can take the place of live evaluation at several
 * of these steps.
 */
#include "animgraph/graphinstance.h"

#include "modeldata/model.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"
#include "reflection/attributes.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <cmath>

// The lookup goes by the published name from the FIELD line, not by m_components, so the two
// strings have to change together.
static void ReflectComponents(Reflection::CTypeInfo& type) {
    type.FindField("components")->AddAttribute(Attribute::UI::Edit());
}
CLASS(IAnimComponentManagerInstance, Reflection::Object)
REFLECTED_CLASS(CAnimComponentManagerInstance, IAnimComponentManagerInstance, .reflect = ReflectComponents)
CLASS(IAnimationGraphInstance, Reflection::Object)
CLASS(CAnimationGraphInstance, IAnimationGraphInstance)
CLASS(CAnimGraphModelBinding, void)

// --- Components -----------------------------------------------------------------------------------------

CAnimComponentManagerInstance::CAnimComponentManagerInstance(CAnimUpdateContext& context) {
    // A null updater still gets a null entry, so an index means the same component here as in the
    // graph's list. The lookups below have to skip such entries for that reason.
    for (const CSmartPtr<CAnimComponentUpdater>& updater : context.GetGraph().m_components)
        m_components.push_back(updater ? updater->CreateInstance(context) : nullptr);
}

// This goes by IsA and returns the first match in graph order, whereas FindComponentOfClass of the
// shared data compares for exactly one class.
CAnimComponentInstance* CAnimComponentManagerInstance::FindComponentByType(Reflection::TypeID type) const {
    auto found = std::ranges::find_if(m_components, [&](const auto& each) { return each && each->IsA(type); });
    return found == m_components.end() ? nullptr : found->Get();
}

CAnimComponentInstance* CAnimComponentManagerInstance::FindComponentById(AnimComponentID id) const {
    auto found =
        std::ranges::find_if(m_components, [&](const auto& each) { return each && each->GetComponentID() == id; });
    return found == m_components.end() ? nullptr : found->Get();
}

// --- A graph and its model ------------------------------------------------------------------------------

bool CAnimGraphModelBinding::LoadKV3(const KeyValues3& compiled) {
    CUtlString error;
    if (LoadObject(*this, compiled, &error)) return true;
    Warning("This is no animation graph of a model: %s\n", error.Get());
    return false;
}

// Returns null when the model has no data or the binding has no graph. Finish must come before the
// constructor, which already needs the usable skeleton that Finish provides; for later instances
// of the same graph the call has no further effect.
CAnimationGraphInstance* CAnimGraphModelBinding::CreateInstance(const AnimGraphInstanceCreateParams_t& params) const {
    if (!GetResourceData(params.m_hModel) || !m_pSharedData) return nullptr;
    m_pSharedData->Finish(m_modelName.Get());
    return new CAnimationGraphInstance(params, m_pSharedData);
}

// --- Creation -------------------------------------------------------------------------------------------

CAnimationGraphInstance::CAnimationGraphInstance(const AnimGraphInstanceCreateParams_t& params,
                                                 CSmartPtr<const CAnimUpdateSharedData> graph)
    : m_pContext(new CAnimUpdateContext(params, std::move(graph))),
      m_pParameters(new CAnimParameterListInstance(*m_pContext)),
      m_pTagManager(new CAnimTagManagerInstance(*m_pContext)),
      m_Components(*m_pContext), m_PoseResources{new CAnimPosePool(GetGraph().GetSkeleton()),
                                                 &GetGraph(),
                                                 &GetSettings(),
                                                 m_pContext.Get(),
                                                 params.m_bIsClient || params.m_bOverrideAuthority},
      m_NodeInstances(GetGraph().m_nodes.size()) {
    // A start time that isn't finite becomes 0. SetTime would ignore it, and the clock would then
    // never be set to a start.
    SetTime(std::isfinite(params.m_flStartTime) ? params.m_flStartTime : 0);
    // The store is kept only if the graph's settings allow networking. Otherwise it is told that
    // registration is over, with nothing registered by this graph, and m_pNetVars stays null,
    // which is what the later network code checks. Variables must be registered before a client
    // can receive into them.
    if (params.m_pNetVarStore && GetGraph().m_settings.IsNetworkingEnabled()) {
        m_pNetVarStore = params.m_pNetVarStore;
        GetSettings().m_bGraphNetworked = true;
        m_pNetVars = std::make_unique<CAnimNetVarBinding>(*m_pContext, *m_pNetVarStore);
        m_pNetVars->RegisterWithStore();
        if (params.m_bIsClient) m_pNetVars->ReceiveChanges(true);
        m_pContext->DropEarlyTags(); // of states that the server entered before
    } else if (params.m_pNetVarStore) {
        params.m_pNetVarStore->FinishRegistration();
    }
    // This comes last so that components find the parameters, tags, start time and network values
    // already in place.
    for (const CSmartPtr<CAnimComponentUpdater>& component : GetGraph().m_components)
        if (component) component->OnGraphInstanceCreated(*m_pContext);
}
CAnimationGraphInstance::~CAnimationGraphInstance() = default;

// The binding works on the store by reference, so it goes first. From then on Update skips its
// network part, because that depends on m_pNetVars alone.
void CAnimationGraphInstance::DisableNetworking() {
    m_pNetVars.reset();
    m_pNetVarStore = nullptr;
    GetSettings().m_bGraphNetworked = false;
}

// --- Each tick ------------------------------------------------------------------------------------------

void CAnimationGraphInstance::Update(const CTransform& transform, float previousTime, float time) {
    // Input that isn't finite leaves everything as it was, including the dirty flags, so GetPose
    // goes on returning the last pose.
    if (!std::isfinite(previousTime) || !std::isfinite(time) || !IsFinite(transform)) return;
    PerTickSettings_t& settings = GetSettings();
    // The step can't run backwards: a start after the end is pulled back to the end. If the step
    // is as long as kPause or longer, the graph plays only its last 0.1 seconds. An update from 10
    // to 30 that counts as large thus becomes 29.9 to 30, while begin stays 10 so that the clock
    // sees the whole gap.
    previousTime = std::min(previousTime, time);
    const float begin = previousTime;
    settings.m_bLargeTimeStep = time >= previousTime + CCharacterClock::kPause;
    if (settings.m_bLargeTimeStep) previousTime = time - 0.1f;

    // Cached poses later than the step's start belong to time that is about to be played again, so
    // they are dropped from the newest end below. With poses at 1.0, 1.1 and 1.2 and a start of
    // 1.1, only the one at 1.2 goes. Without a root node the cache stays untouched.
    CPoseCache& poses = m_pContext->m_PoseCache;
    if (settings.m_bIsClient && previousTime == time && !poses.IsEmpty()) return; // the pose is still right
    const CAnimUpdateNodeBase* root = GetGraph().GetRootNode();
    if (!root) return;
    while (!poses.IsEmpty() && poses.GetNewest().m_flTime > previousTime) poses.DropNewest();
    m_pContext->ResetForUpdate();
    if (m_SequenceFinishedListeners.empty()) m_pContext->m_bSequenceFinished = false; // later ones mustn't hear of it

    // This is decided before TakeReplayStep, which may replace both times. A step of no length
    // isn't recorded as a frame.
    const bool isReplayRecording = m_pDebugReplay && m_pDebugReplay->IsRecording() && time > previousTime;
    const ReplayStep replay = TakeReplayStep(previousTime, time);
    // The state of a playing frame comes whole from the recording. Clock, transforms, parameter
    // resets and network values are therefore left alone, and the nodes are run for the pose only.
    if (replay == ReplayStep::NextFrame || replay == ReplayStep::SameFrame) {
        RunGraph(root, replay);
        m_pDebugReplay->NotifyPlaybackFrameChanged();
        return;
    }

    const bool evaluatesLocally = settings.EvaluatesLocally() || settings.m_bOverrideAuthority;
    const CAnimParameterManagerUpdater* parameters = GetGraph().m_pParamListUpdater.Get();
    // The clock judges the step only when the character is live. In a replay or a demo the step
    // counts as Next, so a jump in recorded time is never taken for a break.
    const bool goesOn = replay == ReplayStep::None && !m_pContext->m_pDemoManager->IsPlayingBack();
    const ClockStep step = goesOn ? m_Clock.TakeStep(begin, time) : ClockStep::Next;
    const bool hasBreak = step == ClockStep::Break;
    constexpr float kStride = 20; // farther away, feet can't still stand where they did
    // The distance has to be measured before GoOnAt, which overwrites the old starting transform.
    // After a break, a character 25 units away counts as teleported and one 15 units away doesn't.
    bool isTeleported = hasBreak && (transform.position - settings.m_startingLocalToWorld.position).Length() > kStride;
    if (hasBreak) GoOnAt(previousTime, transform);
    // GoOnAt has already adjusted the starting transform that becomes the previous one here. A
    // resimulated frame keeps the transforms and parameters that TakeReplayStep put in place, and
    // the caller's transform isn't used. ApplyAutoReset runs before the graph and
    // MarkAutoResetParameters after it, so a mark takes effect only in a later update.
    if (replay == ReplayStep::None) {
        settings.m_prevLocalToWorld = settings.m_startingLocalToWorld;
        settings.m_startingLocalToWorld = transform;
        if (evaluatesLocally && parameters) parameters->ApplyAutoReset(*m_pContext);
    }
    m_pContext->SetTimes(previousTime, time);

    // A client that doesn't predict takes the server's values before the nodes run, except when a
    // frame is resimulated, as they would overwrite the recorded inputs. The store's awake state
    // is read before it is acknowledged; the other way round it could be lost.
    if (m_pNetVars) {
        const bool followsServer = settings.m_bIsClient && !settings.m_bIsPredicted;
        if (followsServer && replay != ReplayStep::Resimulation) m_pNetVars->ReceiveChanges(false);
        if (settings.m_bIsClient) {
            settings.m_bAwaken = m_pNetVarStore->IsAwake() || step != ClockStep::Next;
            m_pNetVarStore->AcknowledgeAwake();
        }
        // A following client counts any teleport that isn't before the step's end, the others only
        // one within the step, both ends included. For a step from 2.0 to 2.1, a teleport at 2.05
        // counts on the server but not on such a client, where 2.1 or later does. A teleport found
        // through a break stays set either way.
        const float teleport = m_pNetVarStore->GetTeleportTime();
        isTeleported |= followsServer ? teleport >= time : previousTime <= teleport && teleport <= time;
    }
    settings.m_bTeleported = isTeleported;

    // The frame begins once all inputs are settled and before the nodes change the state. What
    // results from them is captured after RunGraph.
    if (isReplayRecording) m_pDebugReplay->BeginFrame(*this);
    RunGraph(root, replay);

    // A playing replay neither marks parameters nor sends anything, so recorded values don't get
    // into the game. A predicted instance doesn't send from here either.
    if (evaluatesLocally && !(m_pDebugReplay && m_pDebugReplay->IsPlaying())) {
        if (parameters) parameters->MarkAutoResetParameters(*m_pContext);
        if (m_pNetVars && !settings.m_bIsPredicted) m_pNetVars->SendChanges(false);
    }
    if (isReplayRecording) {
        m_pDebugReplay->CaptureInstanceState(*this);
        m_pDebugReplay->NotifyFrameRecorded();
    }
}

// After a time in which the data didn't go on, the character does so from where it was, and turns as fast as then.
void CAnimationGraphInstance::GoOnAt(float time, const CTransform& transform) {
    // Update next makes the starting transform the previous one and stores the new one. The
    // orientation is therefore turned back from the new one by the last turn: if the character
    // went from 10 to 15 degrees before and now faces 90, 85 is stored, and the update again sees
    // a turn of 5. The position is simply the new one, so the gap doesn't show up as movement.
    PerTickSettings_t& settings = GetSettings();
    const Quaternion back = InvertCTransform({{}, 1, settings.m_startingLocalToWorld.orientation}).orientation;
    const Quaternion lastTurn = QuaternionMultiply(back, settings.m_prevLocalToWorld.orientation);
    settings.m_startingLocalToWorld = transform;
    settings.m_startingLocalToWorld.orientation = QuaternionMultiply(transform.orientation, lastTurn);
    // The length of the last step is kept and its end moved to the clock's time: a step from 3.0
    // to 3.1 with the clock at 8 becomes 7.9 to 8. The length must be taken before the end is
    // overwritten, and the clock read before it is moved to the new time.
    const float step = settings.m_flNextAnimTime - settings.m_flPrevAnimTime;
    settings.m_flNextAnimTime = m_Clock.GetTime();
    settings.m_flPrevAnimTime = m_Clock.GetTime() - step;
    m_pContext->BringIntoOrder(time);
    m_Clock.GoOnAt(time);
}

void CAnimationGraphInstance::RunGraph(const CAnimUpdateNodeBase* root, ReplayStep replay) {
    // Each run makes the last pose outdated, also one that only shows a frame again or plays a
    // demo.
    m_bPoseDirty = true;
    const float previousTime = m_pContext->GetPreviousTime(), time = m_pContext->GetTime();
    const bool isNew = replay != ReplayStep::SameFrame, poseOnly = replay == ReplayStep::NextFrame || !isNew;
    // When the clock goes back, what lies after the update's start is of another round. Many games compute that start,
    // and are off by a little.
    if (isNew && std::exchange(m_flEventTime, time) > (previousTime + time) / 2) {
        // If the last run ended at 5.0 and this one goes from 4.0 to 4.1, 5.0 lies beyond the
        // middle, 4.05, and events after 4.0 go. In normal play the last end is about 4.0, before
        // the middle, and nothing is dropped. A frame shown again doesn't touch m_flEventTime.
        std::erase_if(m_pContext->m_FiredEvents, [&](const auto& event) { return event.time > previousTime; });
        m_pTagManager->DropEventsAfter(previousTime);
    }
    // In a demo the nodes don't run at all. What they left in tags and poses is cleared, the
    // events come from the recording, and GetPose takes the pose from there too.
    if (m_pContext->m_pDemoManager->IsPlayingBack()) {
        m_Clock.Leave();
        m_pContext->DropEarlyTags();
        m_pContext->m_PoseCache.Clear();
        m_pContext->ExpireFiredEvents();
        m_pContext->m_pDemoManager->PlaybackEvents(previousTime, time);
        return;
    }
    m_Clock.PlayUntil(time);
    m_pContext->Update(root, poseOnly);
    // A frame that is shown again must not report its tags a second time.
    if (isNew) m_pTagManager->BuildTagEvents();
    m_pContext->ExpireFiredEvents();
    m_pTagManager->DropOldEvents();
    m_bTagDispatchDirty = true;
    if (m_pContext->m_pDemoManager->IsRecording()) m_pContext->m_pDemoManager->RecordEvents(previousTime, time);
}

// Both times become the same, so the delta is zero. No node runs and the pose isn't marked dirty:
// GetPose returns what it had until the next update.
void CAnimationGraphInstance::SetTime(float time) {
    if (!std::isfinite(time)) return;
    m_pContext->SetTimes(time, time);
    m_pContext->GetPoseRecipe().Reset();
    m_Clock.Seek(time);
}

// Starts from what the root node cached, then lets each component change it in graph order, so a
// later component sees the earlier ones' result. Without a root the old motion stays.
void CAnimationGraphInstance::UpdateRootMotion() {
    const CAnimUpdateNodeBase* root = GetGraph().GetRootNode();
    if (!root) return;
    CRootMotion motion = root->GetCachedMovementInfo(*m_pContext);
    for (const CSmartPtr<CAnimComponentUpdater>& component : GetGraph().m_components)
        if (component) component->ModifyRootMotion(*m_pContext, motion);
    GetSettings().m_rootMotion = motion;
}

// Returns whether the graph ran with its nodes since the last call. The flags are cleared before
// listeners are called, so an Update made by one of them is reported by the next call instead of
// being lost. The listener list is copied because listeners may change it, and one that was
// removed meanwhile isn't called any more.
bool CAnimationGraphInstance::DispatchEvents() {
    if (!m_bTagDispatchDirty) return false;
    const CSmartPtr self(this); // a listener may remove the character
    m_bTagDispatchDirty = false;
    const bool hasFinished = std::exchange(m_pContext->m_bSequenceFinished, false);
    m_pTagManager->DispatchTagEvents();
    if (hasFinished)
        for (IAnimGraphSequenceFinishedListener* listener : std::vector(m_SequenceFinishedListeners))
            if (std::ranges::count(m_SequenceFinishedListeners, listener)) listener->OnSequenceFinished();
    return true;
}

// A listener registered twice has two entries and is called twice, and each receipt removes one of
// them. The receipt's function holds the character, which keeps it alive that long. A null
// listener gets an empty receipt.
AnimReceipt CAnimationGraphInstance::RegisterSequenceFinishedListener(IAnimGraphSequenceFinishedListener* listener) {
    if (!listener) return nullptr;
    m_SequenceFinishedListeners.push_back(listener);
    return {this, [self = CSmartPtr(this), listener](void*) {
                auto& all = self->m_SequenceFinishedListeners;
                auto found = std::ranges::find(all, listener);
                if (found != all.end()) all.erase(found);
            }};
}

// --- Poses ----------------------------------------------------------------------------------------------

CSmartPtr<CAnimPose> CAnimationGraphInstance::GetPose(const CTransform& finalTransform) {
    // Without an update since the last call the same pose object is returned and finalTransform is
    // ignored.
    if (!m_bPoseDirty) return m_pPose;
    m_bPoseDirty = false;
    GetSettings().m_finalLocalToWorld = finalTransform;
    const float time = m_pContext->GetTime();
    const bool isReplaying = m_pDebugReplay && m_pDebugReplay->IsPlaying();
    // While a replay plays, making the pose must not change the recorded state, unless the frame
    // is to be resimulated.
    const bool isReadOnly = isReplaying && !m_pDebugReplay->IsFrameResimulationRequested();
    CPoseEvaluationContext evaluation(m_pContext->GetPoseRecipe(), m_PoseResources, m_pContext->GetModel(), isReadOnly);
    if (m_pContext->m_pDemoManager->IsPlayingBack()) {
        m_pPose = evaluation.AllocatePose();
        m_pContext->m_pDemoManager->ApplyToPose(evaluation, *m_pPose, time);
    } else {
        m_pPose = evaluation.Execute();
        if (!m_pPose) m_pPose = evaluation.AllocateBindPose(); // no node had one
    }

    if (!isReadOnly) GetSettings().m_flTimeSincePose = 0;

    // Off the client a step of no length can give a second pose for the same time; it replaces the
    // first, so the cache doesn't hold two.
    CPoseCache& poses = m_pContext->m_PoseCache;
    if (!GetSettings().m_bIsClient && !poses.IsEmpty() && poses.GetNewest().m_flTime == time) poses.DropNewest();
    poses.Push({finalTransform, m_pPose, time});
    // Update captured this frame too, but the final transform and m_flTimeSincePose have changed
    // since.
    if (m_pDebugReplay && m_pDebugReplay->IsRecording()) m_pDebugReplay->CaptureInstanceState(*this);
    if (m_pContext->m_pDemoManager->IsRecording() && !isReplaying)
        m_pContext->m_pDemoManager->RecordPose(*m_pPose, time);
    return m_pPose;
}

// Evaluates one part of the current recipe read-only, without touching the cache or the dirty
// flag. If it yields no pose, the bind pose is returned.
CSmartPtr<CAnimPose> CAnimationGraphInstance::GetPoseForHandle(CPoseHandle handle) {
    CPoseEvaluationContext evaluation(m_pContext->GetPoseRecipe(), m_PoseResources, m_pContext->GetModel(), true);
    if (handle.m_eType == PoseType_t::POSETYPE_STATIC) return evaluation.GetWritablePose(handle);
    CSmartPtr<CAnimPose> pose = evaluation.Execute(handle);
    return pose ? pose : evaluation.AllocateBindPose();
}

// The result is a copy, so callers may change it without spoiling the cache. With poses at 1.0,
// 1.1 and 1.2, a time of 1.15 blends the last two half and half. Times before 1.0 get the first
// pose and times after 1.2 the last, as nothing is extrapolated. An empty cache gives the bind
// pose.
AnimPoseAtTime_t CAnimationGraphInstance::GetPoseAtTime(float time) {
    const CPoseCache& poses = m_pContext->m_PoseCache;
    AnimPoseAtTime_t result{m_PoseResources.m_pPool->Take(), GetSettings().m_finalLocalToWorld};
    if (poses.IsEmpty()) {
        result.pose->SetToBindPose();
        return result;
    }
    int after = 0;
    while (after < poses.Count() && poses[after].m_flTime < time - 1e-5f) ++after;
    const bool isExact = after < poses.Count() && std::abs(poses[after].m_flTime - time) <= 1e-5f;
    const CPoseCacheEntry& entry = poses[isExact ? after : std::max(after - 1, 0)];
    *result.pose = *entry.m_pPose;
    result.transform = entry.m_transform;
    if (isExact || after == 0 || after == poses.Count()) return result;

    const CPoseCacheEntry& next = poses[after];
    // The earlier returns leave only times more than the tolerance away from both neighbours, so
    // the divisor isn't zero.
    const float t = (time - entry.m_flTime) / (next.m_flTime - entry.m_flTime);
    result.pose->Blend(*next.m_pPose, t, m_PoseResources.m_bMorphsWanted);
    CTransformSlerpApprox(result.transform, entry.m_transform, next.m_transform, t);
    return result;
}

// A pose made for another skeleton is silently ignored, because blending needs equal bone and
// morph counts. It is sorted in, as the search in GetPoseAtTime relies on ascending times.
void CAnimationGraphInstance::AddPoseToCache(const CSmartPtr<CAnimPose>& pose, const CTransform& transform,
                                             float time) {
    const CAnimSkeleton* skeleton = GetSkeleton().Get();
    if (pose && skeleton && pose->GetBoneCount() == skeleton->m_parents.Count() &&
        pose->GetMorphWeights().size() == skeleton->m_morphNames.size())
        m_pContext->m_PoseCache.PushSorted({transform, pose, time});
}

// --- Debug replay ---------------------------------------------------------------------------------------

void CAnimationGraphInstance::SetDebugReplay(IAnimGraphDebugReplay* replay, IAnimReplayProgress* progress) {
    // A replay of another class becomes null, which has the same effect as passing none.
    m_pDebugReplay = dynamic_cast<CAnimGraphDebugReplay*>(replay);
    if (m_pDebugReplay && progress) ShowAllFrames(*progress);
}

// Puts the character into the state that a playing or repeated frame begins with. For the latter, the times become
// those of the frame.
CAnimationGraphInstance::ReplayStep CAnimationGraphInstance::TakeReplayStep(float& previousTime, float& time) {
    CAnimGraphDebugReplay* replay = m_pDebugReplay.Get();
    const int frame = replay ? replay->GetCurrentFrame() : 0;
    // To repeat frame 7, the state saved with frame 6 is applied, then the inputs of frame 7, and
    // the step runs between their times. Frame 0 has no predecessor and can't be repeated. The
    // request is cleared first, so one that fails isn't tried again on each update.
    if (replay && replay->IsFrameResimulationRequested()) {
        replay->ClearFrameResimulationRequest();
        const float start = replay->GetFrameTime(frame - 1), end = replay->GetFrameTime(frame);
        if (frame > 0 && frame < replay->GetFrameCount() && std::isfinite(start) && std::isfinite(end)) {
            replay->SetCurrentFrame(frame - 1);
            const bool isKnown = replay->ApplyInstanceData(*this);
            replay->SetCurrentFrame(frame);
            if (isKnown && replay->ApplyInputs(*this)) {
                m_pContext->m_PoseCache.Clear();
                previousTime = start;
                time = end;
                return ReplayStep::Resimulation;
            }
        }
    }
    // Poses of other frames would be blended with this one, so the cache goes. The frame index is
    // compared with the one last shown; on the first playing update there is none, which makes it
    // NextFrame.
    if (replay && replay->IsPlaying()) {
        m_pContext->m_PoseCache.Clear();
        replay->AdvancePlayback(time - previousTime);
        replay->ApplyInstanceData(*this);
        const int next = replay->GetCurrentFrame();
        return std::exchange(m_nShownFrame, next) == next ? ReplayStep::SameFrame : ReplayStep::NextFrame;
    }
    // This happens once, in the first live update after playing, since the exchange also forgets
    // the shown frame.
    if (std::exchange(m_nShownFrame, {}) && replay && replay->GetFrameCount() > 0) {
        replay->SetCurrentFrame(replay->GetFrameCount() - 1); // go on where the recording ended
        replay->ApplyInstanceData(*this, previousTime);
    }
    return ReplayStep::None;
}

// Each frame is run with a step of no length, so time stands still and nothing is recorded as a
// new frame. The state is applied again after Update so that the watcher sees it as recorded. The
// local pointer keeps the replay alive even if the watcher sets another.
void CAnimationGraphInstance::ShowAllFrames(IAnimReplayProgress& progress) {
    const CSmartPtr self(this); // whoever watches may remove the character
    const CSmartPtr<CAnimGraphDebugReplay> replay = m_pDebugReplay;
    progress.OnBegin();
    for (int i = 0; i < replay->GetFrameCount(); ++i) {
        replay->SetCurrentFrame(i);
        Update(GetSettings().m_prevLocalToWorld, m_pContext->GetTime(), m_pContext->GetTime());
        replay->ApplyInstanceData(*this);
        progress.OnFrame(i);
    }
    progress.OnEnd();
}

// --- Nodes ----------------------------------------------------------------------------------------------

CAnimNodeInstanceBase* CAnimationGraphInstance::GetNodeInstance(int index) {
    const CAnimUpdateNodeBase* node = GetGraph().GetNode(index);
    if (!node) return nullptr;
    CSmartPtr<CAnimNodeInstanceBase>& instance = m_NodeInstances[index];
    if (!instance) instance = node->GetInstanceKind().make(*node, *m_pContext);
    return instance.Get();
}

// The class is checked before an instance is made, so the search creates none but the one it
// returns, for the first match in node order.
void* CAnimationGraphInstance::FindNodeInstanceInterface(Reflection::TypeID type) {
    for (int i = 0; i < GetNodeCount(); ++i) {
        const CAnimUpdateNodeBase* node = GetGraph().GetNode(i);
        if (node && Reflection::GetTypeInfo(node->GetInstanceKind().info).IsA(type))
            return GetNodeInstance(i)->CastTo(type);
    }
    return nullptr;
}

void CAnimationGraphInstance::NotifyNodes(uint64_t value) {
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : GetGraph().m_nodes)
        if (node) node->OnInstanceEvent(*m_pContext, value);
}

// --- Consoles and editors -------------------------------------------------------------------------------

CUtlVector<CUtlString> CAnimationGraphInstance::GetParameterValueNames(const char* parameter) const {
    const CAnimParameterInstance* found = m_pParameters->FindParameterByName(CUtlStringToken(parameter));
    if (!found) return {};
    if (found->m_Parameter.GetType() == AnimParamType_t::ANIMPARAM_BOOL) return {"false", "true"};
    auto* options = dynamic_cast<const CEnumAnimParameter*>(&found->m_Parameter);
    return options ? options->m_enumOptions : CUtlVector<CUtlString>();
}

// Empty text restores the default for every type. For a bool, text that contains "true" means true
// and all other text false, so "yes" sets false and still reports success. An enum takes the index
// of the option with that name, whatever the case. Other types accept only empty text.
bool CAnimationGraphInstance::SetParameterValueFromString(const char* parameter, const char* value) {
    CAnimParameterInstance* found = m_pParameters->FindParameterByName(CUtlStringToken(parameter));
    if (!found) return false;
    const TextView text(value);
    if (text.empty()) return found->SetValue(found->m_Parameter.GetDefaultValue()), true;
    if (found->m_Parameter.GetType() == AnimParamType_t::ANIMPARAM_BOOL)
        return found->SetValue(K_stristr_fast(text, "true") != std::string_view::npos), true;
    auto* options = dynamic_cast<const CEnumAnimParameter*>(&found->m_Parameter);
    for (int i = 0; options && i < options->m_enumOptions.Count(); ++i)
        if (K_stricmp_fast(options->m_enumOptions[i], text) == 0) return found->SetValue(uint8_t(i)), true;
    return false;
}

// The nodes that say something of themselves, and those that played below them.
static void DescribeNode(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context, int depth,
                         CUtlVector<CUtlString>& lines) {
    // A node without a state adds no line but still counts as a level, so the bars show the depth
    // in the graph: at depth 2 a line begins with " | |-". Below a node that has a state, children
    // it is fading out are left out.
    const CUtlString state = node.DescribeState(context);
    if (!state.IsEmpty()) {
        CUtlString line;
        for (int i = 0; i < depth; ++i) line += " |";
        lines.push_back(line + "-" + state);
    }
    for (int i = 0; i < node.GetChildCount(); ++i) {
        const CAnimUpdateNodeRef& child = node.GetChild(i);
        const bool hasPlayed = child && child->GetLastUpdateId(context) == context.GetUpdateId();
        if (hasPlayed && (state.IsEmpty() || !node.IsChildOutgoing(context, i)))
            DescribeNode(*child, context, depth + 1, lines);
    }
}

CUtlVector<CUtlString> CAnimationGraphInstance::GetLayerDescription(bool includeStates) const {
    CBufferString line;
    CUtlVector<CUtlString> lines;
    // All lines share one buffer, so each must be added before the next is formatted.
    auto add = [&] { lines.push_back(std::string_view(line)); };
    line.Format("%-40.40s %10.10s %10.10s", "Sequence", "Weight", "Cycle"), add();
    const CModel* model = m_pContext->GetModel();
    for (const AnimSequenceLayer_t& layer : m_pContext->m_SequenceLayers) {
        const char* name = model ? model->GetSequence(layer.sequence).GetName() : "";
        line.Format("%-40.40s %10.2f %10.2f", name, layer.weight, layer.cycle), add();
    }
    const CAnimUpdateNodeBase* root = GetGraph().GetRootNode();
    if (!includeStates || !root) return lines;
    lines.push_back("");
    DescribeNode(*root, *m_pContext, 0, lines);
    return lines;
}
