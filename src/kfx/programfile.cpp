/*
 * Reads the compiled file of one program from its digests to its static combo table. Fields must
 * be read in exactly the file's order, since one skipped or read too often shifts everything
 * behind it. Counts over their limits make ReadKfxProgram give false, while reading past the end
 * only marks the buffer, which the caller must check. For features, ReadKfxFeatures must consume
 * its fields before ReadKfxProgram.
 */
#include "kfx/programfile.h"

#include "kfx/fields.h"
#include "kfx/logchannel.h"

namespace {

void ReadRecord(CUtlBuffer& file, KfxCombo_t& combo) {
    Get(file, combo.m_Name, combo.m_Text, combo.m_nCode, combo.m_nMin, combo.m_nMax, combo.m_nKind, combo.m_nValue);
    // Only the low bytes count, and ComputeStrides needs the range without the rest.
    combo.m_nMin &= 0xff;
    combo.m_nMax &= 0xff;
    combo.m_nKind &= 0xffff;
    combo.m_Texts.resize(GetCount(file, 1));
    for (std::string& text : combo.m_Texts) text = file.GetString();
    if (combo.m_nKind == 10 || combo.m_nKind == 11) Get(file, combo.m_nCode2);
}

void ReadRecord(CUtlBuffer& file, KfxComboRule_t& rule) {
    Get(file, rule.m_nKind, rule.m_nCount, rule.m_Combos, rule.m_Values, rule.m_Text);
}

void ReadRecord(CUtlBuffer& file, KfxVariableDescription_t& v) {
    constexpr int32_t kSecondExpression = 0x534d4253; // "SBMS"
    Get(file, v.m_Name, v.m_Text1, v.m_nValue1, v.m_flValue2, v.m_Text2, v.m_nSource);
    if (v.m_nSource == KfxVariableSourceType_t::Expression ||
        v.m_nSource == KfxVariableSourceType_t::SetByArtistAndExpression)
        v.m_Expression = GetBytes(file);
    Get(file, v.m_nValue3);
    // The mark stands where m_nValue3 usually does. The second expression follows it, and then the
    // real value.
    if (v.m_nValue3 == kSecondExpression) {
        v.m_Expression2 = GetBytes(file);
        Get(file, v.m_nValue3);
    }
    Get(file, v.m_nType, v.m_nUsage, v.m_Values4, v.m_DefaultInput, v.m_IntDefault, v.m_IntMin, v.m_IntMax);
    Get(file, v.m_FloatDefault, v.m_FloatMin, v.m_FloatMax, v.m_Values5, v.m_TextureSuffix, v.m_Text3, v.m_nValue6);
    v.m_bValue7 = file.GetBool();
    Get(file, v.m_nValue8);
}

void ReadRecord(CUtlBuffer& file, KfxTextureChannelProcessor_t& processor) {
    Get(file, processor.m_Channels, processor.m_Values, processor.m_Text);
}

void ReadRecord(CUtlBuffer& file, KfxExtConstantBufferDescription_t& buffer) {
    using Member = KfxExtConstantBufferDescription_t::Member;
    Get(file, buffer.m_Name, buffer.m_nSizeAndFlag, buffer.m_nValue1);
    buffer.m_Members.resize(GetCount(file, sizeof(Member)));
    for (Member& member : buffer.m_Members) Get(file, member);
    Get(file, buffer.m_nValue2);
}

void ReadRecord(CUtlBuffer& file, KfxVsInputSignature_t& signature) {
    // Three zero bytes and a number are the least that an element takes.
    signature.m_Elements.resize(GetCount(file, 3 + sizeof(int32_t)));
    for (KfxVsInputSignature_t::Element& element : signature.m_Elements) {
        // The file has the third text before the second. Each is cut to 63 characters.
        for (const int text : {0, 2, 1}) element.m_Texts[text] = file.GetString().substr(0, 63);
        Get(file, element.m_nValue);
    }
}

// Unlike GetCount, this compares with a fixed limit, not with what is left of the file, and sets
// no error on the buffer.
bool ReadLimitedCount(CUtlBuffer& file, const char* name, uint32_t maximum, uint32_t* count) {
    *count = file.GetUnsignedInt();
    if (*count <= maximum) return true;
    LoggingSystem_Log(GetKfxLogChannel(),
                      LogSeverity::Warning,
                      "KFX value %s out of range %d-%d: %d\n",
                      name,
                      0,
                      int(maximum),
                      int(*count));
    return false;
}

template <class Record>
bool ReadArray(CUtlBuffer& file, const char* name, uint32_t maximum, std::vector<Record>& records) {
    uint32_t count;
    if (!ReadLimitedCount(file, name, maximum, &count)) return false;
    records.resize(count);
    // After a read error the remaining records stay as they were made and the answer is still
    // true; LoadProgram finds the error in the buffer.
    for (Record& record : records)
        if (file.IsValid()) ReadRecord(file, record);
    return true;
}

// A stride is the first one times the sizes of all combos before it. Ranges 0-1, 0-2 and 0-3 give
// 1, 2 and 6 if the first stride is 1.
void ComputeStrides(std::vector<KfxCombo_t>& combos) {
    for (size_t i = 1; i < combos.size(); ++i)
        combos[i].m_nStride = combos[i - 1].m_nStride * uint16_t(combos[i - 1].m_nMax - combos[i - 1].m_nMin + 1);
}

bool ReadStaticComboTable(CUtlBuffer& file, bool isKept, KfxProgramData_t& data) {
    uint32_t count;
    if (!ReadLimitedCount(file, "nCombos", 10'000'000, &count)) return false;
    const int64_t idBytes = int64_t(count) * sizeof(uint64_t), offsetBytes = (int64_t(count) + 1) * sizeof(uint32_t);
    // Checked before resizing, so that a count too large for the file allocates nothing.
    if (idBytes + offsetBytes > file.GetBytesRemaining()) {
        file.SetError(CUtlBuffer::GET_OVERFLOW);
    } else if (isKept) {
        data.m_StaticComboIds.resize(count);
        data.m_StaticComboOffsets.resize(count + 1);
        file.Get(data.m_StaticComboIds.data(), idBytes);
        file.Get(data.m_StaticComboOffsets.data(), offsetBytes);
    }
    return true; // nobody reads on after the table
}

} // namespace

void ReadKfxFeatures(CUtlBuffer& file, int programCount, KfxFeatures_t* out) {
    using Entry = KfxFeatureListEntry_t;
    Get(file, out->m_nValue);
    out->m_Text = GetBytes(file);
    file.GetChar(); // the text's zero byte
    out->m_bFlag = file.GetInt() != 0;
    for (int i = 0; i < programCount; ++i) out->m_IsPresent[i] = file.GetInt() != 0;
    // The least size of an entry: both texts and the count of its values.
    out->m_Entries.resize(GetCount(file, sizeof(Entry::m_Name) + sizeof(Entry::m_Text) + sizeof(int32_t)));
    for (Entry& entry : out->m_Entries) {
        Get(file, entry.m_Name, entry.m_Text);
        entry.m_Values.resize(GetCount(file, sizeof(Entry::Value)));
        for (Entry::Value& value : entry.m_Values) Get(file, value);
    }
}

bool ReadKfxProgram(CUtlBuffer& file, KfxProgram program, int programCount, KfxProgramData_t* out) {
    KfxProgramData_t& data = *out;
    const bool isFeatures = program == KFX_PROGRAM_FEATURES;
    // The features file has the digests of all its programs, any other file just its own, stored
    // under the same index so that the two can be compared.
    for (int i = isFeatures ? 0 : program; i < (isFeatures ? programCount : program + 1); ++i)
        Get(file, data.m_Digests[i]);
    Get(file, data.m_VariableSourceDigest);

    uint32_t sources;
    if (!ReadLimitedCount(file, "m_nVariableSourceMax", 1000, &sources)) return false;
    data.m_nVariableSourceMax = int32_t(sources);
// The name serves both as the member and as the text in the log. Reading stops at the first array
// over its limit.
#define READ(array, maximum) ReadArray(file, #array, maximum, data.array)
    if (!READ(m_staticComboArray, 1000) || !READ(m_staticComboRuleArray, 1000) || !READ(m_dynamicComboArray, 1000) ||
        !READ(m_dynamicComboRuleArray, 1000) || !READ(m_variableDescriptionArray, 1000) ||
        !READ(m_textureChannelProcessorArray, 1000) || !READ(m_extConstantBufferDescriptionArray, 128))
        return false;
    if (program <= KFX_PROGRAM_VS && !READ(m_vsInputSignatureArray, 500)) return false;
#undef READ
    ComputeStrides(data.m_staticComboArray);
    ComputeStrides(data.m_dynamicComboArray);
    // For features the table is only checked for size.
    return ReadStaticComboTable(file, !isFeatures, data);
}
