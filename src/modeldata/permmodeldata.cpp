/*
 * Registers the model data's enums and structs with the schema. The flag rows come from the lists
 * in the header, so a row added there needs no change here.
 */
#include "modeldata/permmodeldata.h"

ENUM_ROWS(PermModelInfo_t_FlagEnum, MODEL_FLAGS, .name = "PermModelInfo_t::FlagEnum")
ENUM_ROWS(ModelSkeletonData_t_BoneFlags_t, BONE_FLAGS, .name = "ModelSkeletonData_t::BoneFlags_t")
ENUM_ROWS(ModelBoneFlexComponent_t, BONE_FLEX_COMPONENTS)
CLASS(PermModelInfo_t, void)
CLASS(PermModelExtPart_t, void)
CLASS(MaterialGroup_t, void)
CLASS(ModelSkeletonData_t, void)
CLASS(ModelBoneFlexDriverControl_t, void)
CLASS(ModelBoneFlexDriver_t, void)
CLASS(PermModelDataAnimatedMaterialAttribute_t, void)
CLASS(AttachmentHandle_t, void, .metadata = {{"MIsBoxedIntegerType"}})
CLASS(PermModelData_t, void)
