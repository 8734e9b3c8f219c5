/*
 * Splits a text into trimmed lines and gives each to the function for the current section, which
 * passes the values on to the handlers of a context. The preamble lasts until a version line;
 * after it, "nodes", "skeleton" and "triangles" each open a section that "end" closes. The
 * sections may come in any order here, but the context needs bones before their poses. Bad lines
 * are reported and skipped; only a failed preamble or HandleNodesEnd stops the reading early.
 */
#include "common/smdparser.h"

#include "morv0/byteordermark.h"
#include "morv0/parse.h"

#include <cstdlib>
#include <cstring>

namespace {

constexpr int kTooManyErrors = 10; // before the version line: this is something else than an SMD file

// The whole line has to be the word, in upper or lower case: "end" with anything after it closes
// no section.
bool IsWord(std::string_view line, std::string_view word) { return K_stricmp_fast(line, word) == 0; }

// Takes a number off the front.
template <class T> bool Take(std::string_view& text, T& value) {
    // A length of 0 means there was no number, and the text keeps its front. The value may not be
    // used then.
    const size_t length = ScanNumber(text, value);
    text.remove_prefix(length);
    return length > 0;
}

std::string_view FirstWord(std::string_view text) {
    // For a blank text, begin is the size, which substr accepts, and the result is empty. Without
    // the min, npos would make substr throw.
    const size_t begin = std::min(text.find_first_not_of(" \t"), text.size());
    return text.substr(begin, text.find_first_of(" \t", begin) - begin);
}

// Older programs write numbers that are none as "-1.#IND00" or "1.#QNAN0".
std::string ReplaceOldNaNs(std::string line) {
    for (size_t mark = 0; (mark = line.find("1.#", mark)) != line.npos; ++mark) {
        if (mark + 3 == line.size() || !std::strchr("IQS", line[mark + 3])) continue;
        // Replaces up to the next blank, so that the number of columns stays the same: "0
        // -1.#IND00 2" becomes "0 -nan 2".
        line.replace(mark, std::min(line.find_first_of(" \t", mark), line.size()) - mark, "nan");
    }
    return line;
}

// One pass over a text. Each function handles a line of its section; what it can't use is reported.
struct SmdRun {
    CSmdParseContext& context;
    const bool fullParse;
    // False ends the parse.
    bool (SmdRun::*section)(const std::string& line) = &SmdRun::Preamble;
    int line = 0;
    // Stays -1 until the first time line, so the context refuses poses that come before it as a
    // negative frame.
    int frame = -1;
    int preambleErrors = 0;
    int vertices = 0; // of the triangle

    bool Preamble(const std::string& line);
    bool TopLevel(const std::string& line);
    bool Nodes(const std::string& line);
    bool Skeleton(const std::string& line);
    bool Triangles(const std::string& line);

    bool Comment(const std::string& line);
    bool TriangleVertex(const std::string& line);
    void VertexWeights(const std::string& line);
};

bool SmdRun::Preamble(const std::string& line) {
    // A comment that was refused falls through to the error below and counts as one of the
    // preamble errors.
    if (line.starts_with("//") && Comment(line)) return true;
    if (line.starts_with("version")) {
        std::string_view rest = std::string_view(line).substr(FirstWord(line).size());
        int version = 0;
        // A bad version number is only reported. The sections are read all the same.
        if (!Take(rest, version) || version <= 0) context.ReportError("malformed \"version\" - \"%s\"\n", line.c_str());
        section = &SmdRun::TopLevel;
        return true;
    }
    context.ReportError("expecting \"version\" or comment(//), got: \"%s\"\n", line.c_str());
    if (++preambleErrors <= kTooManyErrors) return true;
    context.ReportError("too many errors, probably not an SMD file, aborting.\n");
    return false;
}

// False when the comment looks like one for us and isn't.
bool SmdRun::Comment(const std::string& line) {
    const std::vector<CUtlString> parts = K_SplitString(line, "=");
    if (parts.size() < 2) return true;
    // For "// SCENE=village.ma" the key is "SCENE" and the value "village.ma". The value ends at
    // the first blank.
    const std::string key(FirstWord(std::string_view(parts[0]).substr(2))), value(FirstWord(parts[1]));
    if (key.empty() || value.empty()) return true;
    if (IsWord(key, "SCENE")) return context.HandleScene(value);
    if (IsWord(key, "UPAXIS")) return context.HandleUpAxis(value);
    if (IsWord(key, "TYPE")) return context.HandleType(value);
    if (!IsWord(key, "FRAMERATE")) return true;

    float rate = 0;
    const size_t equals = line.find('=');
    // The line starts with "//", so there is a character before the equals sign. It may not be a
    // blank: "FRAMERATE =24" is refused. Writing !(rate > 0) instead of rate <= 0 refuses nan as
    // well.
    if (IsWhitespaceChar(line[equals - 1]) || ScanNumber(std::string_view(line).substr(equals + 1), rate) == 0 ||
        !(rate > 0)) {
        context.ReportError("Invalid FRAMERATE line: \"%s\"\n", line.c_str());
        return false;
    }
    return context.HandleFrameRate(rate);
}

bool SmdRun::TopLevel(const std::string& line) {
    if (IsWord(line, "nodes"))
        section = &SmdRun::Nodes;
    else if (IsWord(line, "skeleton"))
        section = &SmdRun::Skeleton;
    else if (IsWord(line, "triangles"))
        section = &SmdRun::Triangles;
    else
        context.ReportError("unexpected line \"%s\"\n", line.c_str());
    return true;
}

// 3 "elbow" 2
bool SmdRun::Nodes(const std::string& line) {
    if (IsWord(line, "end")) {
        // Set before the handler is asked, so that a parse that ends here doesn't count as one
        // with a missing end.
        section = &SmdRun::TopLevel;
        if (context.HandleNodesEnd()) return true;
        context.ReportError("bad skeleton\n");
        return false;
    }
    std::string_view rest = line;
    int index, parent;
    std::string name;
    bool isBone = Take(rest, index);
    // In ' "elbow" 2', open is 1 and close is 7. With nothing left, open is the size, and the
    // check below keeps it from being used as an index.
    const size_t open = std::min(rest.find_first_not_of(" \t"), rest.size()), close = rest.find('"', open + 1);
    if (isBone && open < rest.size() && rest[open] == '"' && close != std::string_view::npos) {
        name = rest.substr(open + 1, close - open - 1);
        rest.remove_prefix(close + 1);
    }
    // The name is only filled in after an index and both quotes were found, so this one test
    // covers them all. A bone named "" is refused too.
    isBone = !name.empty() && Take(rest, parent);
    if (!isBone)
        context.ReportError("unexpected line \"%s\"\n", line.c_str());
    else if (fullParse && !context.HandleNode(&name, index, parent))
        context.ReportError("malformed bone line: \"%s\"\n", line.c_str());
    return true;
}

bool SmdRun::Skeleton(const std::string& line) {
    if (IsWord(line, "end")) {
        section = &SmdRun::TopLevel;
        return true;
    }
    const std::string numbers = ReplaceOldNaNs(line);
    std::string_view rest = numbers;
    // The frame changes even if HandleTime refuses it. A "time" without a number goes on to the
    // test below and is reported there.
    if (line.starts_with("time") && ScanNumber(rest.substr(4), frame) > 0) {
        if (!context.HandleTime(frame)) context.ReportError("malformed time line: \"%s\"\n", line.c_str());
        return true;
    }
    int bone;
    float v[6]; // position, rotation
    // Without fullParse the line must still have a bone and six numbers, but nobody receives them.
    if (!Take(rest, bone) || ScanFloats(rest, v) < 6)
        context.ReportError("unexpected line \"%s\"\n", line.c_str());
    else if (fullParse && !context.HandleSkeletonLine(frame, bone, {v[0], v[1], v[2]}, {v[3], v[4], v[5]}))
        context.ReportError("malformed skeleton line: \"%s\"\n", line.c_str());
    return true;
}

bool SmdRun::Triangles(const std::string& line) {
    if (IsWord(line, "end")) {
        section = &SmdRun::TopLevel;
    } else if (!TriangleVertex(ReplaceOldNaNs(line))) {
        // Whatever isn't a vertex is taken for a material and begins a new triangle. The handler
        // gets the line as it was, without the nan replacement.
        vertices = 0;
        if (!context.HandleTriangleMaterial(line))
            context.ReportError("malformed material line: \"%s\"\n", line.c_str());
    }
    return true;
}

// False when the line is something else.
bool SmdRun::TriangleVertex(const std::string& line) {
    std::string_view rest = line;
    int bone;
    float v[8]; // position, normal, texture coordinates
    // A bone and eight numbers make a vertex. Fewer make the caller take the line for a material.
    if (!Take(rest, bone) || ScanFloats(rest, v) < 8) return false;
    if (vertices == 3) {
        context.ReportError("too many vertices in triangle\n");
        return true;
    }
    // A refused vertex isn't counted, so its triangle only ends if another vertex takes its place.
    if (!context.HandleTriangleVertex(bone, {v[0], v[1], v[2]}, {v[3], v[4], v[5]}, {v[6], v[7]})) {
        context.ReportError("malformed triangle vertex line: \"%s\"\n", line.c_str());
        return true;
    }
    // Weights are reported between their vertex and its HandleVertexEnd.
    if (fullParse) VertexWeights(line);
    context.HandleVertexEnd();
    if (++vertices == 3) context.HandleTriangleEnd();
    return true;
}

// After the vertex comes the number of weights, which nobody needs, then bones with their weights.
void SmdRun::VertexWeights(const std::string& line) {
    const std::vector<CUtlString> words = K_SplitString(line, " \t");
    // Word 0 is the bone, 1 to 8 the vertex and 9 the number of weights. In "0 1 2 3 0 0 1 0 0 2 5
    // 0.75 6 0.25", bone 5 gets 0.75 and bone 6 gets 0.25. A last bone without a weight is left
    // out.
    for (size_t i = 10; i + 1 < words.size(); i += 2)
        context.HandleVertexWeight(int(std::strtol(words[i].Get(), nullptr, 0)), K_StringToFloat32(words[i + 1]));
    context.HandleVertexWeightsEnd();
}

} // namespace

bool CSmdParser::Parse(CSmdParseContext& context, std::string_view text) const {
    text = WithoutByteOrderMark(text);
    SmdRun run{context, m_bFullParse};
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        // The last line may lack its line break. Empty lines are skipped but counted, so that
        // messages name the right line.
        end = std::min(text.find('\n', begin), text.size());
        context.SetLine(++run.line);
        const std::string line = TrimText(text.substr(begin, end - begin));
        if (!line.empty() && !(run.*run.section)(line)) break;
    }
    if (run.section != &SmdRun::Preamble && run.section != &SmdRun::TopLevel) context.HandleMissingEnd();
    // The comma runs HandleParseEnd and drops its result.
    return run.preambleErrors < kTooManyErrors && (context.HandleParseEnd(), true);
}
