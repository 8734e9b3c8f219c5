#pragma once
// What editors can add to a document, by the names of the classes.
//
//     for (const Reflection::CTypeInfo* type : g_AnimGraphDocMotorFactory.GetRegisteredTypes(false)) …
//     movement->AddMotor("CAnimGraphDoc_PathMotor");
//
// Holders of objects have functions that add them, as AddMotor does: the new object then knows its document.

#include "animgraph/parameters/parameters.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/classes.h"
#include "reflection/factory.h"

class CAnimGraphDoc_Action;       // components/actions.h
class CAnimGraphDoc_Blend2DItem;  // nodes/blend2d.h
class CAnimGraphDoc_Component;    // component.h
class CAnimGraphDoc_Condition;    // statemachine/conditions.h
class CAnimGraphDoc_MotionItem;   // motionmatching/motionitems.h
class CAnimGraphDoc_MotionMetric; // motionmatching/motionmetric.h
class CAnimGraphDoc_Motor;        // components/movement.h
class CAnimGraphDoc_Node;         // node.h

#define FACTORY(Name, Base, classes) inline constexpr Reflection::CTypeFactory<Base> Name{classes};
FACTORY(g_AnimGraphDocNodeFactory, CAnimGraphDoc_Node, g_AnimGraphDocNodeClasses)
FACTORY(g_AnimGraphDocMotionNodeFactory, CAnimGraphDoc_Node, g_AnimGraphDocMotionNodeClasses) // in motion graphs
FACTORY(g_AnimGraphDocParameterFactory, CAnimParameterBase, g_AnimParameterClasses)
FACTORY(g_AnimGraphDocTagFactory, CAnimTagBase, g_AnimTagClasses)
FACTORY(g_AnimGraphDocConditionFactory, CAnimGraphDoc_Condition, g_AnimGraphDocConditionClasses)
FACTORY(g_AnimGraphDocActionFactory, CAnimGraphDoc_Action, g_AnimGraphDocActionClasses)
FACTORY(g_AnimGraphDocMotorFactory, CAnimGraphDoc_Motor, g_AnimGraphDocMotorClasses)
FACTORY(g_AnimGraphDocBlend2DItemFactory, CAnimGraphDoc_Blend2DItem, g_AnimGraphDocBlend2DItemClasses)
FACTORY(g_AnimGraphDocMotionItemFactory, CAnimGraphDoc_MotionItem, g_AnimGraphDocMotionItemClasses)
FACTORY(g_AnimGraphDocMotionMetricFactory, CAnimGraphDoc_MotionMetric, g_AnimGraphDocMotionMetricClasses)
#undef FACTORY
inline constexpr Reflection::CTypeFactory<CAnimGraphDoc_Component> g_AnimGraphDocComponentFactory{
    g_AnimGraphDocComponentClasses, true};
