#define CLASS_LIST g_PulseClasses
#define CLASS_LIST_FILE "pulse/classes.inc"
#include "schemalib/make_class_list.h"
