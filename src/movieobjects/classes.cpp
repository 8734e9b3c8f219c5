// Sets the list's name and its source for make_class_list.h, which builds g_MovieObjectClasses.
#define CLASS_LIST g_MovieObjectClasses
#define CLASS_LIST_FILE "movieobjects/classes.inc"
#include "schemalib/make_class_list.h"
