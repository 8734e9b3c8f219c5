/*
 * Holds what the kinds of constraints have in common: their place among the operators, the
 * channels of the nodes they move, and the weighing of targets. RedirectChannelsToSlave makes a
 * node's animation write into the slave, which so becomes the base pose. When a constraint runs,
 * it weighs its targets, blends from that base pose and writes the node's transform;
 * RestoreChannelsToTransform hands the channels back. The virtual list of slaves and the reads and
 * writes of m_Kind tell the shared code what to handle. Undo and destruction take the slaves and
 * targets along, except those another constraint uses.
 */
#include "movieobjects/rigconstraint.h"

#include "curvelog/rotations.h"
#include "datamodel/undorecords.h"
#include "morv0/logging.h"
#include "movieobjects/channel.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/rigattributes.h"
#include "movieobjects/rotations.h"
#include "movieobjects/transformcontrol.h"

#include <algorithm>
#include <memory_resource>

ELEMENT_CLASS(CDmeConstraintTarget, CDmElement)
ELEMENT_CLASS(CDmeConstraintSlave, CDmElement)
ELEMENT_CLASS(CDmeRigBaseConstraintOperator, CDmeOperator)

CUtlVector<CDmeConstraintSlave*> CDmeRigBaseConstraintOperator::GetConstrainedSlaves() const { return {m_Slave.Get()}; }

static CDmeDag* GetDag(const CDmeConstraintSlave* slave) { return slave ? slave->m_Target.Get() : nullptr; }

CDmeDag* CDmeRigBaseConstraintOperator::GetSlaveDag() const { return GetDag(m_Slave); }

// Goes by the list of slaves, so it also works for chains, where it gives the first joint.
// GetSlaveDag looks at m_Slave alone.
CDmeDag* CDmeRigBaseConstraintOperator::GetConstrainedDag() const {
    const CUtlVector<CDmeConstraintSlave*> slaves = GetConstrainedSlaves();
    return slaves.empty() ? nullptr : GetDag(slaves.front());
}

bool CDmeRigBaseConstraintOperator::HasSlaveNamed(TextView name) const {
    const CDmeDag* dag = GetSlaveDag();
    return dag && K_stricmp_fast(dag->GetName(), name) == 0;
}

// Its slaves and targets, but for those that another constraint has taken over. Some stand there twice.
CUtlVector<DmElementHandle_t> CDmeRigBaseConstraintOperator::GetParts() const {
    CUtlVector<DmElementHandle_t> parts{m_Slave.GetHandle()};
    for (const CDmeConstraintSlave* slave : GetConstrainedSlaves())
        if (slave) parts.push_back(slave->GetHandle());
    for (int i = 0; i < m_Targets.Count(); ++i) parts.push_back(m_Targets[i]);
    // A part belongs to another constraint as soon as one other than this refers to it. A target
    // that two constraints share therefore survives when one of them is removed.
    const auto isOthers = [this](DmElementHandle_t part) {
        for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(part))
            if (attribute.GetOwner() != this && ElementCast<CDmeRigBaseConstraintOperator>(attribute.GetOwner()))
                return true;
        return false;
    };
    // This also drops the handles of slaves and targets that aren't set or no longer exist.
    std::erase_if(parts, [&](DmElementHandle_t part) { return !g_pDataModel->GetElement(part) || isOthers(part); });
    return parts;
}

void CDmeRigBaseConstraintOperator::OnRemovedToUndo() {
    for (const DmElementHandle_t part : GetParts()) {
        // The list records what was hidden, so that undo shows just those parts, even if other
        // references to them have changed since.
        m_HiddenParts.emplace_back(part);
        g_pDataModel->HideElement(part);
    }
}

void CDmeRigBaseConstraintOperator::OnRestoredFromUndo() {
    // The list is emptied before the parts are shown, so a second call does nothing. A part that
    // was hidden twice is also shown twice.
    for (const CDmUndoRef& part : std::exchange(m_HiddenParts, {})) g_pDataModel->ShowElement(part);
}

void CDmeRigBaseConstraintOperator::DestroyParts() {
    // Parts still hidden since the constraint was removed are shown first and leave m_HiddenParts,
    // so no entry there outlives its element.
    OnRestoredFromUndo();
    for (const DmElementHandle_t part : GetParts()) g_pDataModel->DestroyElement(part);
}

// --- As an operator -------------------------------------------------------------------------------------

static void AddTransformAttributes(const CDmeDag* dag, int parts, CUtlVector<CDmAttribute*>& attributes) {
    const CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
    if (!transform) return;
    if (parts & RIG_POSITION) attributes.push_back(transform->m_Position.GetAttribute());
    if (parts & RIG_ORIENTATION) attributes.push_back(transform->m_Orientation.GetAttribute());
}

// Leaves out names the element doesn't have, and adds nothing for a null element.
static void AddExisting(const CDmElement* element, std::initializer_list<const char*> names,
                        CUtlVector<CDmAttribute*>& attributes) {
    for (const char* name : names)
        if (CDmAttribute* attribute = element ? element->GetAttribute(name) : nullptr) attributes.push_back(attribute);
}

// What the node's place depends on: these parts of its transform, which parents it has, and all of theirs.
static void AddPlaceAttributes(const CDmeDag* dag, int parts, CUtlVector<CDmAttribute*>& attributes) {
    const auto addTransform = [&](const CDmeDag* node, int nodeParts) {
        AddTransformAttributes(node, nodeParts, attributes);
        // With no parts asked for, the node's own scale is left out too, and just its overrides
        // and parents count.
        if (nodeParts) AddExisting(node->m_Transform, {"scale", "vscale"}, attributes);
    };
    if (dag) addTransform(dag, parts);
    // The list is both the queue and the record of nodes already seen. It grows while it is
    // walked, hence the index in place of iterators.
    std::vector<const CDmeDag*> nodes{dag};
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (!nodes[i]) continue;
        AddExisting(nodes[i], {"overridePos", "overrideRot", "disableOverride"}, attributes);
        // The two parents are often the same node, and their ancestors can meet again higher up.
        // The search keeps each from being added twice and ends the walk even if the parents form
        // a ring.
        for (const CDmeDag* parent : {nodes[i]->GetPositionParent(), nodes[i]->GetRotationParent()})
            if (parent && std::ranges::find(nodes, parent) == nodes.end()) {
                nodes.push_back(parent);
                // A parent counts with both parts whatever was asked of the node itself, since a
                // turn of the parent also moves the place of its child.
                addTransform(parent, RIG_POSITION | RIG_ORIENTATION);
            }
    }
}

static void AddValueAttributes(const CDmElement* element, CUtlVector<CDmAttribute*>& attributes) {
    // References to elements are left out, as what matters is the values behind them; the callers
    // add those themselves.
    for (CDmAttribute* a = element ? element->FirstAttribute() : nullptr; a; a = a->NextAttribute())
        if (a->GetType() != DmAttributeType_t::Element && a->GetType() != DmAttributeType_t::ElementArray)
            attributes.push_back(a);
}

// Finds nodes by the type of the attributes, not by name, so the up object of an aim constraint or
// the pole target of an IK constraint is included without the derived class having to list it.
// Arrays such as the targets are not looked at.
CUtlVector<CDmeDag*> CDmeRigBaseConstraintOperator::GetOtherNodes() const {
    CUtlVector<CDmeDag*> nodes;
    for (const CDmAttribute* a = FirstAttribute(); a; a = a->NextAttribute())
        if (a->GetType() == DmAttributeType_t::Element)
            if (auto* dag = GetValueElement<CDmeDag>(a->GetName())) nodes.push_back(dag);
    return nodes;
}

// All that Operate reads.
void CDmeRigBaseConstraintOperator::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    AddValueAttributes(this, attributes);
    for (const CDmeDag* dag : GetOtherNodes()) AddPlaceAttributes(dag, RIG_POSITION | RIG_ORIENTATION, attributes);
    for (int i = 0; i < m_Targets.Count(); ++i) {
        const CDmeConstraintTarget* target = m_Targets.GetElement(i);
        AddValueAttributes(target, attributes);
        if (target) AddPlaceAttributes(target->m_Target, m_Kind.reads, attributes);
    }
    using enum RigConstraintType;
    // These three work out a direction from where the joint stands, so they read its position. For
    // the others just the parents of the slave's node matter, which AddPlaceAttributes adds even
    // for 0.
    const bool pointsJoints = m_Kind.type == Aim || m_Kind.type == IK || m_Kind.type == Spline;
    for (const CDmeConstraintSlave* slave : GetConstrainedSlaves()) {
        AddValueAttributes(slave, attributes);
        AddPlaceAttributes(GetDag(slave), pointsJoints ? RIG_POSITION : 0, attributes);
    }
    // What the constraint writes can turn up among its inputs: in an IK chain the start joint is
    // usually a parent of the middle one, and its orientation is an output. Left in, it would make
    // the operator depend on itself.
    CUtlVector<CDmAttribute*> written;
    GetOutputAttributes(written);
    std::erase_if(attributes, [&](CDmAttribute* attribute) { return written.HasElement(attribute); });
}

void CDmeRigBaseConstraintOperator::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    for (const CDmeConstraintSlave* slave : GetConstrainedSlaves())
        AddTransformAttributes(GetDag(slave), m_Kind.writes, attributes);
}

// Whatever moves a target or another node it reads has to be known as an input, or the constraint
// could run on last frame's places.
void CDmeRigBaseConstraintOperator::GatherInputOperators(CUtlVector<CDmeOperator*>& operators) {
    for (int i = 0; i < m_Targets.Count(); ++i)
        if (const CDmeConstraintTarget* target = m_Targets.GetElement(i))
            if (const CDmeDag* dag = target->m_Target) dag->GatherOperators(operators);
    for (const CDmeDag* dag : GetOtherNodes()) dag->GatherOperators(operators);
    CDmeOperator::GatherInputOperators(operators);
}

// --- Channels -------------------------------------------------------------------------------------------

// So that undoing the current step gives the attribute its present value.
template <class T> static void RecordValue(const CDmAttribute& attribute) {
    if (g_pDataModel->UndoEnabledForElement(attribute.GetOwner()))
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoAttributeSetValueElement<T>>(attribute, attribute.GetValue<T>()));
}

// The slave of another constraint that writes this attribute of the node's transform.
static CDmeConstraintSlave* FindOtherSlave(const CDmeRigBaseConstraintOperator* own, const CDmeDag& dag,
                                           CDmAttribute* written) {
    for (CDmeConstraintSlave* slave : FindReferrers<CDmeConstraintSlave>(dag, {.attribute = "target"}))
        for (auto* constraint : FindReferrers<CDmeRigBaseConstraintOperator>(*slave)) {
            CUtlVector<CDmAttribute*> outputs;
            constraint->GetOutputAttributes(outputs);
            if (constraint != own && outputs.HasElement(written)) return slave;
        }
    return nullptr;
}

void CDmeRigBaseConstraintOperator::RedirectChannelsToSlave() {
    for (CDmeConstraintSlave* slave : GetConstrainedSlaves()) {
        const CDmeDag* dag = GetDag(slave);
        const CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
        if (!transform) continue;
        CUtlVector<CDmAttribute*> written;
        AddTransformAttributes(dag, m_Kind.writes, written);
        // This only warns; the channels are redirected all the same.
        if (std::ranges::any_of(written, [&](CDmAttribute* part) { return FindOtherSlave(this, *dag, part); }))
            Warning(
                "%s: another constraint moves '%s' as well, and only one of them has an effect. Give one constraint "
                "several targets\n",
                GetName(),
                dag->GetName());
        // Copied before the channels move over, so that the base pose starts out where the node
        // stands now. Both parts are taken even if the constraint writes one, since
        // BlendWithBasePose builds a whole transform from them.
        slave->m_Position = transform->m_Position;
        slave->m_Orientation = transform->m_Orientation;
        // Nothing records what the constraint does to the node while the scene plays.
        if (m_Kind.writes & RIG_POSITION) RecordValue<Vector>(*transform->m_Position.GetAttribute());
        if (m_Kind.writes & RIG_ORIENTATION) RecordValue<QuaternionStorage>(*transform->m_Orientation.GetAttribute());
        // Just the channels of the parts that the constraint writes are moved. A part it leaves
        // alone stays animated directly on the transform.
        for (const auto& [part, name] : {std::pair{RIG_POSITION, "position"}, {RIG_ORIENTATION, "orientation"}})
            if (m_Kind.writes & part)
                if (CDmeChannel* channel = FindChannelTargetingElement(transform, name))
                    channel->SetOutput(slave, name);
    }
}

// What the animator grabs has to say what its channel copies, or the node would jump back.
static CDmeTransformControl* GetCopiedControl(const CDmeChannel& channel) {
    return channel.m_nMode == CHANNEL_PASS ? ElementCast<CDmeTransformControl>(channel.m_FromElement) : nullptr;
}

void CDmeRigBaseConstraintOperator::RestoreChannelsToTransform() {
    for (const CDmeConstraintSlave* slave : GetConstrainedSlaves()) {
        const CDmeDag* dag = GetDag(slave);
        const CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
        if (!transform) continue;
        // One routine for both parts: the member pointers name the same part in the slave and in
        // the control. It looks for the channel at the slave, where RedirectChannelsToSlave put
        // it, and does nothing if there is none.
        const auto restore = [&](const char* name,
                                 auto CDmeConstraintSlave::*base,
                                 const auto& value,
                                 auto CDmeTransformControl::*controlValue) {
            CDmeChannel* channel = FindChannelTargetingElement(slave, name);
            if (!channel) return;
            // If another constraint still writes this part, the channel goes to that one's slave
            // and the base pose goes along. Sent to the transform, the animation and that
            // constraint would both write the same attribute.
            if (CDmeConstraintSlave* other = FindOtherSlave(this, *dag, value.GetAttribute())) {
                channel->SetOutput(other, name);
                other->*base = slave->*base;
                return;
            }
            channel->SetOutput(transform, name);
            // The control takes over the value the node has now, with the effect of the constraint
            // in it. A channel that passes the control's value on then leaves the node where it
            // is.
            if (CDmeTransformControl* control = GetCopiedControl(*channel)) control->*controlValue = value;
        };
        if (m_Kind.writes & RIG_POSITION)
            restore("position",
                    &CDmeConstraintSlave::m_Position,
                    transform->m_Position,
                    &CDmeTransformControl::m_ValuePosition);
        if (m_Kind.writes & RIG_ORIENTATION)
            restore("orientation",
                    &CDmeConstraintSlave::m_Orientation,
                    transform->m_Orientation,
                    &CDmeTransformControl::m_ValueOrientation);
    }
}

// --- Weights --------------------------------------------------------------------------------------------

template <class GetPose>
CDmeRigBaseConstraintOperator::WeightedPose CDmeRigBaseConstraintOperator::WeighTargets(GetPose&& getPose) const {
    // Constraints run for every frame: few of them have so many targets that they need the heap.
    std::byte memory[1024];
    // Has to be declared before the vectors, which take their memory from it and must be gone
    // before it is. The buffer has room for about fifty targets, at 16 bytes for an orientation
    // and 4 for a weight; beyond that the pool turns to the heap.
    std::pmr::monotonic_buffer_resource pool(memory, sizeof memory);
    std::pmr::vector<Quaternion> orientations(&pool);
    std::pmr::vector<float> weights(&pool);
    // The pool doesn't reuse what a growing vector gives back, so without reserving, each growth
    // would use up more of the buffer.
    orientations.reserve(m_Targets.Count());
    weights.reserve(m_Targets.Count());
    WeightedPose mean;
    for (int i = 0; i < m_Targets.Count(); ++i) {
        const CDmeConstraintTarget* target = m_Targets.GetElement(i);
        const CDmeDag* dag = target ? target->m_Target.Get() : nullptr;
        // Targets without a node count neither in the pose nor in the weight, so the others share
        // the result among themselves.
        if (!dag) continue;
        const RigPose_t pose = getPose(*target, dag->GetAbsTransform());
        const float weight = target->m_flTargetWeight;
        mean.position += pose.position * weight;
        mean.weight += weight;
        orientations.push_back(pose.orientation);
        weights.push_back(weight);
    }
    // Weights of 1 and 3 give a quarter of the first position and three quarters of the second. If
    // they add up to 0 the position stays zero, which does no harm as long as the caller blends by
    // the weight, also 0.
    if (mean.weight > 0) mean.position /= mean.weight;
    // The sum tells how far to leave the base pose. Two targets of 0.25 give the middle between
    // them and a weight of 0.5, so the node goes half the way; a sum of 4 counts as 1.
    mean.weight = std::min(mean.weight, 1.0f);
    mean.orientation = QuaternionLogAverage(orientations, weights.data());
    return mean;
}

CDmeRigBaseConstraintOperator::WeightedPose CDmeRigBaseConstraintOperator::GetWeightedPosition() const {
    return WeighTargets([](const CDmeConstraintTarget& target, const matrix3x4_t& world) {
        // The offset is added along the axes of the world, so it doesn't turn with the target.
        return RigPose_t{world.Position() + target.m_vecOffset, {}};
    });
}

CDmeRigBaseConstraintOperator::WeightedPose CDmeRigBaseConstraintOperator::GetWeightedOrientation() const {
    return WeighTargets([](const CDmeConstraintTarget& target, const matrix3x4_t& world) {
        // The offset is multiplied on the right and so applies in the target's own axes, just as
        // ComputeTargetOffset measures it.
        return RigPose_t{{}, MultiplyAligned(RotationOf(world), target.m_oOffset.Get())};
    });
}

CDmeRigBaseConstraintOperator::WeightedPose CDmeRigBaseConstraintOperator::GetWeightedTransform() const {
    return WeighTargets([](const CDmeConstraintTarget& target, const matrix3x4_t& world) {
        // Here the offset is a transform within the target's space: when the target turns, the
        // node swings around it. GetWeightedPosition takes the same field along the world's axes
        // instead.
        const matrix3x4_t moved = Concat(world, QuaternionMatrix(target.m_oOffset.Get(), target.m_vecOffset));
        return RigPose_t{moved.Position(), RotationOf(moved)};
    });
}

RigPose_t CDmeRigBaseConstraintOperator::BlendWithBasePose(const WeightedPose& pose) const {
    const CDmeDag* dag = GetSlaveDag();
    // At full weight the base pose has no say, so the work of placing it is saved. Without a node
    // there is no base to blend with.
    if (pose.weight >= 1 || !dag) return pose;
    // The slave's pose is relative to the node's parents, while the weighted pose is in the world,
    // so it is placed there first. It comes from the slave because the node's own transform
    // already has the last result in it.
    const matrix3x4_t base =
        dag->ComputeAbsTransform(QuaternionMatrix(m_Slave->m_Orientation.Get(), m_Slave->m_Position));
    return {VectorLerp(base.Position(), pose.position, pose.weight),
            QuaternionFastSlerp(RotationOf(base), pose.orientation, pose.weight)};
}

RigPose_t CDmeRigBaseConstraintOperator::ComputeTargetOffset(const CDmeConstraintTarget& target,
                                                             bool preserveOffset) const {
    const CDmeDag *dag = GetSlaveDag(), *targetDag = target.m_Target;
    // Empty offsets put the node right onto its target, so without preserving it can jump when the
    // constraint is made.
    if (!preserveOffset || !dag || !targetDag) return {};
    const matrix3x4_t world = dag->GetAbsTransform(), targetWorld = targetDag->GetAbsTransform();
    // The position is a difference in the world, as GetWeightedPosition adds it: a node at (5, 0,
    // 0) with its target at (2, 0, 0) gives (3, 0, 0). The rotation is taken relative to the
    // target, so that multiplying the target's rotation by it gives back the node's.
    return {world.Position() - targetWorld.Position(),
            MultiplyAligned(InvertRotation(RotationOf(targetWorld)), RotationOf(world))};
}
