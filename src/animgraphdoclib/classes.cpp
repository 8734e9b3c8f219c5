#define CLASS_LIST g_AnimGraphDocClasses
#define CLASS_LIST_FILE "animgraphdoclib/classes.inc"
#include "schemalib/make_class_list.h"
