#define CLASS_LIST g_EntityClasses
#define CLASS_LIST_FILE "entity2/classes.inc"
#include "schemalib/make_class_list.h"
