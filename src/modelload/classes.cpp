// Names the class list and its entry file, both of which must be defined before the header that
// makes the list.
#define CLASS_LIST g_ModelLoadClasses
#define CLASS_LIST_FILE "modelload/classes.inc"
#include "schemalib/make_class_list.h"
