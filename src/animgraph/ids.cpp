/*
 * Gives the id types their reflection entries and their text form, and implements the reduction of
 * names and the work on node paths. The path functions read a path through Ids(), which clamps the
 * count, so appending, ordering and hashing agree on which ids belong to it.
 */
#include "animgraph/ids.h"

#include "morv0/parse.h"
#include "reflection/attributes.h"

#include <algorithm>

// Editors know ids as signed numbers, of which -1 is none.
static std::string IDToText(const void* id) { return std::to_string(int32_t(static_cast<const AnimID*>(id)->m_id)); }
// Accepts the signed and the unsigned spelling: -1 and 4294967295 both become 0xffffffff, the id
// that is none.
static bool IDFromText(void* id, TextView text) {
    bool isNumber = false;
    const int64_t number = K_StringToInt64(text, -1, &isNumber);
    static_cast<AnimID*>(id)->m_id = uint32_t(number);
    return isNumber && number >= INT32_MIN && number <= UINT32_MAX;
}
static void ReflectID(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ValueText({&IDToText, &IDFromText}));
}

CLASS(AnimID, void, .reflect = ReflectID)
CLASS(AnimNodeID, AnimID)
CLASS(AnimComponentID, AnimID)
CLASS(AnimParamID, AnimID)
CLASS(AnimTagID, AnimID)
CLASS(AnimStateID, AnimID)
CLASS(AnimScriptHandle, AnimID)
CLASS(CAnimNodePath, void)
ENUM_ROWS(PoseType_t, POSE_TYPES)
CLASS(CPoseHandle, void)

CUtlString ReduceIdentifierText(std::string_view text) {
    CUtlString reduced;
    for (char c : text) {
        // Codes 8 to 13 are the control blanks such as tab and line feed. Each blank gives its own
        // underscore, so "a-b  c" becomes "ab__c".
        if (c == ' ' || (c >= 8 && c <= 13))
            reduced += '_';
        else if (std::string_view("!\"%&'()*+,-/:;<=>?[]^{|}").find(c) == std::string_view::npos)
            reduced += c;
    }
    return reduced;
}

bool CAnimNodePath::Append(AnimNodeID id) {
    if (Ids().size() == kMaxCount) return false;
    // Counts from the clamped size, so a negative count starts again at the first slot.
    m_nCount = int(Ids().size()) + 1;
    m_path[m_nCount - 1] = id;
    return true;
}

std::weak_ordering CAnimNodePath::operator<=>(const CAnimNodePath& other) const {
    const std::span<const AnimNodeID> a = Ids(), b = other.Ids();
    // The first differing id decides before length does: {1, 5} comes before {2}.
    return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end());
}

uint32_t HashKey(const CAnimNodePath& path) {
    // The ids are hashed as one run of 32-bit numbers, which a further field in AnimNodeID would
    // break.
    static_assert(sizeof(AnimNodeID) == sizeof(uint32_t));
    return HashIdPath(&path.m_path[0].m_id, int(path.Ids().size()));
}
