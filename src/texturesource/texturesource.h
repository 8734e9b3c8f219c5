/*
 * Declares the elements that make up a texture document. CDmeKtex is at the top and holds the
 * input textures and the output channels. Inputs carry a list of image processors, while a channel
 * has a single one for its mips and refers to its inputs by name instead of by element. Types are
 * kept as text and parsed at each call, so a changed text takes effect at once.
 */
#pragma once
// Documents that say how textures are made (.ktex): from which images, in which steps, and into which format. The words
// for colour spaces, formats and steps belong to the texture compiler.

#include "datamodel/element.h"
#include "mathlib/vector.h"

struct ClassList;

extern const ClassList g_TextureSourceClasses; // for g_pDataModel->AddElementClasses

// The tests compare the numbers, so the order matters. Unknown must stay first to be 0.
enum class TextureType_t : int { Unknown, Texture1D, Texture2D, Texture3D, Cube, Texture2DArray };
TextureType_t ParseTextureType(TextView name); // in any letter case

// One step: the name of an algorithm with a text and four floats as its arguments. Inputs and
// channels both use it.
class CDmeImageProcessor : public CDmElement {
public:
    FIELDS(CDmeImageProcessor)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_algorithm)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_stringArg)
    FIELD(CDmMemberVar<Vector4D>, m_vFloat4Arg)
    END_FIELDS
};

// The numbers default to -1, which can't be mistaken for a real count or size. An unknown or empty
// m_typeString gives TextureType_t::Unknown.
class CDmeInputTexture : public CDmElement {
public:
    FIELDS(CDmeInputTexture)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_name) // beside that of the element
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_fileName)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_colorSpace)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_fileExt)
    FIELD(CDmMemberVar<int>, m_nMinBitsPerChannel, -1)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_typeString)
    FIELD(CDmMemberElementArray<CDmeImageProcessor>, m_imageProcessorArray)
    FIELD(CDmMemberVar<bool>, m_bPassThroughToCompiledKtex, false)
    FIELD(CDmMemberVar<int>, m_n3DSliceCount, -1)
    FIELD(CDmMemberVar<int>, m_n3DSliceWidth, -1)
    FIELD(CDmMemberVar<int>, m_n3DSliceHeight, -1)
    END_FIELDS

    TextureType_t GetTextureType() const { return ParseTextureType(m_typeString->String()); }
};

// As inputs are named here and not linked, renaming one means changing these names too.
class CDmeTextureOutputChannel : public CDmElement {
public:
    FIELDS(CDmeTextureOutputChannel)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_srcChannels)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_dstChannels)
    FIELD(CDmMemberElement<CDmeImageProcessor>, m_mipAlgorithm)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_outputColorSpace)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_inputTextureArray) // their names
    END_FIELDS
};

// The type of the output has its own text and doesn't follow from the types of the inputs.
class CDmeKtex : public CDmElement {
public:
    FIELDS(CDmeKtex)
    FIELD(CDmMemberElementArray<CDmeInputTexture>, m_inputTextureArray)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_outputTypeString)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_outputFormat)
    FIELD(CDmMemberVar<Vector4D>, m_outputClearColor)
    FIELD(CDmMemberVar<int>, m_nOutputMinDimension, 0)
    FIELD(CDmMemberVar<int>, m_nOutputMaxDimension, 0)
    FIELD(CDmMemberVar<int>, m_nOutputDimensionReduce, 0)
    FIELD(CDmMemberElementArray<CDmeTextureOutputChannel>, m_textureOutputChannelArray)
    FIELD(CDmMemberVar<Vector>, m_vClamp)
    FIELD(CDmMemberVar<bool>, m_bNoLod, false)
    FIELD(CDmMemberVar<bool>, m_bHiddenAssetFlag, false)
    FIELD(CDmMemberVar<bool>, m_bCreateLinearColorSpaceApiTexture, false)
    FIELD(CDmMemberVar<bool>, m_bNormalizeRange, false)
    FIELD(CDmMemberVar<int>, m_nDisplayRectWidth, 0)
    FIELD(CDmMemberVar<int>, m_nDisplayRectHeight, 0)
    FIELD(CDmMemberVar<int>, m_nMotionVectorsMaxDistanceInPixels, 0)
    END_FIELDS

    TextureType_t GetTextureType() const { return ParseTextureType(m_outputTypeString->String()); }
};
