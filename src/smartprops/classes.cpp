// Builds the class list g_SmartPropClasses from the entries in smartprops/classes.inc.
#define CLASS_LIST g_SmartPropClasses
#define CLASS_LIST_FILE "smartprops/classes.inc"
#include "schemalib/make_class_list.h"
