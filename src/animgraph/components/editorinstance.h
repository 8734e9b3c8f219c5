#pragma once
// What the instances of components have in common for the graph's editor.

#include "animgraph/attributes.h"
#include "animgraph/updatecontext.h"

// For .reflect of their classes.
inline void UseReflectionEditor(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
}
#define COMPONENT_ICON(name) "game:tools/images/animgraph_editor/animgraph_icon_" name ".png"

// The answers of a component that keeps them in parameters. Null: it doesn't know.
inline bool AnswerFloat(const CAnimUpdateContext& context, const CAnimParamHandle* handle, float& value) {
    if (handle) value = context.GetParameterValue(*handle).Get<float>();
    return handle;
}
inline bool AnswerVector(const CAnimUpdateContext& context, const CAnimParamHandle* handle, Vector& value) {
    if (handle) value = context.GetParameterValue(*handle).Get<Vector>();
    return handle;
}

// The instance class of a component that offers nothing beyond the base.
#define EDITOR_INSTANCE(Class, name, iconFile)                                                                         \
    namespace {                                                                                                        \
    class Class final : public CAnimComponentInstance {                                                                \
    public:                                                                                                            \
        using CAnimComponentInstance::CAnimComponentInstance;                                                          \
        FIELDS(Class)                                                                                                  \
        END_FIELDS                                                                                                     \
    };                                                                                                                 \
    }                                                                                                                  \
    REFLECTED_CLASS(Class, CAnimComponentInstance, .label = name, .icon = iconFile, .reflect = UseReflectionEditor)
