#pragma once
// Reads SMD files: text with a skeleton, its animation frames and triangles.
//
//     struct MaterialNames : CSmdParseContext {
//         std::set<std::string> names;
//         bool HandleTriangleMaterial(const std::string& name) override { return names.insert(name), true; }
//     };
//     MaterialNames materials;
//     materials.SetFileName(path);
//     CSmdParser().Parse(materials, text);

#include "mathlib/angles.h"
#include "morv0/containers.h"
#include "morv0/strings.h"
#include "morv0/text.h"

#include <optional>
#include <unordered_map>
#include <vector>

struct SmdBone_t {
    CUtlString m_Name;
    int m_nParent = -1;      // -1 for a root
    matrix3x4_t m_Transform; // below the parent, in frame 0
};

// Receives what the parser reads, and keeps the skeleton. A handler that returns false has its line reported as
// malformed; reading goes on. Override what you want to know.
class CSmdParseContext {
public:
    virtual ~CSmdParseContext() = default;

    // The name is for messages, which are warnings in the log with file and line.
    void SetFileName(TextView fileName) { m_FileName = fileName; }
    const CUtlString& GetFileName() const { return m_FileName; }
    void SetLine(int line) { m_nLine = line; }
    [[gnu::format(printf, 2, 3)]] void ReportError(const char* format, ...) const;

    virtual void Reset(); // as newly made

    const std::vector<SmdBone_t>& GetBones() const { return m_Bones; }
    // Each once, in order of appearance.
    const CUtlOrderedSet<CUtlString>& GetSceneNames() const { return m_SceneNames; }

    // --- Comments at the beginning, as "// SCENE=village.ma" ---
    virtual bool HandleScene(const std::string& name) { return m_SceneNames.Add(CUtlString(name)), true; }
    virtual bool HandleUpAxis(const std::string&) { return true; }
    virtual bool HandleType(const std::string&) { return true; }
    virtual bool HandleFrameRate(float) { return true; }

    // --- Skeleton ---
    // A name that is taken gets a number, also in the caller's text.
    virtual bool HandleNode(std::string* name, int index, int parent);
    virtual bool HandleNodesEnd() { return true; } // false ends the parse
    virtual bool HandleTime(int) { return true; }  // the frame of the lines that follow
    virtual bool HandleSkeletonLine(int frame, int bone, const Vector& position, const RadianEulerAngles& rotation);

    // --- Triangles: a material, then three vertices with their weights ---
    virtual bool HandleTriangleMaterial(const std::string&) { return true; }
    virtual bool HandleTriangleVertex(int /*bone*/, const Vector& /*position*/, const Vector& /*normal*/,
                                      const Vector2D& /*uv*/) {
        return true;
    }
    virtual bool HandleVertexWeight(int /*bone*/, float /*weight*/) { return true; }
    virtual void HandleVertexWeightsEnd() {}
    virtual bool HandleVertexEnd() { return true; }
    virtual bool HandleTriangleEnd() { return true; }

    virtual void HandleMissingEnd() {} // the text is over, and a section isn't
    virtual bool HandleParseEnd() { return true; }

protected:
    std::optional<matrix3x4_t> m_RootTransform; // moves the whole skeleton

private:
    CUtlString m_FileName;
    int m_nLine = 0;
    CUtlOrderedSet<CUtlString> m_SceneNames;
    std::vector<SmdBone_t> m_Bones;
    std::unordered_map<std::string, int, NoCaseHash, NoCaseEqual> m_BoneNames; // with the last number added to each
};

class CSmdParser {
public:
    bool m_bFullParse = true; // false leaves out bones, their poses and the weights

    // False when the text doesn't look like an SMD file. Other errors are only reported.
    bool Parse(CSmdParseContext& context, std::string_view text) const;
};
