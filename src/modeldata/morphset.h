/*
 * Declares the stored data of morphs and flexes, without code that evaluates it. CMorphSetData is
 * the root and holds two groups of lists. On the morph side a morph has rectangles and a rectangle
 * has bundles, with one texture atlas for the whole set. On the flex side there are descriptions,
 * controllers and rules, and a rule is a list of operations. The enums come from row macros that
 * the source file expands a second time, so a row added to a macro reaches both places.
 */
#pragma once
// A model's morphs, packed into a texture atlas, and its flexes: the controllers that people move and the rules that
// compute how far each flex goes.

#include "common/resourcehandle.h"
#include "morv0/refcount.h"
#include "schemalib/decl.h"

// --- Flexes ---------------------------------------------------------------------------------------------

#define FLEX_OP_CODES(ROW)                                                                                             \
    ROW(FLEX_OP_CONST, 1)                                                                                              \
    ROW(FLEX_OP_FETCH1, 2)                                                                                             \
    ROW(FLEX_OP_FETCH2, 3)                                                                                             \
    ROW(FLEX_OP_ADD, 4)                                                                                                \
    ROW(FLEX_OP_SUB, 5)                                                                                                \
    ROW(FLEX_OP_MUL, 6)                                                                                                \
    ROW(FLEX_OP_DIV, 7)                                                                                                \
    ROW(FLEX_OP_NEG, 8)                                                                                                \
    ROW(FLEX_OP_EXP, 9)                                                                                                \
    ROW(FLEX_OP_OPEN, 10)                                                                                              \
    ROW(FLEX_OP_CLOSE, 11)                                                                                             \
    ROW(FLEX_OP_COMMA, 12)                                                                                             \
    ROW(FLEX_OP_MAX, 13)                                                                                               \
    ROW(FLEX_OP_MIN, 14)                                                                                               \
    ROW(FLEX_OP_2WAY_0, 15)                                                                                            \
    ROW(FLEX_OP_2WAY_1, 16)                                                                                            \
    ROW(FLEX_OP_NWAY, 17)                                                                                              \
    ROW(FLEX_OP_COMBO, 18)                                                                                             \
    ROW(FLEX_OP_DOMINATE, 19)                                                                                          \
    ROW(FLEX_OP_DME_LOWER_EYELID, 20)                                                                                  \
    ROW(FLEX_OP_DME_UPPER_EYELID, 21)                                                                                  \
    ROW(FLEX_OP_SQRT, 22)                                                                                              \
    ROW(FLEX_OP_REMAPVALCLAMPED, 23)                                                                                   \
    ROW(FLEX_OP_SIN, 24)                                                                                               \
    ROW(FLEX_OP_COS, 25)                                                                                               \
    ROW(FLEX_OP_ABS, 26)
// Each row states its number, so moving rows changes nothing, and a new one needs a number that is
// still free, such as 27. The numbers start at 1; 0 has no row, but the int32_t beneath can hold
// it.
ENUM(FlexOpCode_t, int32_t, FLEX_OP_CODES)

#define MORPH_REMAP_TYPES(ROW)                                                                                         \
    ROW(MORPH_FLEXCONTROLLER_REMAP_PASSTHRU, 0)                                                                        \
    ROW(MORPH_FLEXCONTROLLER_REMAP_2WAY, 1)                                                                            \
    ROW(MORPH_FLEXCONTROLLER_REMAP_NWAY, 2)                                                                            \
    ROW(MORPH_FLEXCONTROLLER_REMAP_EYELID, 3)
ENUM(MorphFlexControllerRemapType_t, int32_t, MORPH_REMAP_TYPES)

struct CFlexOp {
    // All codes share this one integer operand; there is no second field for data of another kind.
    FIELDS(CFlexOp)
    FIELD(FlexOpCode_t, m_OpCode) // 0 until it is set, which is no operation
    FIELD(int32_t, m_Data)
    END_FIELDS
};

// The operations are a flat list and don't refer to one another, so only their order ties them
// together. It has to be kept when rules are copied or edited.
struct CFlexRule {
    FIELDS(CFlexRule)
    FIELD(int32_t, m_nFlex) // that the rule computes
    FIELD(CUtlVector<CFlexOp>, m_FlexOps)
    END_FIELDS
};

// Holds no number of its own, although a rule refers to its flex by number. Code that moves or
// removes descriptions has to keep that in mind.
struct CFlexDesc {
    FIELDS(CFlexDesc)
    FIELD(CUtlString, m_szFacs) // its name
    END_FIELDS
};

// The two limits are plain floats, and nothing here puts them in order or keeps them apart. Code
// that divides by max - min has to allow for 0.
struct CFlexController {
    FIELDS(CFlexController)
    FIELD(CUtlString, m_szName)
    FIELD(CUtlString, m_szType)
    FIELD(float, min)
    FIELD(float, max)
    END_FIELDS
};

// --- Morphs ---------------------------------------------------------------------------------------------

#define MORPH_BUNDLE_TYPES(ROW)                                                                                        \
    ROW(MORPH_BUNDLE_TYPE_NONE, 0)                                                                                     \
    ROW(MORPH_BUNDLE_TYPE_POSITION_SPEED, 1)                                                                           \
    ROW(MORPH_BUNDLE_TYPE_NORMAL_WRINKLE, 2)                                                                           \
    ROW(MORPH_BUNDLE_TYPE_COUNT, 3)
// The last row is the number of values before it, NONE included, so an array with that many
// elements can be indexed by type. It doesn't follow by itself: a new type with number 3 means
// raising it to 4 by hand.
ENUM(MorphBundleType_t, int32_t, MORPH_BUNDLE_TYPES)

struct CMorphBundleData {
    // Only the left and top of the source are kept for each bundle. The width and height are in
    // the CMorphRectData around it and serve all of its bundles: a left of 0.25 with a width of
    // 0.125 ends at 0.375. A bundle doesn't tell its type either; types are listed only in the
    // set. The offsets and ranges are separate lists, so nothing here makes them equally long.
    FIELDS(CMorphBundleData)
    FIELD(float, m_flULeftSrc)
    FIELD(float, m_flVTopSrc)
    FIELD(CUtlVector<float>, m_offsets)
    FIELD(CUtlVector<float>, m_ranges)
    END_FIELDS
};

// A rectangle of the atlas.
struct CMorphRectData {
    // The destination is in whole numbers, which int16_t limits to 32767, while the source size is
    // in floats. The two can't be mixed without converting.
    FIELDS(CMorphRectData)
    FIELD(int16_t, m_nXLeftDst)
    FIELD(int16_t, m_nYTopDst)
    FIELD(float, m_flUWidthSrc)
    FIELD(float, m_flVHeightSrc)
    FIELD(CUtlVector<CMorphBundleData>, m_bundleDatas)
    END_FIELDS
};

// A morph can have several rectangles, or none, so code shouldn't count on a first one.
struct CMorphData {
    FIELDS(CMorphData)
    FIELD(CUtlString, m_name)
    FIELD(CUtlVector<CMorphRectData>, m_morphRectDatas)
    END_FIELDS
};

// Reference counted through its base, unlike the parts above, which are held by value in its lists
// and go when the set does. Pointers to them must not outlive it, or a change to the list that
// they are in. The atlas is a resource of its own, held by a strong handle; its size is kept here
// as well and can be read without going through the texture.
class CMorphSetData : public CRefMT {
    FIELDS(CMorphSetData)
    FIELD(int32_t, m_nWidth) // of the atlas
    FIELD(int32_t, m_nHeight)
    FIELD(CUtlVector<MorphBundleType_t>, m_bundleTypes)
    FIELD(CUtlVector<CMorphData>, m_morphDatas)
    FIELD(CStrongHandle<InfoForResourceTypeCTextureBase>, m_pTextureAtlas)
    FIELD(CUtlVector<CFlexDesc>, m_FlexDesc)
    FIELD(CUtlVector<CFlexController>, m_FlexControllers)
    FIELD(CUtlVector<CFlexRule>, m_FlexRules)
    END_ROOT
};
