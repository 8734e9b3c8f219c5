#pragma once
// How a graph makes its pose. An update doesn't compute poses: its nodes write down operations, each of which may use
// the results of earlier ones. The operations run when somebody wants the pose.
//
//     class CZeroPoseOperation final : public CPoseOperation {
//     public:
//         FIELDS(CZeroPoseOperation) // so that people can see what a graph has written down
//         END_FIELDS
//         CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
//             CSmartPtr<CAnimPose> pose = context.AllocatePose();
//             pose->SetToIdentity();
//             return pose;
//         }
//     };
//     CLASS(CZeroPoseOperation, CPoseOperation)
//     void CZeroPoseUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
//         SetPoseHandle(context, context.AddPoseOperation<CZeroPoseOperation>(*this));
//     }

#include "animgraph/ids.h"
#include "animgraph/pose.h"
#include "schemalib/decl.h"

#include <cstring>

class CAnimUpdateContext;
class CAnimUpdateSharedData;
class CModel;
class CPoseEvaluationContext;
struct CCachedPose;
struct PerTickSettings_t;

// Operations live in the recipe's memory, which is dropped as a whole: they own nothing. What they point to belongs to
// the compiled node or to the recipe.
class CPoseOperation {
public:
    FIELDS(CPoseOperation)
    END_ROOT
    virtual const Reflection::CTypeInfo& GetTypeInfo() const;
    // Never null.
    virtual CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const = 0;

protected:
    ~CPoseOperation() = default;
};

class CPoseRecipe {
public:
    // The constructor gets the recipe before the arguments, calls Use for each pose that the operation reads, and keeps
    // arrays with Copy.
    template <class Operation, class... Arguments>
    CPoseHandle Add(const CAnimNodePath& node, Arguments&&... arguments) {
        static_assert(std::is_trivially_destructible_v<Operation>, "operations are never destroyed");
        if (m_Steps.size() >= kMaxSteps) return {};
        void* place = Allocate(sizeof(Operation), alignof(Operation));
        CPoseOperation* operation;
        if constexpr (std::is_constructible_v<Operation, CPoseRecipe&, Arguments...>)
            operation = new (place) Operation(*this, std::forward<Arguments>(arguments)...);
        else
            operation = new (place) Operation(std::forward<Arguments>(arguments)...);
        m_Steps.push_back({operation, 0, node});
        return {uint16_t(m_Steps.size() - 1), PoseType_t::POSETYPE_DYNAMIC};
    }
    // Once for each time that the operation will ask for the pose.
    void Use(CPoseHandle pose) {
        if (pose.m_eType == PoseType_t::POSETYPE_DYNAMIC && pose.m_nIndex < m_Steps.size())
            ++m_Steps[pose.m_nIndex].useCount;
    }
    template <class T> std::span<const T> Copy(std::span<const T> values) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (values.empty()) return {};
        void* copy = Allocate(values.size_bytes(), alignof(T));
        std::memcpy(copy, values.data(), values.size_bytes());
        return {static_cast<const T*>(copy), values.size()};
    }
    void Reset(); // keeps the memory for the next update

    struct Step {
        const CPoseOperation* operation;
        int useCount; // by later operations
        CAnimNodePath node;
    };
    std::span<const Step> GetSteps() const { return m_Steps; }

private:
    static constexpr size_t kMaxSteps = 0xffff, kBlockSize = 3072;
    void* Allocate(size_t size, size_t alignment);

    std::vector<Step> m_Steps;
    std::vector<std::vector<std::byte>> m_Blocks; // the operations stay where they are
    size_t m_nBlock = 0, m_nUsed = 0;
};

// What the evaluation of a graph instance's poses keeps from one update to the next.
struct CPoseUpdateResources {
    CSmartPtr<CAnimPosePool> m_pPool;
    const CAnimUpdateSharedData* m_pGraph = nullptr; // null outside graphs: there are no static poses then
    const PerTickSettings_t* m_pSettings = nullptr;
    CAnimUpdateContext* m_pContext = nullptr;
    bool m_bMorphsWanted = false;
};

// Runs a recipe. Operations get all their poses from it.
class CPoseEvaluationContext {
public:
    // `readOnly` runs change nothing that lasts: a pose in the middle is wanted, or an old update is shown again.
    CPoseEvaluationContext(const CPoseRecipe& recipe, const CPoseUpdateResources& resources, const CModel* model,
                           bool readOnly = false);

    // The result of the last step, or of the one that the handle names. Null for a recipe without steps.
    CSmartPtr<CAnimPose> Execute(CPoseHandle last = {});

    CSmartPtr<const CAnimPose> GetPose(CPoseHandle handle);   // for reading; null for an invalid handle
    CSmartPtr<CAnimPose> GetWritablePose(CPoseHandle handle); // a copy where others still need it; never null
    CSmartPtr<CAnimPose> AllocatePose();                      // whatever is in it
    CSmartPtr<CAnimPose> AllocateBindPose();
    const CCachedPose* GetCachedPose(CPoseHandle handle) const; // of the graph's file; null when there is none

    float GetTime() const;
    float GetTimeSincePose() const;              // since the last one that was shown
    const CTransform& GetWorldTransform() const; // that the pose is made for
    const CModel* GetModel() const { return m_pModel; }
    bool AreMorphsWanted() const { return m_Resources.m_bMorphsWanted; }
    bool IsReadOnly() const { return m_bReadOnly; }
    // For the records of nodes. Null outside graph instances.
    CAnimUpdateContext* GetUpdateContext() const { return m_Resources.m_pContext; }

private:
    struct Result {
        CSmartPtr<CAnimPose> pose;
        int usesLeft;
    };
    CSmartPtr<CAnimPose> TakeResult(CPoseHandle handle, bool* isLast);
    CSmartPtr<CAnimPose> MakeStaticPose(CPoseHandle handle);

    const CPoseRecipe& m_Recipe;
    const CPoseUpdateResources& m_Resources;
    const CModel* m_pModel;
    bool m_bReadOnly;
    std::vector<Result> m_Results;
};
