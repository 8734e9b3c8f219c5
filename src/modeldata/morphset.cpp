/*
 * Registers the flex and morph types with the schema library, expanding the header's own row lists
 * for the enums.
 */
#include "modeldata/morphset.h"

ENUM_ROWS(FlexOpCode_t, FLEX_OP_CODES)
ENUM_ROWS(MorphFlexControllerRemapType_t, MORPH_REMAP_TYPES)
ENUM_ROWS(MorphBundleType_t, MORPH_BUNDLE_TYPES)
CLASS(CFlexOp, void)
CLASS(CFlexRule, void)
CLASS(CFlexDesc, void)
CLASS(CFlexController, void)
CLASS(CMorphBundleData, void)
CLASS(CMorphRectData, void)
CLASS(CMorphData, void)
CLASS(CMorphSetData, void, .metadata = {{"plain_defaults"}})
