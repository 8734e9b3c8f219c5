/*
 * Builds the class lists by including one header again and again, each time with macros that name
 * the list variable and the file with its entries. The header has to work without an include guard
 * and to undefine the macros itself, since they are defined anew for every list with no #undef in
 * between. A further list needs both defines directly before its own include.
 */
#include "classes.h"

static constexpr SchemaAtomicType_t kAtomicTypes[] = {{"CKV3MemberNameWithStorage", "MAtomicTransfersAsPlainString"}};

// This is the only list that also passes atomic types; the blocks after it set just the name and
// the file.
#define CLASS_LIST g_AnimGraphDocClasses
#define CLASS_LIST_FILE "animgraphdoclib/classes.inc"
#define CLASS_LIST_ATOMIC_TYPES kAtomicTypes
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

#define CLASS_LIST g_AnimGraphDocActionClasses
#define CLASS_LIST_FILE "animgraphdoclib/actionclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocConditionClasses
#define CLASS_LIST_FILE "animgraphdoclib/conditionclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocMotorClasses
#define CLASS_LIST_FILE "animgraphdoclib/motorclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocMotionNodeClasses
#define CLASS_LIST_FILE "animgraphdoclib/motionnodeclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocMotionItemClasses
#define CLASS_LIST_FILE "animgraphdoclib/motionitemclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocMotionMetricClasses
#define CLASS_LIST_FILE "animgraphdoclib/motionmetricclasses.inc"
#include "schemalib/make_class_list.h"

#define CLASS_LIST g_AnimGraphDocBlend2DItemClasses
#define CLASS_LIST_FILE "animgraphdoclib/blend2ditemclasses.inc"
#include "schemalib/make_class_list.h"
