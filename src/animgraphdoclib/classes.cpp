#include "classes.h"

#define CLASS_LIST g_AnimGraphDocClasses
#define CLASS_LIST_FILE "animgraphdoclib/classes.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocNodeClasses
#define CLASS_LIST_FILE "animgraphdoclib/nodeclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocComponentClasses
#define CLASS_LIST_FILE "animgraphdoclib/componentclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocUnknownClasses
#define CLASS_LIST_FILE "animgraphdoclib/unknownclasses.inc"
#include "schemalib/make_class_list.h"
