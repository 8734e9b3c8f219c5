/*
 * Fills in the macros for make_class_list.h, which therefore has to be included last: the list's
 * name, its class file, two atomic types and one static member.
 */
#include "pulse/testdomains/testdomain.h"
#include "schemalib/class_list.h"

static constexpr StaticMember kStatics[] = {{CPulseGraphInstance_TestDomain::s_classInfo,
                                             "s_flExplicitCurTime",
                                             &CPulseGraphInstance_TestDomain::s_flExplicitCurTime}};

static constexpr SchemaAtomicType_t kAtomicTypes[] = {{"CPulseValueFullType"}, {"CKV3MemberNameWithStorage"}};

#define CLASS_LIST g_PulseClasses
#define CLASS_LIST_FILE "pulse/classes.inc"
#define CLASS_LIST_ATOMIC_TYPES kAtomicTypes
#define CLASS_LIST_STATICS kStatics
#include "schemalib/make_class_list.h"
