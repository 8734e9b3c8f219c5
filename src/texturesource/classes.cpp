#define CLASS_LIST g_TextureSourceClasses
#define CLASS_LIST_FILE "texturesource/classes.inc"
#define REQUIRE_ALL_CLASSES
#include "schemalib/make_class_list.h"
