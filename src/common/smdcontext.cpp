/*
 * Builds the skeleton while an SMD text is read: bones are checked and appended in order, then
 * their poses in frame 0 are filled in. Bones must come before poses, which refer to them by
 * index. What is refused is logged with the current file and line, and leaves the bones as they
 * were.
 */
#include "common/smdparser.h"

#include "morv0/logging.h"

#include <algorithm>

void CSmdParseContext::ReportError(const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    const std::string message = FormatText(format, arguments);
    va_end(arguments);
    Warning("%s(%d): error: %s", m_FileName.Get(), m_nLine, message.c_str());
}

// Parse doesn't call this. Without it a second text has its bone 0 refused, because the bones of
// the first still count.
void CSmdParseContext::Reset() {
    m_FileName.clear();
    m_nLine = 0;
    m_SceneNames.RemoveAll();
    m_Bones.clear();
    m_BoneNames.clear();
    m_RootTransform.reset();
}

bool CSmdParseContext::HandleNode(std::string* name, int index, int parent) {
    const int count = int(m_Bones.size());
    // The index is the position in m_Bones. After a refused bone the count stays behind, so the
    // higher indices that follow are refused too.
    if (index != count) {
        ReportError("Bone \"%s\" specified as bone %d but should be bone %d\n", name->c_str(), index, count);
        return false;
    }
    if (parent >= count) {
        ReportError("Bone \"%s\" parent bone %d doesn't exist.  Only %d bones currently defined.\n",
                    name->c_str(),
                    parent,
                    count);
        return false;
    }
    if (auto taken = m_BoneNames.find(*name); taken != m_BoneNames.end()) {
        std::string unique;
        // A second "arm" becomes "arm_1" and a third "arm_2". A number that would give a name
        // already in use is skipped.
        do unique = *name + '_' + std::to_string(++taken->second);
        while (m_BoneNames.contains(unique));
        ReportError("Duplicate bone %d renamed :: \"%s\" -> \"%s\"\n", index, name->c_str(), unique.c_str());
        *name = unique;
    }
    m_BoneNames.emplace(*name, 0);
    m_Bones.push_back({*name, std::max(parent, -1), {}});
    return true;
}

bool CSmdParseContext::HandleSkeletonLine(int frame, int bone, const Vector& position,
                                          const RadianEulerAngles& rotation) {
    if (frame < 0) {
        ReportError("negative frame (%d) specified\n", frame);
        return false;
    }
    if (frame > 0) return true;
    if (bone < 0 || bone >= int(m_Bones.size())) {
        ReportError("invalid bone index(%d) specified, valid range[0:%d]\n", bone, int(m_Bones.size()) - 1);
        return false;
    }
    matrix3x4_t& transform = m_Bones[bone].m_Transform;
    RadianEulerMatrixWithPosition(rotation, position, transform);
    if (m_RootTransform && m_Bones[bone].m_nParent < 0) ConcatTransforms(*m_RootTransform, transform, transform);
    return true;
}
