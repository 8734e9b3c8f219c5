// What idle characters do: a block of named entries, each with the same nine keys.

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "morv0/logging.h"

// One key of an entry, shared by the reader and the writer, so that both agree on names, types and
// defaults.
struct EntryKey {
    const char* name;
    const char* defaultText; // null: a number
    // Whether the writer keeps a key whose text is empty. It makes no difference for numbers,
    // whose text is never empty.
    bool isWrittenEmpty = true;
};
// The order here is the order in which the writer puts the keys of an entry.
static constexpr EntryKey kKeys[] = {
    {"busy_anim", "", false},
    {"entry_anim", "", false},
    {"exit_anim", "", false},
    {"busy_sequence", "", false},
    {"entry_sequence", "", false},
    {"exit_sequence", "", false},
    {"min_time", nullptr},
    {"max_time", nullptr},
    {"interrupts", "BA_INT_NONE"},
};

// Makes a root with one child per inner block of the file's top block. The name of the top block
// isn't kept, and keys that aren't in this table are ignored.
CDmElement* ReadActBusy(const ImportSource& source) {
    KeyValues block("");
    // Null only when the text can't be parsed. A file without a top block leaves the block empty
    // and gives a root without entries.
    if (!ReadTopBlock(source, &block)) return nullptr;
    CDmElement* root = CreateElement(source.file, "DmElement", "ActBusyList");
    root->SetValue("editorType", "actBusyList");
    ElementArray children(root, "children", true);
    for (const KeyValues& key : block.SubKeys()) {
        // Loose keys beside the entries have no place in the list.
        if (!key.IsBlock()) continue;
        CDmElement* entry = CreateElement(source.file, "DmElement", key.GetName());
        entry->SetValue("editorType", "actBusy");
        // Each entry gets all nine attributes, whether or not the file has the keys. A missing
        // "interrupts" becomes "BA_INT_NONE", and missing animations become empty texts.
        for (const auto& [name, defaultText, _] : kKeys)
            if (defaultText)
                entry->SetValue(name, key.GetString(name, defaultText));
            else
                entry->SetValue(name, key.GetFloat(name));
        children.AddToTail(entry->GetHandle());
    }
    return root;
}

// Writes the explanation and then one block per child. It replaces what the text held, except when
// the root has no list of entries: then the text stays untouched.
bool WriteActBusy(const CDmElement& root, std::string* text) {
    static constexpr const char* kExplanation =
        "// \"act busy name\"\t\tThis is the name that a mapmaker must specify in the hint node.\n"
        "// {\n"
        "// \t\"busy_anim\"\t\t\t\"Activity Name\".\n"
        "// \t\"entry_anim\"\t\t\"Activity Name\"\n"
        "// \t\"exit_anim\"\t\t\t\"Activity Name\"\n"
        "// \t\"busy_sequence\"\t\t\"Sequence Name\". If specified, this is used over the activity name. Specify it in "
        "the hint node.\n"
        "// \t\"entry_sequence\"\t\"Sequence Name\". If specified, this is used over the entry anim.\n"
        "// \t\"exit_sequence\"\t\t\"Sequence Name\". If specified, this is used over the exit anim.\n"
        "// \t\"min_time\"\t\t\t\"Minimum time to spend in this busy anim\"\n"
        "// \t\"max_time\"\t\t\t\"Maximum time to spend in this busy anim\"\t0 = only stop when interrupted by "
        "external event\n"
        "// \t\"interrupts\"\t\tOne of:\n"
        "// \t\t\t\t\t\t\"BA_INT_NONE\"\t\tbreak out only when time runs out. No external influence will break me "
        "out.\n"
        "// \t\t\t\t\t\t\"BA_INT_DANGER\"\t\tbreak out of this anim only if threatened\n"
        "// \t\t\t\t\t\t\"BA_INT_PLAYER\"\t\tbreak out of this anim if I can see the player, or I'm threatened\n"
        "// \t\t\t\t\t\t\"BA_INT_AMBUSH\"\t\tsomeone please define this - I have no idea what it does\n"
        "// \t\t\t\t\t\t\"BA_INT_COMBAT\"\t\tbreak out of this anim if combat occurs in my line of sight (bullet hits, "
        "grenades, etc), -OR- the max time is reached\n"
        "// }\n"
        "//\n";
    if (!root.HasAttribute("children", DmAttributeType_t::ElementArray)) {
        Warning("\"%s\" has no list of entries to write\n", root.GetName());
        return false;
    }
    KeyValues block("ActBusy.txt");
    for (const CDmElement* child : GetElements(&root, "children")) {
        // Adds a new block each time, so two children of the same name stay two entries.
        KeyValues& entry = *block.AddSubKey(KeyValues(child->GetName()));
        for (const auto& [name, defaultText, isWrittenEmpty] : kKeys) {
            // An attribute that is missing or of another type is left out, and reading the file
            // back then gives its default.
            if (!child->HasAttribute(name, defaultText ? DmAttributeType_t::String : DmAttributeType_t::Float))
                continue;
            // Numbers are written with ten decimals: 2.5 becomes "2.5000000000".
            const std::string value = defaultText ? GetText(*child, name)
                                                  : CUtlString::CreateFormatted("%.10f", child->GetValue<float>(name));
            // An animation or sequence without text can be left out, since it reads back as empty
            // anyway. An empty "interrupts" has to be written, or it would come back as
            // "BA_INT_NONE".
            if (!value.empty() || isWrittenEmpty) entry.AddSubKey(KeyValues(name, KeyValues::TYPE_STRING, value));
        }
    }
    *text = kExplanation;
    // Appends to the text, which keeps the explanation in front.
    return SaveKeyValues(block, text);
}
