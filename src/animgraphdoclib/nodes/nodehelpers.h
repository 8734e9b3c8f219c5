#pragma once
// What several types of nodes share, in their declarations and when they are compiled.

#include "animgraph/attachment.h"
#include "animgraph/tags/tags.h"
#include "animgraph/valuesources.h"
#include "animgraphdoclib/clipdata.h"
#include "animgraphdoclib/compilecontext.h"

// For .metadata: the editor offers what the model or the graph has of a kind, such as "Sequence", "Bone", "Tag" or
// "FloatParameter".
constexpr Metadata ChoiceOf(const char* kind) { return {"MPropertyAttributeChoiceName", kind}; }

// The inputs are a list that the user changes, of records with m_inputConnection and m_name.
#define INPUT_LIST(list)                                                                                               \
    int GetInputCount() const override { return list.Count(); }                                                        \
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override {                                        \
        return list.IsValidIndex(input) ? list[input].m_inputConnection : CAnimGraphDoc_NodeConnection();              \
    }                                                                                                                  \
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override {                      \
        if (list.IsValidIndex(input)) list[input].m_inputConnection = connection;                                      \
    }                                                                                                                  \
    CUtlString GetInputName(int input) const override {                                                                \
        return list.IsValidIndex(input) ? list[input].m_name : CUtlString("Invalid");                                  \
    }

// For .state: nodes follow parameters, so that editors show other sources only where a document has one.
constexpr FieldState GetSourceState(AnimValueSource source) {
    return source == AnimValueSource::Parameter ? FieldState::Hidden : FieldState::Editable;
}

// Whether the vector is a place, as the character sees it. All others count as directions.
constexpr bool IsPositionSource(AnimVectorSource source) {
    using enum AnimVectorSource;
    return source == LookTarget || source == WayPointPosition || source == GoalPosition;
}

// --- What the model has. -1 for what it lacks, and without a model --------------------------------------

int FindBone(const CAnimGraphDoc_CompileContext& context, const CUtlString& name);
int FindBoneMask(const CAnimGraphDoc_CompileContext& context, const CUtlString& name);
// Among GetIKChains. An error about the node says when the model hasn't got it.
int FindIKChain(const CUtlString& name, const CAnimGraphDoc_Node& node, CAnimGraphDoc_CompileContext& context);

// The letter case of the name counts. When there is none, the error says so, and the attachment isn't valid.
CAnimAttachment CompileAttachment(const CUtlString& name, const Reflection::Object& object,
                                  CAnimGraphDoc_CompileContext& context, const char* error);

// --- Tags over the length of an animation ---------------------------------------------------------------

// A tag that the graph lacks stays, with number -1. The error about it names the object, which may be null; without an
// error nobody is told.
void CompileTagSpans(const IAnimGraphDoc_TagSpanContainer::TagSpans& spans, const Reflection::Object* object,
                     CAnimGraphDoc_CompileContext& context, CUtlVector<TagSpan_t>& compiled, const char* error);
// What the document says about the animation, whoever plays it.
void CompileClipTagSpans(const CUtlString& clipName, const Reflection::Object* object,
                         CAnimGraphDoc_CompileContext& context, CUtlVector<TagSpan_t>& compiled, const char* error);
