/*
 * Turns the tree of loaded files into the flat list that the window shows, and later adds to it
 * the files outside the operation that refer to renamed ones. ListFilesToRename searches breadth
 * first for the places where files are referred to, lays them out depth first as lines, links
 * duplicates to the line that counts, and then takes over typed names from the list before.
 * Operations aren't kept in the lines but in the handlers, so a new filter changes the loaded
 * files themselves. AddReferringFiles comes after that, once destinations have been filled in,
 * because it judges by them which files are renamed.
 */
#include "shiftwell/rename/renamelist.h"

#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "shiftwell/runs/destination.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <map>
#include <set>

// Case is ignored, so a file going from Rock.vmt to rock.vmt in the same folder hasn't moved.
// Until destinations are worked out, destinationPath equals sourcePath and the answer is false
// even for FileOp::Move.
bool AssetFileToRename_t::IsMoved() const {
    return Counts() && GetOperation() == FileOp::Move && K_stricmp_fast(sourcePath, destinationPath) != 0;
}

// A file that goes elsewhere but keeps its asset name is moved and not renamed: references by that
// name still fit, so AddReferringFiles looks for nobody on its account.
bool AssetFileToRename_t::IsRenamed() const {
    return IsMoved() && !IsSameAssetName(handler->m_sFileName, destinationName);
}

// --- What a file leads to ---

static std::vector<CCopyRename_Base*> GetFilesBelow(const CCopyRename_Base& handler) {
    // Kept in a variable because begin() and end() must come from one and the same vector.
    const CUtlVector<CCopyRename_Base*> children = handler.GetDirectChildren();
    std::vector<CCopyRename_Base*> all(children.begin(), children.end());
    for (CCopyRename_Base* file : handler.GetDirectAdditionalFiles()) {
        // One that was chosen by itself has another handler, and must not go twice.
        CCopyRename_Base* chosen = file->m_Handlers.FindHandler(file->m_sFileName);
        all.push_back(chosen ? chosen : file);
    }
    return all;
}

// The vector is result and queue at once: the loop goes by index because files are appended while
// it runs. The visited set lets each file in once, which also ends the search when files refer to
// each other in a circle.
std::vector<CCopyRename_Base*> CollectFiles(CCopyRename_Base& root) {
    std::vector<CCopyRename_Base*> files{&root};
    HandlerVisitSet visited{&root};
    for (size_t i = 0; i < files.size(); ++i)
        for (CCopyRename_Base* file : GetFilesBelow(*files[i]))
            if (visited.insert(file).second) files.push_back(file);
    return files;
}

// Works upwards from the matches rather than downwards from each file. The first loop notes who
// refers to whom, then every match passes its mark on to its parents. If a model leads to a
// material and that to a matching texture, all three are found, while a second texture of the
// material is not.
HandlerVisitSet FindFilesBelowFilter(CCopyRename_Base& root, const NameFilter& filter) {
    const std::vector<CCopyRename_Base*> files = CollectFiles(root);
    if (filter.IsEmpty()) return {files.begin(), files.end()};

    std::unordered_map<const CCopyRename_Base*, std::vector<const CCopyRename_Base*>> parents;
    std::vector<const CCopyRename_Base*> open;
    for (const CCopyRename_Base* file : files) {
        for (const CCopyRename_Base* child : GetFilesBelow(*file)) parents[child].push_back(file);
        if (filter.Matches(file->m_sFileName)) open.push_back(file);
    }
    // Being in this set means having been queued already, so shared parents and circles are gone
    // through once.
    HandlerVisitSet found(open.begin(), open.end());
    while (!open.empty()) {
        const CCopyRename_Base* file = open.back();
        open.pop_back();
        for (const CCopyRename_Base* parent : parents[file])
            if (found.insert(parent).second) open.push_back(parent);
    }
    return found;
}

// --- Names ---

// Loading has found it. To ask the file system for thousands of files would be felt at every key.
static CUtlString GetSourcePath(const CCopyRename_Base& file) {
    return file.m_sContentPath.empty() ? FindContentPath(file.m_sFileName) : file.m_sContentPath;
}

// Only the last underscore of the base name counts: "rock_a_color" gives "_color". An underscore
// at the very start or end makes no suffix, so "_rock" and "rock_" both give "".
std::string GetNameSuffix(TextView fileName) {
    const std::string base = K_FileBase(fileName);
    const size_t begin = base.rfind('_');
    return begin == base.npos || begin == 0 || begin + 1 == base.size() ? "" : base.substr(begin);
}

namespace {

// Makes the ends by which files of one kind are told apart: "_color", "_a_color", "_b_color".
class GeneratedNames {
public:
    explicit GeneratedNames(TextView rootName) : m_sRootSuffix(GetNameSuffix(rootName)) {}

    // Answers differ for files of the same extension, and depend on the order of the calls. With
    // three textures ending in "_color", the calls give "_color", "_a_color" and "_b_color".
    std::string Next(TextView fileName) {
        const std::string extension = GetFileExtension(fileName);
        std::string suffix = GetNameSuffix(fileName);
        // The root's own suffix says nothing about the kind of file, so with the root "hero_body"
        // a file "hero_body" gets an empty piece if it is the first of its extension.
        if (suffix == m_sRootSuffix) suffix.clear();
        std::string piece;
        // Counting by suffix alone isn't enough. The second file without a suffix gets "_a", and
        // so would the first one whose suffix is "_a"; that one finds the piece used, counts on
        // and gets "_a_a".
        do piece = Letters(m_Counts[{extension, suffix}]++) + suffix;
        while (!m_Used.emplace(extension, piece).second);
        return piece;
    }

private:
    // 0 gives nothing, 1 to 25 give "_a" to "_y", and from 26 on numbers follow: 26 gives "_a1",
    // 27 gives "_a2".
    static std::string Letters(int number) {
        if (number == 0) return "";
        return number < 26 ? std::string{'_', char('a' + number - 1)} : "_a" + std::to_string(number - 25);
    }

    const std::string m_sRootSuffix;
    std::map<std::pair<std::string, std::string>, int> m_Counts; // by extension and suffix
    std::set<std::pair<std::string, std::string>> m_Used;        // extension and piece
};

// Compares up to the first dot of the common name. "models/hero/hero_body.mdl" and
// "models/hero/hero_head.mdl" leave "models/hero/hero_". Compared with itself, a name just loses
// its extension. A common start of three characters or fewer is ignored and the name stays as it
// was, as with "models/" and "materials/", which share only "m".
void ShortenToCommonStart(CUtlString& common, const CUtlString& name) {
    const size_t end = std::min({common.find('.'), common.size(), name.size()});
    const size_t length = std::mismatch(common.begin(), common.begin() + end, name.begin()).first - common.begin();
    if (length > 3) common.resize(length); // the files of a model lie below materials/ too
}

// --- Lines ---

// A place where a file is referred to. The places are found level by level, so that the first one of a file counts.
struct Place {
    CCopyRename_Base* handler;
    int parent, depth;
    bool isMatch; // the file or one above it passes the filter
    int firstChild = 0, childCount = 0;
    int collapsed = 0; // the line stands for so many duplicates
    int line = -1;
};

// Good for one Build, which moves the list out. It holds references to the root and the options,
// so both must outlive it.
class ListBuilder {
public:
    ListBuilder(CCopyRename_Base& root, const RenameListOptions& options, const RenameList& before)
        : m_Root(root), m_Options(options), m_BelowFilter(FindFilesBelowFilter(root, options.filter)) {
        // A new filter starts from the operations as they were before the old one, so the handlers
        // get them back before anything is listed. While the filter stands, the record is only
        // carried on, or the next filter couldn't restore them.
        if (options.isFilterNew)
            for (const auto& [file, operation] : before.unfiltered) file->m_nFileAction = operation;
        else
            m_List.unfiltered = before.unfiltered;
    }

    // The steps build on each other: lines need the places with their children, links need the
    // line number of every counting place, and names go only to lines already known not to be
    // duplicates.
    RenameList Build() {
        FindPlaces();
        m_List.lines.reserve(m_Places.size());
        for (int i = 0; i < m_nChosen; ++i) AddLines(i);
        LinkDuplicates();
        AddNames();
        return std::move(m_List);
    }

private:
    void FindPlaces() {
        // A placeholder root only holds the chosen files together and gets no line itself.
        if (m_Root.IsPlaceholder())
            for (CCopyRename_Base* file : m_Root.GetDirectChildren()) AddPlace(file, -1);
        else
            AddPlace(&m_Root, -1);
        m_nChosen = int(m_Places.size());

        // m_Places grows in this loop and may move in memory, so places are reached by index.
        // Going through it as a queue means that the first place of a file is also its least deep
        // one.
        for (int i = 0; i < int(m_Places.size()); ++i) {
            CCopyRename_Base* file = m_Places[i].handler;
            // A file met again gets no children here. They stand below its counting place, and
            // circles of references end at this point.
            if (!m_CountingPlaces.emplace(file, i).second) continue;
            // Must come before the test for Keep, since the filter may turn a Keep into a Copy,
            // whose children are then wanted.
            if (m_Options.isFilterNew) ApplyNewFilter(*file, m_Places[i].isMatch);
            // Nothing is listed below a file with Keep. Untouched is different: the search goes on
            // below it.
            if (file->GetFileAction() == FileOp::Keep) continue;
            const int first = int(m_Places.size());
            for (CCopyRename_Base* child : GetFilesBelow(*file)) AddPlace(child, i);
            m_Places[i].firstChild = first;
            m_Places[i].childCount = int(m_Places.size()) - first;
        }
    }

    void AddPlace(CCopyRename_Base* file, int parent) {
        const bool isMatch = m_Options.filter.Matches(file->m_sFileName) || (parent >= 0 && m_Places[parent].isMatch);
        // Chosen files are listed whatever the filter says. Another file is left out when neither
        // it nor a file above it on this path passes, and it leads to none that does.
        if (parent >= 0 && !isMatch && !m_BelowFilter.contains(file)) return;
        m_Places.push_back({file, parent, parent < 0 ? 0 : m_Places[parent].depth + 1, isMatch});
    }

    // Files that pass take part: Copy, Move and Delete stay, anything else becomes Copy. Files
    // that merely lead to a match become Untouched. If only rock.vmt passes, the model above it is
    // Untouched, rock.vmt is copied, and a texture below it keeps its operation, as isMatch comes
    // down from rock.vmt.
    void ApplyNewFilter(CCopyRename_Base& file, bool isMatch) {
        if (m_Options.filter.IsEmpty()) return;
        const FileOp old = file.GetFileAction();
        FileOp operation = old;
        if (!m_Options.filter.Matches(file.m_sFileName)) {
            if (!isMatch && m_BelowFilter.contains(&file)) operation = FileOp::Untouched;
        } else if (old != FileOp::Copy && old != FileOp::Move && old != FileOp::Delete) {
            operation = FileOp::Copy;
        }
        if (operation == old) return;
        file.m_nFileAction = operation;
        // Only real changes are noted, and each file comes here once, at its counting place, so
        // this is the operation from before the filter.
        m_List.unfiltered[&file] = old;
    }

    bool IsDuplicate(int place) const { return m_CountingPlaces.at(m_Places[place].handler) != place; }

    // Each file before what it refers to. Long chains of references would overflow the stack of a recursion.
    void AddLines(int chosen) {
        std::vector<int> open{chosen};
        while (!open.empty()) {
            const int place = open.back();
            open.pop_back();
            AddLine(place);
            const Place& parent = m_Places[place];
            std::vector<int> children;
            int duplicates = 0;
            // When collapsing, the first duplicate is kept and the others are only counted.
            // Children A, B, C, D, of which B and D are duplicates, leave A, B, C, and B becomes
            // the line "2 Duplicate Children". A single duplicate keeps its ordinary line.
            for (int child = parent.firstChild; child < parent.firstChild + parent.childCount; ++child)
                if (!IsDuplicate(child) || !m_Options.collapseDuplicates || ++duplicates == 1)
                    children.push_back(child);
            if (duplicates > 1)
                for (int child : children)
                    if (IsDuplicate(child)) m_Places[child].collapsed = duplicates;
            // Pushed in reverse, so that the first child is taken from the stack first and its
            // whole branch is listed before the second child.
            open.insert(open.end(), children.rbegin(), children.rend());
        }
    }

    void AddLine(int index) {
        Place& place = m_Places[index];
        place.line = m_List.lines.Count();
        AssetFileToRename_t& line = m_List.lines.emplace_back();
        line.countingLine = place.line;
        line.depth = place.depth;
        // Such a line has no handler, so it never counts and LinkDuplicates passes it over.
        if (place.collapsed) {
            line.heading = CUtlString::CreateFormatted("%d Duplicate Children", place.collapsed);
            return;
        }
        line.handler = place.handler;
        line.isDuplicate = IsDuplicate(index);
        line.isBelowFilter = place.isMatch || m_BelowFilter.contains(place.handler);
        // The parent's line number is known by now, because AddLines adds each file before its
        // children.
        if (place.parent >= 0 && place.handler->BelongsTo(*m_Places[place.parent].handler))
            line.ownerLine = m_Places[place.parent].line;
    }

    void LinkDuplicates() {
        int groups = 0;
        for (AssetFileToRename_t& line : m_List.lines) {
            if (!line.isDuplicate) continue;
            // A counting place always has a line, since collapsing drops only duplicates, and
            // these have no children.
            line.countingLine = m_Places[m_CountingPlaces.at(line.handler)].line;
            int& group = m_List.lines[line.countingLine].duplicateGroup;
            // Groups are numbered from 1 as the first duplicate of a file turns up. A file whose
            // duplicates were all collapsed keeps 0.
            if (group == 0) group = ++groups;
            line.duplicateGroup = group;
            // Others may name a mip image, too. It still goes where its image goes.
            if (line.ownerLine >= 0) m_List.lines[line.countingLine].ownerLine = line.ownerLine;
        }
        for (AssetFileToRename_t& line : m_List.lines)
            if (line.ownerLine >= 0) line.ownerLine = m_List.lines[line.ownerLine].countingLine;
    }

    void AddNames() {
        const CUtlString& firstName = m_List.lines.empty() ? m_Root.m_sFileName : m_List.lines[0].handler->m_sFileName;
        // Starts as the whole name of the first line, a chosen file that always has a handler, and
        // is then shortened by the files of the two upper levels that aren't kept. Without lines
        // the root's name stands in.
        m_List.commonName = firstName;
        GeneratedNames names(firstName);
        for (AssetFileToRename_t& line : m_List.lines) {
            if (!line.Counts()) continue;
            line.generatedNamePiece = names.Next(line.handler->m_sFileName);
            line.destinationPath = line.sourcePath = GetSourcePath(*line.handler);
            if (line.depth < 2 && line.GetOperation() != FileOp::Keep)
                ShortenToCommonStart(m_List.commonName, line.handler->m_sFileName);
        }
    }

    CCopyRename_Base& m_Root;
    const RenameListOptions& m_Options;
    const HandlerVisitSet m_BelowFilter;
    std::vector<Place> m_Places;
    std::unordered_map<const CCopyRename_Base*, int> m_CountingPlaces;
    int m_nChosen = 0;
    RenameList m_List;
};

// The lines of the list before have the last word: a typed name there is stored, and one no longer
// typed is forgotten. Files that had no line, hidden by the filter, keep their stored name and get
// it back when they are listed again.
void TakeTypedNames(RenameList& list, const RenameList& before) {
    list.typedNames = before.typedNames;
    for (const AssetFileToRename_t& line : before.lines) {
        if (!line.Counts()) continue;
        if (line.isNameTyped)
            list.typedNames[line.handler] = line.destinationName;
        else
            list.typedNames.erase(line.handler);
    }
    if (list.typedNames.empty()) return;
    for (AssetFileToRename_t& line : list.lines)
        if (auto found = list.typedNames.find(line.handler); line.Counts() && found != list.typedNames.end()) {
            line.isNameTyped = true;
            line.destinationName = found->second;
        }
}

} // namespace

// Works on the handlers below the root as well as on the list, as a new filter changes their
// operations. Files outside the operation are not carried over from the list before;
// AddReferringFiles has to be called again for them.
RenameList ListFilesToRename(CCopyRename_Base& root, const RenameListOptions& options, const RenameList& before) {
    RenameList list = ListBuilder(root, options, before).Build();
    TakeTypedNames(list, before);
    return list;
}

// --- Files outside the operation ---

// A file follows the moves by itself when it moves too or is edited. The original of a copy stays, and refers to the
// old names. What is overwritten refers to nothing any more: the copies of a run that was stopped still name the old
// places, and must not be in the way when it is repeated.
static CUtlVector<CCopyRename_Base*> FindReferringFiles(const RenameList& list) {
    // These sets must be complete before anyone is judged, because a file that refers to a renamed
    // one may stand anywhere in the list.
    HandlerVisitSet rewritten;
    std::unordered_set<std::string> overwritten; // paths in lower case
    for (const AssetFileToRename_t& line : list.lines) {
        if (!line.Counts()) continue;
        const FileOp operation = line.GetOperation();
        if (operation == FileOp::Move || operation == FileOp::Edit) rewritten.insert(line.handler);
        if (operation == FileOp::Move || operation == FileOp::Copy) overwritten.insert(LowerText(line.destinationPath));
    }
    HandlerList referring;
    HandlerVisitSet renamed;
    for (const AssetFileToRename_t& line : list.lines) {
        if (!line.IsRenamed() || line.handler->IsContentFileMissing()) continue;
        renamed.insert(line.handler);
        for (CCopyRename_Base* parent : GetFollowers(*line.handler))
            if (!line.handler->BelongsTo(*parent) && !rewritten.contains(parent) &&
                !overwritten.contains(LowerText(parent->m_sContentPath)))
                referring.Add(parent);
    }
    // Adds the models that view a scene's materials when one of these is renamed. It looks in the
    // renamed set, so it can run only after the loop above has filled it.
    const auto addViewers = [&](const CCopyRename_Base* scene) {
        const bool isRenamed = std::ranges::any_of(
            scene->GetDirectChildren(), [&](const CCopyRename_Base* material) { return renamed.contains(material); });
        for (CCopyRename_Base* model : isRenamed ? scene->GetViewersOfMaterials() : CUtlVector<CCopyRename_Base*>())
            if (!rewritten.contains(model)) referring.Add(model);
    };
    // By index, because viewers are added to the same list and are then examined in turn.
    for (int i = 0; i < referring.Count(); ++i) addViewers(referring[i]); // grows meanwhile
    // Moved and edited files are not in the referring list, yet their viewers may be concerned, so
    // they are asked separately.
    for (const AssetFileToRename_t& line : list.lines)
        if (rewritten.contains(line.handler)) addViewers(line.handler);
    return {referring.begin(), referring.end()};
}

// Needs a list without such lines yet: the new context replaces the one that holds the handlers of
// earlier ones. With nobody to list, the heading is left out too.
int AddReferringFiles(RenameList& list) {
    const CUtlVector<CCopyRename_Base*> referring = FindReferringFiles(list);
    if (referring.empty()) return 0;

    std::unordered_map<std::string, int> movedLines;
    HandlerVisitSet listed;
    int groups = 0;
    for (int i = 0; i < list.lines.Count(); ++i) {
        // New groups continue after the highest number in use, so they can't run into those of
        // LinkDuplicates.
        groups = std::max(groups, list.lines[i].duplicateGroup);
        if (list.lines[i].handler) listed.insert(list.lines[i].handler);
        // Only counting lines can be renamed, so each name leads to the line that duplicates must
        // point to.
        if (list.lines[i].IsRenamed()) movedLines[list.lines[i].handler->m_sFileName] = i;
    }
    AssetFileToRename_t heading;
    heading.heading = "[THE FOLLOWING FILES CONTAIN REFERENCES TO MOVED FILE(S) ABOVE.]";
    heading.countingLine = list.lines.Count();
    list.lines.push_back(heading);

    // A file may be in the list already, as the original of a copy, and needs an operation of its own here.
    list.referringFiles = std::make_unique<CCopyRename_LoadContext>("");
    const auto addLine = [&](CCopyRename_Base* handler, int depth) -> AssetFileToRename_t& {
        AssetFileToRename_t line;
        line.handler = handler;
        line.depth = depth;
        line.isReference = line.isBelowFilter = true;
        line.countingLine = list.lines.Count();
        list.lines.push_back(line);
        return list.lines.back();
    };
    for (const CCopyRename_Base* original : referring) {
        CCopyRename_Base* handler = list.referringFiles->CloneHandler(*original);
        HandlerVisitSet followed;
        const bool isHidden = IsNameOfHiddenFile(original->m_sFileName);
        // For a hidden file, only those listed children are followed for which FindsNamesake says
        // no; for other files, every listed child stays.
        for (const CCopyRename_Base* child : isHidden ? original->GetDirectChildren() : CUtlVector<CCopyRename_Base*>())
            if (listed.contains(child) && !FindsNamesake(original->m_sFileName, *child)) followed.insert(child);
        handler->PruneToMovedChildren(isHidden ? followed : listed);
        AssetFileToRename_t& line = addLine(handler, 0);
        // Source and destination are the same: the file stays in its place, and only what it
        // refers to changes.
        line.sourcePath = line.destinationPath = GetSourcePath(*handler);
        for (CCopyRename_Base* child : GetFilesBelow(*handler))
            if (auto moved = movedLines.find(child->m_sFileName); moved != movedLines.end()) {
                int& group = list.lines[moved->second].duplicateGroup;
                // A renamed file that had a single line until now gets a second one here, and so
                // needs a group. If 2 was the highest, both lines get 3.
                if (group == 0) group = ++groups;
                AssetFileToRename_t& reference = addLine(child, 1);
                reference.isDuplicate = true;
                reference.countingLine = moved->second;
                // Read again through the index, because addLine may have moved the lines in
                // memory, and the reference taken above would point to the old place.
                reference.duplicateGroup = list.lines[moved->second].duplicateGroup;
            }
    }
    return referring.Count();
}
