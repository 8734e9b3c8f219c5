#pragma once
// The compiled variants of a shader's program, one for each combination of its static switches.
//
// Only what a variant says about its variables is read, not the compiled code behind it.

#include "kfx/programfile.h"

#include <span>
#include <variant>

struct KfxVariableIndexData_t {
    int16_t m_Values[2] = {};
};

struct KfxStaticComboAttribute_t {
    std::string m_Name;
    uint32_t m_nValue = 0;
    uint8_t m_nType = 0;      // as that of variables
    int16_t m_nIndex = 0;     // -1: the value is here
    std::string m_Expression; // compiled; if it is empty, there is a literal
    std::variant<std::monostate, std::array<float, 4>, int32_t, bool, std::string> m_Literal;
};

// The variables that one binding of the program takes.
struct KfxVariableIndexList_t {
    uint32_t m_nStart = 0, m_nCount = 0; // in the entry's m_Indices
    int32_t m_nFormerIndex = 0;          // in the file, where lists may be empty
    uint16_t m_Values[2] = {};
    uint8_t m_Pair[2] = {};
    int16_t m_nVertexValue = 0; // of vertex programs
    // For whoever binds the program.
    int32_t m_nBinding = -1;
    uint64_t m_PixelValues[3] = {};
};

struct KfxStaticComboEntry_t {
    enum Flags : uint32_t { VALUE_MASK = 0xffffff, IS_NEW = 1 << 24, FLAG_26 = 1 << 26, FLAG_27 = 1 << 27 };

    bool m_bIsRead = false; // all else is empty when the file's block is damaged or can't be unpacked
    uint32_t m_nFlags = IS_NEW;
    uint16_t m_HeadValues[2] = {};
    std::vector<KfxVariableIndexData_t> m_Head;
    std::vector<KfxStaticComboAttribute_t> m_Attributes;
    std::vector<KfxVariableIndexList_t> m_Lists;
    std::vector<KfxVariableIndexData_t> m_Indices;
};

// The blocks that begin at these offsets of the file; the last offset is the end. What can't be read is logged, and
// leaves its entry unread. Past the end of the data the file gets its error.
std::vector<KfxStaticComboEntry_t> ReadKfxStaticCombos(CUtlBuffer& file, KfxProgram program,
                                                       std::span<const uint32_t> offsets);
