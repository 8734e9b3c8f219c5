// Builds the list g_TextureSourceClasses from the classes in texturesource/classes.inc.
#define CLASS_LIST g_TextureSourceClasses
#define CLASS_LIST_FILE "texturesource/classes.inc"
#include "schemalib/make_class_list.h"
