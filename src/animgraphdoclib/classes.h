#pragma once
// The classes that editors create objects of, in the order in which they are offered.

#include "schemalib/class_list.h"

extern const ClassList g_AnimGraphDocNodeClasses;
extern const ClassList g_AnimGraphDocComponentClasses;
extern const ClassList g_AnimGraphDocUnknownClasses; // stand for those that this version doesn't know
