/*
 * Sets the macros that make_class_list.h reads, so they must be defined before its include.
 */
#include "schemalib/class_list.h"

static constexpr SchemaAtomicType_t kAtomicTypes[] = {{"CAnimValue"}, {"CKV3MemberNameWithStorage"}};

#define CLASS_LIST g_AnimGraphClasses
#define CLASS_LIST_FILE "animgraph/classes.inc"
#define CLASS_LIST_ATOMIC_TYPES kAtomicTypes
#include "schemalib/make_class_list.h"
