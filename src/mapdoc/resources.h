#pragma once
// Which resources a map uses, and how all uses of one become uses of another.
//
// Every node shows the names that it has to a table. One table collects them, another one changes them:
//
//     CMapResourceReplacementTable table;
//     table.AddReplacement("models/crate.kmdl", "models/box.kmdl");
//     ProcessMapResources(*document.GetRootElement(), table); // openmaps.h

#include "common/resourcename.h"

#include <vector>

class CMapNode;

enum MapResourceUse_t : int {
    MAPRESOURCE_NOT_NEEDED = 0, // replaced, but not listed
    MAPRESOURCE_USED = 1,
    MAPRESOURCE_NEEDED_FIRST = 2, // listed so even when it is used in other ways, too
};

class IMapResourceReplacementTable {
public:
    // True when `name` is another one now, which the node stores.
    virtual bool ReplaceResource(MapResourceUse_t use, CResourceName& name) = 0;
    // Nodes with generated content go through that, too.
    virtual bool IncludesGeneratedContent() const { return false; }

protected:
    ~IMapResourceReplacementTable() = default;
};

// Lists each resource once, in the order of the first uses. Changes nothing.
class CMapResourceRegistrationTable final : public IMapResourceReplacementTable {
public:
    struct Resource {
        CResourceName name;
        MapResourceUse_t use;
    };
    explicit CMapResourceRegistrationTable(bool includesGeneratedContent = false)
        : m_bIncludesGeneratedContent(includesGeneratedContent) {}
    bool ReplaceResource(MapResourceUse_t use, CResourceName& name) override;
    bool IncludesGeneratedContent() const override { return m_bIncludesGeneratedContent; }
    const std::vector<Resource>& GetResources() const { return m_Resources; }

private:
    const bool m_bIncludesGeneratedContent;
    std::vector<Resource> m_Resources;
    std::unordered_map<uint64_t, size_t> m_Indexes; // by the names' ids
};

class CMapResourceReplacementTable final : public IMapResourceReplacementTable {
public:
    void AddReplacement(TextView from, TextView to); // the first one for a resource holds
    bool IsEmpty() const { return m_Replacements.empty(); }
    bool ReplaceResource(MapResourceUse_t use, CResourceName& name) override;

private:
    std::unordered_map<uint64_t, CResourceName> m_Replacements; // by the old names' ids
};

// For ProcessResources of nodes: a name that stands in a text. True when the text has changed.
bool ProcessResourceText(IMapResourceReplacementTable& table, MapResourceUse_t use, CUtlString& text);
// The same for a text that may say anything. Pictures, sounds and whatever else is no resource must follow their files,
// too, but the map doesn't need them.
bool ProcessTextOfAnyKind(IMapResourceReplacementTable& table, MapResourceUse_t use, CUtlString& text);
// Where the name of a file stands in a text: behind "ref://", and before the "_c" of compiled files, or a colon and a
// part of the file.
struct NameInText_t {
    size_t begin, end;
};
NameInText_t FindNameInText(std::string_view text);
// For nodes that show parts of another map: lists what these use, and all below them, but changes nothing there.
void ListShownResources(IMapResourceReplacementTable& table, CMapNode& shown);
