/*
 * Translates the place names of a navigation file into numbers of the game's own list.
 * LoadNavPlaceNames makes that list, and the directory's Load looks up each name of the file in
 * it. If the game has A and B and the file lists B and A, the directory holds 2 and 1, so an area
 * with index 1 belongs to place 2.
 */
#include "navmesh/placenames.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"
#include "navmesh/fileformat.h"

// The names are those of the blocks one level below the roots.
static CUtlVector<CUtlString> NamesFromPopulation(const KeyValues& file) {
    CUtlVector<CUtlString> names;
    for (const KeyValues& root : file.SubKeys())
        for (const KeyValues& section : root.SubKeys())
            if (section.IsBlock() && std::string_view(section.GetName()) != "default")
                names.push_back(section.GetName());
    return names;
}

// A name on each line. What has fewer than two characters, with the line's end, is no line.
static CUtlVector<CUtlString> NamesFromLines(std::string_view text) {
    CUtlVector<CUtlString> names;
    while (!text.empty()) {
        // Takes the line with its end, or all that is left if there is none. So "a" followed by a
        // line end is kept, but a last "a" without one is dropped.
        std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
        text.remove_prefix(line.size());
        if (line.size() < 2) continue;
        if (line.ends_with('\n')) line.remove_suffix(1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        names.push_back(line);
    }
    return names;
}

CUtlVector<CUtlString> LoadNavPlaceNames() {
    if (!g_pFullFileSystem) return {};
    if (KeyValues population("population"); population.LoadFromFile(g_pFullFileSystem, "scripts/population.txt"))
        return NamesFromPopulation(population);
    CUtlBuffer file;
    g_pFullFileSystem->ReadFile("navplace.db", "GAME", file);
    return NamesFromLines(file.View());
}

void CNavPlaceDirectory::Load(const CUtlVector<CUtlString>& names, CUtlBuffer& buf, uint32_t fileVersion) {
    m_Places.clear();
    const int count = ReadableCount(buf, buf.GetUnsignedShort(), 2);
    for (int i = 0; i < count; ++i) {
        std::string name(ReadableCount(buf, buf.GetUnsignedShort(), 1), '\0');
        buf.Get(name.data(), int64_t(name.size()));
        // Cuts the name at its first zero character, if it has one; with it, the lookup would
        // fail.
        name.resize(std::min(name.find('\0'), name.size()));
        const int place = names.Find(name) + 1;
        if (place == 0) {
            if (buf.IsValid()) Warning("Warning: NavMesh place %s is undefined?\n", name.c_str());
            m_bHasUnnamedAreas = true;
        }
        m_Places.push_back(place); // unknown ones as well, so that the others keep their numbers
    }
    // The file's own flag replaces what the loop has found out.
    if (fileVersion >= 12) m_bHasUnnamedAreas = buf.GetBool();
}
