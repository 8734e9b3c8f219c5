/*
 * Sets up a graph document with one motion matching node, lets a test fill in sequences, groups,
 * motions and metrics, and compiles the whole into a running graph. The fixture listens to the
 * document's log, so that errors gather in messages as text. A motion refers to its sequence by
 * name alone, so a test gives AddSequence and AddMotion the same name before it calls Compile.
 */
#pragma once
// A document with a motion matching node, and a model whose motions run at an even speed.

#include "animgraph/motionmatching/matchingnode.h"
#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"
#include "modeldata/model.h"

#include <gmock/gmock.h>

class CEvenMotion final : public ISequence {
public:
    const char* GetName() const override { return name; }
    float GetDuration() const override { return duration; }
    // From and to are shares of the whole motion: with 100 units, 0.25 to 0.75 gives 50. A range
    // that runs backwards gives a negative movement.
    PositionAndYaw_t GetMovement(float from, float to) const override { return motion * (to - from); }
    // The same at whatever moment is asked: 100 units in 2 seconds give 50 a second. The duration
    // is a divisor, so it can't be zero.
    Vector GetVelocity(float) const override { return motion.Position() * (1 / duration); }
    std::span<const CFootMotion> GetFootMotions() const override { return feet; }
    bool Sample(const CModel&, float cycle, std::span<CTransform> bones, std::span<float>) const override {
        // Cycle times duration is the time in seconds, so halfway through a sequence of 2 seconds
        // the bone is at a height of 60. Needs at least one bone, which the fixture's constructor
        // gives the model.
        bones[0].position = {0, 0, 60 * duration * cycle}; // units a second
        return true;
    }

    const char* name = "";
    float duration = 1;
    PositionAndYaw_t motion;
    CUtlVector<CFootMotion> feet;
};

struct MotionTest : testing::Test, IAnimGraphLogListener {
    std::unique_ptr<CAnimGraphDoc_Graph> document = CreateAnimGraphDoc();
    // Declared after the document, because members are initialised in that order and the
    // document's node manager makes and owns this node.
    CAnimGraphDoc_MotionMatchingNode& node = *document->m_nodeManager.CreateNode<CAnimGraphDoc_MotionMatchingNode>();
    CModel model;
    std::vector<std::string> messages; // errors

    MotionTest() {
        document->GetLogManager().AddListener(this);
        model.m_Bones.push_back({.m_Name = CUtlStringToken("root"), .m_sName = "root"});
    }
    void OnLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath&, const CUtlString& text) override {
        // The fixture adds no final pose, so that error is dropped and a test can still expect
        // messages to be empty.
        if (severity == AnimGraphLogSeverity::Error && text.find("no final pose") == text.npos)
            messages.push_back(text);
    }
    CEvenMotion& AddSequence(const char* name, float duration, const PositionAndYaw_t& motion = {100, 0, 0, 0}) {
        auto* sequence = new CEvenMotion;
        sequence->name = name;
        sequence->duration = duration;
        sequence->motion = motion;
        // The model owns the sequence from here on; the returned reference is good for as long as
        // the model holds it.
        model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence));
        return *sequence;
    }
    CAnimGraphDoc_MotionItemGroup& AddGroup() { return *node.AddGroup(); }
    static CAnimGraphDoc_SequenceMotionItem& AddMotion(CAnimGraphDoc_MotionItemGroup& group, const char* sequence) {
        auto* motion = new CAnimGraphDoc_SequenceMotionItem;
        motion->m_sequenceName = sequence;
        group.m_motions.push_back(CSmartPtr<CAnimGraphDoc_MotionItem>(motion));
        return *motion;
    }
    template <class Metric> Metric& AddMetric() {
        auto* metric = new Metric;
        node.m_metrics.push_back(CSmartPtr<CAnimGraphDoc_MotionMetric>(metric));
        return *metric;
    }
    // Null when the node could not be compiled.
    const CMotionMatchingUpdateNode* Compile() {
        messages.clear();
        // Motions and metrics were pushed straight into the node's lists after it got its owner,
        // so the owner is set again before compiling.
        node.SetOwner(document->GetOwner());
        compiled = CompileAnimGraph(*document, &model);
        // The pointer lives only as long as compiled holds the graph, so the next call of Compile
        // may end it.
        return dynamic_cast<const CMotionMatchingUpdateNode*>(compiled->m_nodes[0].Get());
    }
    CSmartPtr<CAnimUpdateSharedData> compiled;
};
