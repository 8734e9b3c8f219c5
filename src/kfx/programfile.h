#pragma once
// What a compiled shader says about itself. Each of its programs has a file: a header, these tables, and the compiled
// code, which is not read here.
//
// Fields without a name of their own are kept as the file has them; only the shader compiler knows what they mean.

#include "morv0/hash.h"
#include "morv0/strings.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

class CUtlBuffer;

// A text in a field of fixed size.
template <size_t N> struct KfxText {
    char m_Text[N] = {};
    std::string_view Get() const { return {m_Text, strnlen(m_Text, N)}; }
};

enum KfxProgram : int {
    KFX_PROGRAM_FEATURES, // describes the whole shader
    KFX_PROGRAM_VS,
    KFX_PROGRAM_PS,
    KFX_PROGRAM_GS,
    KFX_PROGRAM_CS,
    KFX_PROGRAM_PSRS,
    KFX_PROGRAM_RTX,
    KFX_PROGRAM_MAX
};

// A switch of which every value gives a program of its own.
struct KfxCombo_t {
    KfxText<64> m_Name, m_Text;
    int32_t m_nMin = 0, m_nMax = 0;
    int32_t m_nKind = 0;
    int32_t m_nCode = 0, m_nCode2 = 0, m_nValue = 0;
    std::vector<std::string> m_Texts;
    uint64_t m_nStride = 1; // how far the numbers of two programs are apart that differ in this switch by 1
};

struct KfxComboRule_t {
    int32_t m_nKind = 0, m_nCount = 0;
    int8_t m_Combos[16] = {};
    int32_t m_Values[3][16] = {};
    KfxText<256> m_Text;
};

enum class KfxVariableSourceType_t : int32_t {
    SetByArtist = 0,
    Expression = 6,
    SetByArtistAndExpression = 7,
};

// A value that the shader takes.
struct KfxVariableDescription_t {
    KfxText<64> m_Name, m_Text1;
    int32_t m_nValue1 = 0;
    float m_flValue2 = 0;
    KfxText<64> m_Text2;
    KfxVariableSourceType_t m_nSource = KfxVariableSourceType_t::SetByArtist;
    std::string m_Expression, m_Expression2; // compiled
    int32_t m_nValue3 = 0;
    int32_t m_nType =
        0; // 1 to 4: so many floats; 5: an integer; 9: a bool; 41: a text; others are textures and the like
    int32_t m_nUsage = 0;
    int32_t m_Values4[3] = {};
    KfxText<64> m_DefaultInput; // the file of a texture
    int32_t m_IntDefault[4] = {}, m_IntMin[4] = {}, m_IntMax[4] = {};
    float m_FloatDefault[4] = {}, m_FloatMin[4] = {}, m_FloatMax[4] = {};
    int32_t m_Values5[8] = {};
    KfxText<32> m_TextureSuffix, m_Text3;
    uint8_t m_nValue6 = 0;
    bool m_bValue7 = false;
    int32_t m_nValue8 = 0;
};

struct KfxTextureChannelProcessor_t {
    uint8_t m_Channels[4] = {};
    int32_t m_Values[5] = {};
    KfxText<256> m_Text;
};

struct KfxExtConstantBufferDescription_t {
    struct Member {
        KfxText<64> m_Name;
        int32_t m_Values[4] = {};
    };
    KfxText<64> m_Name;
    uint32_t m_nSizeAndFlag = 0; // 15 bits, and the highest one
    int32_t m_nValue1 = 0;
    std::vector<Member> m_Members;
    uint32_t m_nValue2 = 0;
};

struct KfxVsInputSignature_t {
    struct Element {
        std::string m_Texts[3];
        int32_t m_nValue = 0;
    };
    std::vector<Element> m_Elements;
};

struct KfxProgramData_t {
    MD5Value_t m_Digests[KFX_PROGRAM_MAX] = {}; // the features program knows all; each other one its own
    MD5Value_t m_VariableSourceDigest = {};
    int32_t m_nVariableSourceMax = 0; // how many sources of variables the compiler knew
    std::vector<KfxCombo_t> m_staticComboArray, m_dynamicComboArray;
    std::vector<KfxComboRule_t> m_staticComboRuleArray, m_dynamicComboRuleArray;
    std::vector<KfxVariableDescription_t> m_variableDescriptionArray;
    std::vector<KfxTextureChannelProcessor_t> m_textureChannelProcessorArray;
    std::vector<KfxExtConstantBufferDescription_t> m_extConstantBufferDescriptionArray;
    std::vector<KfxVsInputSignature_t> m_vsInputSignatureArray;
    // The compiled programs by their number, and where each begins in the file. One offset more: the end.
    std::vector<uint64_t> m_StaticComboIds;
    std::vector<uint32_t> m_StaticComboOffsets;
};

struct KfxFeatureListEntry_t {
    struct Value {
        KfxText<64> m_Name;
        int32_t m_nValue = -1;
    };
    KfxText<64> m_Name, m_Text;
    std::vector<Value> m_Values;
};

// What the features file says of the shader as a whole, before the tables of its program.
struct KfxFeatures_t {
    int32_t m_nValue = 0;
    std::string m_Text;
    bool m_bFlag = false;
    bool m_IsPresent[KFX_PROGRAM_MAX] = {};
    std::vector<KfxFeatureListEntry_t> m_Entries;
};
void ReadKfxFeatures(CUtlBuffer& file, int programCount, KfxFeatures_t* out);

// Reads what follows the header, or the block above. False for a count that is out of range, which
// is logged. Past the end of the data the buffer gets its error.
bool ReadKfxProgram(CUtlBuffer& file, KfxProgram program, int programCount, KfxProgramData_t* out);
