/*
 * Registers the aggregate's enums and structs with the schema, taking the flag rows from the lists
 * in the header.
 */
#include "modeldata/physicsaggregate.h"

ENUM_ROWS(KPhysXBodyPart_t_KPhysXFlagEnum_t, BODY_PART_FLAGS, .name = "KPhysXBodyPart_t::KPhysXFlagEnum_t")
ENUM_ROWS(KPhysXAggregateData_t_KPhysXFlagEnum_t, AGGREGATE_FLAGS, .name = "KPhysXAggregateData_t::KPhysXFlagEnum_t")
CLASS(KPhysics2ShapeDef_t, void)
CLASS(KPhysXBodyPart_t, void)
CLASS(KPhysXCollisionAttributes_t, void)
CLASS(PhysSoftbodyDesc_t, void)
CLASS(KPhysXAggregateData_t, void)
