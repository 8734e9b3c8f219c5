/*
 * Describes shapes and texts in the world as plain data that can be listed, kept and read by
 * tools, where the debug renderer draws at once. Each record derives from one base that holds a
 * type tag and the path to the owning node. The constructors of the derived records set the tag,
 * so a reader that has only the base can tell which record it is and cast to it.
 */
#pragma once
// What a graph shows to tools, as records: texts and shapes in the world, each with the node that it belongs to.

#include "animgraph/ids.h"
#include "mathlib/color.h"
#include "mathlib/decl_types.h"

// The one list from which the enum is made. The tag is a field of the records, so a changed number
// gives existing data another meaning.
#define VISUALIZER_PRIMITIVE_TYPES(ROW)                                                                                \
    ROW(ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Text, 0)                                                                 \
    ROW(ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Sphere, 1)                                                               \
    ROW(ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Line, 2)                                                                 \
    ROW(ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Pie, 3)                                                                  \
    ROW(ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Axis, 4)
ENUM(CAnimationGraphVisualizerPrimitiveType, int32_t, VISUALIZER_PRIMITIVE_TYPES)

class CAnimationGraphVisualizerPrimitiveBase {
public:
    using Type = CAnimationGraphVisualizerPrimitiveType;

    // The default is the value 0, which is Text, so each derived record has to pass its own type.
    explicit CAnimationGraphVisualizerPrimitiveBase(Type type = {}) : m_Type(type) {}
    // Virtual, so that a record can be deleted through a pointer to the base.
    virtual ~CAnimationGraphVisualizerPrimitiveBase() = default;
    // The array has a fixed size; the count tells how many entries from the front are in use, and
    // must not exceed kMaxCount.
    FIELDS(CAnimationGraphVisualizerPrimitiveBase)
    FIELD(Type, m_Type)
    FIELD(AnimNodeID[CAnimNodePath::kMaxCount], m_OwningAnimNodePaths) // from the graph's root down to the owner
    FIELD(int32_t, m_nOwningAnimNodePathCount)
    END_ROOT
};

struct CAnimationGraphVisualizerText : CAnimationGraphVisualizerPrimitiveBase {
    CAnimationGraphVisualizerText()
        : CAnimationGraphVisualizerPrimitiveBase(Type::ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Text) {}
    FIELDS(CAnimationGraphVisualizerText)
    FIELD(Vector, m_vWsPosition)
    FIELD(Color, m_Color)
    FIELD(CUtlString, m_Text)
    END_FIELDS
};

struct CAnimationGraphVisualizerSphere : CAnimationGraphVisualizerPrimitiveBase {
    CAnimationGraphVisualizerSphere()
        : CAnimationGraphVisualizerPrimitiveBase(Type::ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Sphere) {}
    // The radius starts at -1, which no real sphere has, so one that was never set can be
    // recognized.
    FIELDS(CAnimationGraphVisualizerSphere)
    FIELD(Vector, m_vWsPosition)
    FIELD(float, m_flRadius, -1)
    FIELD(Color, m_Color)
    END_FIELDS
};

struct CAnimationGraphVisualizerLine : CAnimationGraphVisualizerPrimitiveBase {
    CAnimationGraphVisualizerLine()
        : CAnimationGraphVisualizerPrimitiveBase(Type::ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Line) {}
    FIELDS(CAnimationGraphVisualizerLine)
    FIELD(Vector, m_vWsPositionStart)
    FIELD(Vector, m_vWsPositionEnd)
    FIELD(Color, m_Color)
    END_FIELDS
};

struct CAnimationGraphVisualizerPie : CAnimationGraphVisualizerPrimitiveBase {
    CAnimationGraphVisualizerPie()
        : CAnimationGraphVisualizerPrimitiveBase(Type::ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Pie) {}
    // Three points and no axis or angle: the edges run from the center to start and end. The
    // points alone can't tell a turn of 270 degrees from one of 90 the other way.
    FIELDS(CAnimationGraphVisualizerPie)
    FIELD(Vector, m_vWsCenter)
    FIELD(Vector, m_vWsStart)
    FIELD(Vector, m_vWsEnd)
    FIELD(Color, m_Color)
    END_FIELDS
};

struct CAnimationGraphVisualizerAxis : CAnimationGraphVisualizerPrimitiveBase {
    CAnimationGraphVisualizerAxis()
        : CAnimationGraphVisualizerPrimitiveBase(Type::ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Axis) {}
    // Has no color of its own, unlike the other shapes.
    FIELDS(CAnimationGraphVisualizerAxis)
    FIELD(CTransform, m_xWsTransform)
    FIELD(float, m_flAxisSize)
    END_FIELDS
};
