#define CLASS_LIST g_AnimGraphClasses
#define CLASS_LIST_FILE "animgraph/classes.inc"
#include "schemalib/make_class_list.h"
