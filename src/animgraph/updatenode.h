#pragma once
// The nodes of a compiled animation graph.
//
// One node object serves every character that runs the graph. It never changes after loading: what it remembers of a
// character is in that character's instance data (instancedata.h). In each update, a node that its parent wants goes
// through PreUpdate, Update, which says which children are wanted, then, after all of these, PostUpdate and UpdatePose.
//
//     class CAddUpdateNode : public CBinaryUpdateNode {
//     public:
//         FIELDS(CAddUpdateNode)
//         FIELD(bool, m_bApplyChannelsSeparately)
//         END_FIELDS
//         void UpdatePose(CAnimUpdateContext& context) const override;
//     };
//     UPDATE_NODE_CLASS(CAddUpdateNode, CBinaryUpdateNode)

#include "animgraph/ids.h"
#include "animgraph/movement/footmotion.h"
#include "animgraph/savedgames/instancedata.h"
#include "morv0/refcount.h"
#include "reflection/typeinfo.h"

#include <array>
#include <cfloat>

class CAnimUpdateNodeBase;

struct AnimNodeInstanceKind;

#define ANIM_NODE_NETWORK_MODES(ROW)                                                                                   \
    ROW(ServerAuthoritative,                                                                                           \
        0,                                                                                                             \
        "Server Authoritative",                                                                                        \
        "The server performs the evaluation of the node's logic and networks the results to the client.  The client "  \
        "does not perform any logic and just follows the results of the server")                                       \
    ROW(ClientSimulate,                                                                                                \
        1,                                                                                                             \
        "Client Simulate",                                                                                             \
        "The client performs the evaluation of the node's logic itself.  No network synchronization is performed.  "   \
        "In order to work, all children of a ClientSimulate node are forced to also be ClientSimulate, regardless of " \
        "what their actual setting is.  ")
ENUM(AnimNodeNetworkMode, int32_t, ANIM_NODE_NETWORK_MODES)

// A child. Loading the graph finds the node; none stays null.
struct CAnimUpdateNodeRef {
    FIELDS(CAnimUpdateNodeRef)
    FIELD(int32_t, m_nodeIndex, -1) // in the graph's list of nodes
    END_FIELDS

    explicit operator bool() const { return m_pNode; }
    const CAnimUpdateNodeBase* operator->() const { return m_pNode; }
    const CAnimUpdateNodeBase& operator*() const { return *m_pNode; }
    const CAnimUpdateNodeBase* Get() const { return m_pNode; }

    mutable const CAnimUpdateNodeBase* m_pNode = nullptr;
};

struct AnimNodeBaseInstanceData_t {
    FIELDS(AnimNodeBaseInstanceData_t)
    FIELD(uint32_t, m_nLastUpdateId, 0xffffffff) // of the last update that reached the node
    FIELD(uint16_t, m_nResetUpdateId, 0xffff)    // the low bits of the update that reset it last
    FIELD(bool, m_bBlendingOut)
    FIELD(bool, m_bPlays)                                // it was reset or updated, and hasn't been left since
    FIELD(bool, m_bInProgress, false, .notStored = true) // between its Update and its PostUpdate
    FIELD(CPoseHandle, m_hPose, {}, .notStored = true)   // the node's result
    END_FIELDS
};

class CAnimUpdateNodeBase : public Reflection::Object, public CRefMT {
public:
    FIELDS(CAnimUpdateNodeBase)
    FIELD(CAnimNodePath, m_nodePath)
    FIELD(CUtlString, m_name)
    FIELD(AnimNodeNetworkMode, m_networkMode)
    END_FIELDS

    // --- Children. Loading the graph finds them with these two -------------------------------------------

    virtual int GetChildCount() const = 0;
    virtual const CAnimUpdateNodeRef& GetChild(int index) const = 0;
    virtual bool IsChildActive(CAnimUpdateContext& context, int index) const = 0;   // has a share in the pose
    virtual bool IsChildOutgoing(CAnimUpdateContext& context, int index) const = 0; // blends out, when it is active

    // --- The phases of an update -------------------------------------------------------------------------

    virtual void PreUpdate(CAnimUpdateContext&) const {}
    virtual void Update(CAnimUpdateContext& context) const = 0; // asks for children: context.UpdateChild
    virtual void PostUpdate(CAnimUpdateContext&) const {}
    virtual void UpdatePose(CAnimUpdateContext&) const {} // adds operations and sets the pose handle
    virtual void OnLeft(CAnimUpdateContext&) const {}     // what it played in has blended out

    // --- Questions of the parent -------------------------------------------------------------------------

    CPoseHandle GetPoseHandle(CAnimUpdateContext& context) const; // what UpdatePose has set
    virtual float GetCycle(CAnimUpdateContext& context) const = 0;
    virtual float GetDuration(CAnimUpdateContext& context) const = 0; // of a cycle, in seconds
    virtual PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const = 0;
    virtual PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context,
                                                 float fromCycle = -1) const = 0; // -1: now
    virtual bool IsFinished(CAnimUpdateContext& context) const = 0;
    virtual float GetTimeRemaining(CAnimUpdateContext& context) const = 0; // FLT_MAX: it never finishes
    virtual CRootMotion GetMovementInfo(CAnimUpdateContext&) const { return {}; }
    // `root` is where the character is. Leaves `feet` alone when it knows nothing of them.
    virtual void GetFootMotion(CAnimUpdateContext&, const PositionAndYaw_t& /*root*/,
                               CFootMotionArray& /*feet*/) const {}
    // The same, computed once an update. Ask children through these.
    CRootMotion GetCachedMovementInfo(CAnimUpdateContext& context) const;
    void GetCachedFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root, CFootMotionArray& feet) const;

    // --- What the node remembers of a character ----------------------------------------------------------

    // Overrides call their base first.
    virtual void AllocateInstanceData(CAnimInstanceDataBuilder& builder);
    virtual void Reset(CAnimUpdateContext& context, float startCycle) const;
    // The data has come from a saved game or a replay: it may say anything, and the time is another one. Makes anew
    // what follows from other members, and corrects indices.
    virtual void RestoreInstanceState(CAnimUpdateContext&) const {}
    virtual void OnInstanceEvent(CAnimUpdateContext&, uint64_t) const {}

    AnimNodeBaseInstanceData_t& GetInstanceRecord(CAnimUpdateContext& context) const;
    uint32_t GetLastUpdateId(CAnimUpdateContext& context) const { return GetInstanceRecord(context).m_nLastUpdateId; }
    bool WasResetThisUpdate(CAnimUpdateContext& context) const;
    // For Reset. False when the node was reset or updated before in this update, and stays as it is.
    bool BeginReset(CAnimUpdateContext& context) const;
    bool IsNew(CAnimUpdateContext& context) const; // nobody has reset or updated it yet
    bool IsBlendingOut(CAnimUpdateContext& context) const { return GetInstanceRecord(context).m_bBlendingOut; }
    // False where the node follows its network variables instead of deciding.
    bool ShouldEvaluateLogic(CAnimUpdateContext& context) const;

    AnimNodeID GetNodeID() const { return m_nodePath.GetNodeID(); }
    const CUtlString& GetName() const { return m_name; }
    int GetIndex() const { return m_nIndex; } // in the graph's list of nodes
    // What tools and the game see of the node: nodeinstance.h.
    virtual const AnimNodeInstanceKind& GetInstanceKind() const;
    // For tools: "Locomotion:Walk" of a state machine. Most have nothing to say.
    virtual CUtlString DescribeState(CAnimUpdateContext&) const { return {}; }

protected:
    void SetPoseHandle(CAnimUpdateContext& context, CPoseHandle pose) const {
        GetInstanceRecord(context).m_hPose = pose;
    }

private:
    friend class CAnimUpdateSharedData;
    int m_nIndex = -1;
    CAnimInstanceRecord<AnimNodeBaseInstanceData_t> m_baseData;
};

// --- By number of children ------------------------------------------------------------------------------

class CLeafUpdateNode : public CAnimUpdateNodeBase {
public:
    FIELDS(CLeafUpdateNode)
    END_FIELDS

    int GetChildCount() const override { return 0; }
    const CAnimUpdateNodeRef& GetChild(int index) const override;
    bool IsChildActive(CAnimUpdateContext&, int) const override { return false; }
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void Update(CAnimUpdateContext&) const override {}
    float GetCycle(CAnimUpdateContext&) const override { return 0; }
    float GetDuration(CAnimUpdateContext&) const override { return 0; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return {}; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return {}; }
    bool IsFinished(CAnimUpdateContext&) const override { return false; }
    float GetTimeRemaining(CAnimUpdateContext&) const override { return FLT_MAX; }

protected:
    CLeafUpdateNode() = default;
};

// Answers as its child does, and passes on its pose.
class CUnaryUpdateNode : public CAnimUpdateNodeBase {
public:
    FIELDS(CUnaryUpdateNode)
    FIELD(CAnimUpdateNodeRef, m_pChildNode)
    END_FIELDS

    int GetChildCount() const override { return 1; }
    const CAnimUpdateNodeRef& GetChild(int) const override { return m_pChildNode; }
    bool IsChildActive(CAnimUpdateContext&, int index) const override { return index == 0; }
    bool IsChildOutgoing(CAnimUpdateContext&, int index) const override { return index != 0; }
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

protected:
    CUnaryUpdateNode() = default;
};

#define BINARY_NODE_TIMINGS(ROW)                                                                                       \
    ROW(UseChild1, 0, "Use Child1") ROW(UseChild2, 1, "Use Child2") ROW(SyncChildren, 2, "Synchronize Children")
ENUM(BinaryNodeTiming, int32_t, BINARY_NODE_TIMINGS)

#define BINARY_NODE_CHILDREN(ROW) ROW(Child1, 0, "Child 1") ROW(Child2, 1, "Child 2")
ENUM(BinaryNodeChildOption, int32_t, BINARY_NODE_CHILDREN)

struct BinaryNodeInstanceData {
    FIELDS(BinaryNodeInstanceData)
    FIELD(float[2], m_flRates)            // at which the children play until the node gives them others
    FIELD(uint32_t, m_nLastUpdateId, ~0u) // in which it did
    END_FIELDS
};

// Its cycle and duration are those of one child, or a blend of both, whose cycles are then kept together.
class CBinaryUpdateNode : public CAnimUpdateNodeBase {
public:
    FIELDS(CBinaryUpdateNode)
    FIELD(CAnimUpdateNodeRef, m_pChild1)
    FIELD(CAnimUpdateNodeRef, m_pChild2)
    FIELD(BinaryNodeTiming, m_timingBehavior)
    FIELD(float, m_flTimingBlend, 0.5f) // the weight of child 2
    FIELD(bool, m_bResetChild1, true)
    FIELD(bool, m_bResetChild2, true)
    END_FIELDS

    int GetChildCount() const override { return 2; }
    const CAnimUpdateNodeRef& GetChild(int index) const override { return index == 0 ? m_pChild1 : m_pChild2; }
    bool IsChildActive(CAnimUpdateContext&, int) const override { return true; }
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void Update(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

private:
    // Of both children. One without a duration, like a single frame, doesn't count beside the other.
    template <class Blend>
    float BlendTiming(CAnimUpdateContext& context, float ofChild1, float ofChild2, Blend blend) const;
    std::array<float, 2> GetSynchronousRates(CAnimUpdateContext& context) const;

    CAnimInstanceRecord<BinaryNodeInstanceData> m_synchronised;
};

// Reflection knows every node as a CAnimUpdateNodeBase, and nothing in between.
#define UPDATE_NODE_CLASS(Class, Base) REFLECTED_CLASS(Class, Base, .bases = BASES(Class, CAnimUpdateNodeBase))
