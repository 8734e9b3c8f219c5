/*
 * Describes this module's classes as one list, g_EntityClasses. The macros hand the list's name,
 * the file of its rows, the atomic types and the static members to make_class_list.h, so they have
 * to be defined before it is included.
 */
#include "entity2/entity.h"
#include "schemalib/class_list.h"

static constexpr SchemaAtomicType_t kAtomicTypes[] = {{"CEntityHandle"},
                                                      {"CHandle"},
                                                      {"CNetworkUtlVectorBase"},
                                                      {"CUtlVectorEmbeddedNetworkVar"},
                                                      {"C_NetworkUtlVectorBase"},
                                                      {"C_UtlVectorEmbeddedNetworkVar"},
                                                      {"CVariantBase"},
                                                      {"CEntityOutputTemplate"}};
// A row holds the owning class, the member's name and its address.
static constexpr StaticMember kStatics[] = {
    {CScriptComponent::s_classInfo, "s_EntComponentInfo", &CScriptComponent::s_EntComponentInfo}};

#define CLASS_LIST g_EntityClasses
#define CLASS_LIST_FILE "entity2/classes.inc"
#define CLASS_LIST_ATOMIC_TYPES kAtomicTypes
#define CLASS_LIST_STATICS kStatics
#include "schemalib/make_class_list.h"
