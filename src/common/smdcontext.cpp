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

void CSmdParseContext::Reset() {
    m_FileName.clear();
    m_nLine = 0;
    m_SceneNames.RemoveAll();
    m_Bones.clear();
    m_RootTransform.reset();
}

bool CSmdParseContext::HandleNode(std::string* name, int index, int parent) {
    const int count = int(m_Bones.size());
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
    const auto isTaken = [&](const std::string& wanted) {
        return std::ranges::any_of(m_Bones, [&](auto& bone) { return K_stricmp_fast(bone.m_Name, wanted) == 0; });
    };
    std::string unique = *name;
    for (int number = 1; isTaken(unique); ++number) unique = *name + '_' + std::to_string(number);
    if (unique != *name) {
        ReportError("Duplicate bone %d renamed :: \"%s\" -> \"%s\"\n", index, name->c_str(), unique.c_str());
        *name = unique;
    }
    m_Bones.push_back({unique, std::max(parent, -1), {}});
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
