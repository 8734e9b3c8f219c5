// Both names must be set before the header that uses them.
#define CLASS_LIST g_ModelDataClasses
#define CLASS_LIST_FILE "modeldata/classes.inc"
#include "schemalib/make_class_list.h"
