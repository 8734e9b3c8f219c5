#pragma once
// The classes that editors create objects of, in the order in which they are offered.

#include "schemalib/class_list.h"

extern const ClassList g_AnimGraphDocNodeClasses;
extern const ClassList g_AnimGraphDocComponentClasses;
extern const ClassList g_AnimGraphDocBlend2DItemClasses;
extern const ClassList g_AnimGraphDocActionClasses;
extern const ClassList g_AnimGraphDocConditionClasses;
extern const ClassList g_AnimGraphDocMotorClasses;
extern const ClassList g_AnimGraphDocMotionNodeClasses; // for motion graphs
extern const ClassList g_AnimGraphDocMotionItemClasses;
extern const ClassList g_AnimGraphDocMotionMetricClasses;
extern const ClassList g_AnimGraphDocUnknownClasses; // stand for those that this version doesn't know
