/*
 * Finds out where the content of one file lies and which other files it refers to. ResolveFileName
 * comes first and sets the state to Resolved when there is something to read; ListReferences then
 * runs the handler's own FixupReferences with a request that only lists. AddChildReference and
 * AddAdditionalFileReference turn names into handlers of the shared map, and GetChildren follows
 * them as far as the kind's data says. Several threads may work on one handler, so the two lists
 * are guarded by m_Mutex, and the link, the action and the reference kind are atomic.
 */
#include "copyrename/handler.h"

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "copyrename/visitor.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

// Handlers and kind of the origin must be set, since both are dereferenced here. The name is
// normalized so that BelongsTo can compare names directly.
CCopyRename_Base::CCopyRename_Base(const HandlerOrigin_t& origin)
    : m_sFileName(NormalizeFileName(origin.name)), m_Kind(*origin.kind), m_Handlers(*origin.handlers) {}

// The handler owns its link. It is a raw pointer because SetLink has to exchange it atomically.
CCopyRename_Base::~CCopyRename_Base() { delete m_pLink.load(); }

// --- The file ---

void CCopyRename_Base::ResolveFileName() {
    // A handler that is past resolving keeps its path and state, so a late call can't set back a
    // listing.
    if (m_nState > ECopyRenameState::Resolving) return;
    m_sContentPath.clear();
    m_sModName = "<unknown>";
    ECopyRenameState state = ECopyRenameState::Complete;

    // The state starts as Complete, which means nothing to list, and becomes Resolved only with a
    // content path. An asset without one keeps its mod name but is not read.
    if (const IAsset* asset = g_pAssetSystem->FindAsset(m_sFileName.c_str())) {
        int mod = -1;
        m_sModName = asset->GetModIndex(&mod) ? g_pAssetSystem->GetModName(mod) : "";
        m_sContentPath = asset->GetFilePath(true);
        if (!m_sContentPath.empty()) state = ECopyRenameState::Resolved;
    } else if (std::optional<ModPath_t> mod = FindModInWorkspace(m_sFileName);
               mod && g_pFullFileSystem->FileExists(m_sFileName.c_str())) {
        // Only files of the mods: a scene may name any file of the machine, and those are not ours to copy or move.
        m_sContentPath = m_sFileName;
        m_sModName = mod->mod;
        // An additional file takes its name within the mod and stays Complete, since it is copied
        // without being searched for references.
        if (IsAdditionalFile())
            m_sFileName = mod->rest;
        else // hidden by another one
            state = ECopyRenameState::Resolved;
    } else {
        // Neither an asset nor a file found in a mod. Its time is noted, but without a content
        // path it isn't listed.
        m_nFileTime = g_pFullFileSystem->GetFileTime(m_sFileName.c_str(), "CONTENT");
    }
    // Unsaved content can be listed even when no path was found above.
    m_nState = m_Handlers.FindUnsavedContent(m_sFileName) ? ECopyRenameState::Resolved : state;
}

bool CCopyRename_Base::IsContentFileMissing() const {
    if (!m_sContentPath.empty()) return false;
    // An empty path may be out of date, so the asset system is asked again before the file counts
    // as missing.
    const IAsset* asset = g_pAssetSystem->FindAsset(m_sFileName.c_str());
    return !asset || !*asset->GetFilePath(true);
}

// --- Loading ---

bool CCopyRename_Base::Load() {
    ListReferences();
    return !m_bListingFailed;
}

// Fills the list of children anew. Source and destination are the same in the request, so the walk
// that otherwise rewrites the file just meets its references. Runs only from Resolved or Queued;
// in other states the call does nothing.
void CCopyRename_Base::ListReferences() {
    if (m_nState != ECopyRenameState::Resolved && m_nState != ECopyRenameState::Queued) return;
    m_nState = ECopyRenameState::Listing;
    m_nFileTime = g_pFullFileSystem->GetFileTime(m_sContentPath.c_str()); // before it is read
    m_nContentChange = CAssetsCache::GetContentChange();
    m_MissedFiles.clear();
    HandlerList known;
    {
        // The old children are set aside in case the listing fails. The lock must be released
        // before the walk, because AddChild takes it too.
        std::lock_guard lock(m_Mutex);
        std::swap(known, m_Children);
    }
    CopyRenameRequest_t request;
    request.bListOnly = true;
    CopyRenameFileEntry_t file;
    file.sourceName = file.destinationName = m_sFileName;
    file.sourcePath = file.destinationPath = m_sContentPath;
    file.handler = this;
    CBufferString report;
    CReferenceVisitor visit(*this, request, file, report);
    // After a worker has failed.
    const bool isHopeless = m_bListingFailed && !m_Kind.hasDocument;
    // Comes after the swap, or the linked files would be set aside with the old children.
    AddLinkedFiles();
    // After a failure, a kind without a document isn't parsed again but goes straight to guessing.
    m_bListingFailed = isHopeless || !FixupReferences(visit);
    if (m_bListingFailed) {
        {
            // Keeps the old children and adds what was found before the failure: old {a, b} and
            // new {c} become a, b, c. So a file that is broken for the moment loses no known
            // reference.
            std::lock_guard lock(m_Mutex);
            std::swap(known, m_Children);
            for (CCopyRename_Base* child : known) m_Children.Add(child);
        }
        // On a worker the state is not moved on to Listed. It has to be Queued or Resolved again
        // before another call gets past the first check.
        if (!ThreadInMainThread()) return; // which tries it once more
        GuessReferences();
    }
    m_bMainThreadLoadPending = false;
    // A state that has become Complete during the listing is kept.
    if (m_nState != ECopyRenameState::Complete) m_nState = ECopyRenameState::Listed;
}

// A file that can't be read now still refers to what it did, and to the assets whose names stand in it. Moving or
// deleting these would break it.
void CCopyRename_Base::GuessReferences() {
    for (const CUtlString& name : GetAssetsCache().GetReferences(m_sFileName))
        AddChildReference(name, EReferenceKind::Required);
    CUtlBuffer file;
    // What a scene names is for the models to follow.
    if (IsDCCFile() || !g_pFullFileSystem->ReadFile(m_sContentPath.c_str(), nullptr, file)) return;
    // Takes a name only if it is that of an asset, and tells whether it was, so that the caller
    // can try another reading of the same text.
    const auto add = [&](std::string_view name) {
        const IAsset* asset = g_pAssetSystem->FindAsset(NormalizeFileName(name).c_str());
        if (asset) AddChildReference(asset->GetName(), EReferenceKind::Required);
        return asset != nullptr;
    };
    FindFileNames(file.View(), [&](std::string_view name) {
        // A name without a leading separator is tried as it stands, then beside this file.
        // Otherwise leading folders are dropped one by one: "/work/mod/models/a.kmdl",
        // "/mod/models/a.kmdl", "/models/a.kmdl", "/a.kmdl". The last round leaves an empty name,
        // which means no asset was found.
        if (!IsPathSeparator(name.front())) return add(name) || add(ComposeFileName(GetNameFolder(m_sFileName), name));
        // Behind "c:" or "ref:" some of its folders may be those of the asset.
        while (!name.empty() && !add(name)) name.remove_prefix(std::min(name.find_first_of("/\\", 1), name.size()));
        return !name.empty();
    });
}

// --- References ---

CUtlVector<CCopyRename_Base*> CCopyRename_Base::GetDirectChildren() const {
    // Gives a copy, so that callers can walk it without the lock while a worker adds children.
    std::lock_guard lock(m_Mutex);
    return {m_Children.begin(), m_Children.end()};
}

CUtlVector<CCopyRename_Base*> CCopyRename_Base::GetDirectAdditionalFiles() const {
    std::lock_guard lock(m_Mutex);
    return {m_AdditionalFiles.begin(), m_AdditionalFiles.end()};
}

HandlerList CCopyRename_Base::GetChildren() {
    HandlerList children;
    HandlerVisitSet visited;
    CollectChildren(children, visited);
    return children;
}

HandlerList CCopyRename_Base::GetAdditionalFiles() {
    HandlerList files;
    HandlerVisitSet visited;
    CollectAdditionalFiles(files, visited);
    return files;
}

void CCopyRename_Base::CollectChildren(HandlerList& out, HandlerVisitSet& visited) {
    // A handler is expanded once per collection. This ends loops, and saves work when two parents
    // lead to the same child.
    if (!visited.insert(this).second) return;
    for (CCopyRename_Base* child : GetDirectChildren()) {
        out.Add(child);
        // Linked files are the child's own children, and BelongsTo sorts them out from its other
        // references.
        if (m_Kind.withLinkedFiles && child->m_bHasLinkedFiles)
            for (CCopyRename_Base* file : child->GetDirectChildren())
                if (file->BelongsTo(*child)) out.Add(file);
        // Each level goes by its own kind. A model follows its prefab, whose materials are then
        // added too, but not the textures of these, because "kmat" isn't among what a prefab
        // follows.
        if (HasExtension(m_Kind.followedChildren, GetFileExtension(child->m_sFileName)))
            child->CollectChildren(out, visited);
    }
}

void CCopyRename_Base::CollectAdditionalFiles(HandlerList& out, HandlerVisitSet& visited) {
    if (!visited.insert(this).second) return;
    for (CCopyRename_Base* file : GetDirectAdditionalFiles()) out.Add(file);
}

void CCopyRename_Base::AddChild(CCopyRename_Base* child) {
    std::lock_guard lock(m_Mutex);
    m_Children.Add(child);
}

void CCopyRename_Base::AddAdditionalFile(CCopyRename_Base* file) {
    std::lock_guard lock(m_Mutex);
    m_AdditionalFiles.Add(file);
}

// Tells what to do with a newly found child. For a KMAT, "materials/default/default_normal.ktex"
// is kept because it contains the kept name part, whereas "materials/crate/wood.ktex" is copied.
FileOp CCopyRename_Base::GetDefaultAction(TextView childName) const {
    const bool isKept =
        HasExtension(m_Kind.keptChildren, GetFileExtension(childName)) ||
        (!m_Kind.keptNamePart.empty() && K_stristr_fast(childName, m_Kind.keptNamePart) != std::string::npos);
    return isKept ? FileOp::Keep : FileOp::Copy;
}

CCopyRename_Base* CCopyRename_Base::AddChildReference(TextView reference, EReferenceKind kind) {
    // Must outlive the `if`, because `reference` looks into this string afterwards.
    std::string resolved; // most references are names already
    if (reference.starts_with('.') || K_IsAbsolutePath(reference))
        reference = resolved = ToModRelativeName(ResolveRelativeReference(reference));
    // The smaller kind wins in the loop below: with 2 stored, a 1 replaces it, and a later 2
    // changes nothing. A failed exchange loads the current value into `old`, and the comparison is
    // made again.
    auto [child, isNew] = m_Handlers.GetOrCreateHandler(reference, this);
    // Several workers may come upon the file at once: whoever needs it decides, not who was last.
    for (EReferenceKind old = child->m_nReferenceKind; kind < old;)
        if (child->m_nReferenceKind.compare_exchange_weak(old, kind)) break;
    // A file that names itself doesn't become its own child; callers get null then.
    if (child == this) return nullptr;
    // The first file to name the child sets its action. Later ones must not overwrite what has
    // been chosen since.
    if (isNew) child->m_nFileAction = GetDefaultAction(child->m_sFileName);
    AddChild(child);
    return child;
}

void CCopyRename_Base::AddAdditionalFileReference(TextView reference) {
    // Drops at most two leading separators: "//scripts/a.lua" becomes "scripts/a.lua".
    for (int i = 0; i < 2 && !reference.empty() && IsPathSeparator(reference.front()); ++i) reference.remove_prefix(1);
    if (reference.empty()) return;
    std::string name(reference);
    // A plain name is looked up as it stands, then beside this file. When neither is there, the
    // first reading stays, and both are noted as missed.
    if (name[0] != '.' && !K_IsAbsolutePath(name) && !FindContentFile(name)) {
        const std::string sibling = NormalizeFileName(ComposeFileName(GetNameFolder(m_sFileName), name));
        if (FindContentFile(sibling)) name = sibling;
    }
    name = NormalizeFileName(ResolveRelativeReference(name));
    // Folders don't count here: a file that is called just like this one is left out even if it
    // lies elsewhere.
    if (K_UnqualifiedFileName(name) == K_UnqualifiedFileName(m_sFileName)) return;

    auto [file, isNew] = m_Handlers.FindOrCreateAdditional(name);
    if (isNew) file->m_nFileAction = FileOp::Copy;
    AddAdditionalFile(file);
}

bool CCopyRename_Base::FindContentFile(TextView name) {
    if (g_pFullFileSystem->FileExists(std::string(name).c_str(), "CONTENT") || m_Handlers.HasLeft(name)) return true;
    NoteMissedFile(name);
    return false;
}

const IAsset* CCopyRename_Base::FindAsset(TextView name) {
    const IAsset* asset = g_pAssetSystem->FindAsset(std::string(name).c_str());
    if (!asset) NoteMissedFile(name);
    return asset;
}

// Lookups that fail are remembered by hash, since a file that turns up under such a name could
// change what a reference means. ListReferences empties the set before each run.
void CCopyRename_Base::NoteMissedFile(TextView name) { m_MissedFiles.insert(HashFileName(name)); }

// Only references with a leading dot are searched for; others come back as they are. The place
// beside this file is tried first, then each folder upwards: for a file in "models/props" that
// folder, then "models". Without a hit the reference is returned unchanged, so the result may
// still be relative.
std::string CCopyRename_Base::ResolveRelativeReference(TextView reference) {
    if (!reference.starts_with('.')) return std::string(reference);
    std::string folder = GetNameFolder(m_sFileName);
    const std::string beside = NormalizeFileName(ComposeFileName(folder, reference));
    if (FindContentFile(beside)) return beside;

    const std::string name = NormalizeFileName(reference);
    for (; folder.size() >= 2; folder = GetFileFolder(folder)) {
        const std::string candidate = NormalizeFileName(ComposeFileName(folder, name));
        if (FindAsset(candidate)) return candidate;
    }
    return std::string(reference);
}

std::string CCopyRename_Base::ResolveDCCFilePath(TextView reference, CBufferString& report,
                                                 const CopyRenameRequest_t* request) {
    std::string path = FromScenePath(reference);
    FixupPathName(path, '/');
    // Inside the workspace the result is the name within its mod; further down it is a whole path.
    if (const std::optional<ModPath_t> mod = FindModInWorkspace(path)) return mod->rest;
    NoteMissedFile(path); // one in another mod would be meant first

    // A file that the request moves away counts as there.
    const auto exists = [&](const std::string& candidate) {
        if (g_pFullFileSystem->FileExists(candidate.c_str())) return true;
        const std::string name = NormalizeFileName(candidate);
        return request && std::ranges::any_of(request->entries, [&](const CopyRenameFileEntry_t& entry) {
                   return NormalizeFileName(entry.sourcePath) == name;
               });
    };
    // A native path may lead to another workspace on this machine.
    if (!reference.starts_with('/') && g_pFullFileSystem->FileExists(path.c_str())) return path;
    // Looks for the same file in the workspace of this one. If the path leads to "models/a.dmx" in
    // mod "addon" and this file is in mod "game", then "game/models/a.dmx" is tried below this
    // file's root, then "addon/models/a.dmx".
    const std::optional<ModPath_t> there = FindMod(path), here = FindMod(m_sContentPath);
    if (there && here)
        for (const std::string& mod : {here->mod, there->mod})
            if (std::string candidate = ComposeFileName(here->root, mod + '/' + there->rest); exists(candidate))
                return candidate;
    // A reference with a leading slash was passed over above, so that the workspace goes first;
    // here it is tried as it stands. If that fails too, the path is returned all the same, with a
    // warning in the report.
    if (g_pFullFileSystem->FileExists(path.c_str())) return path;
    report.Append(FormatHtml("<font color = yellow>&nbsp;&nbsp;WARNING: Missing DCC File %s<br></font>\n", path));
    return path;
}

// --- Files that belong to others ---

void CCopyRename_Base::SetLink(const LinkedFile_t& link) {
    auto own = std::make_unique<const LinkedFile_t>(link);
    const LinkedFile_t* none = nullptr;
    // The first link stays. A later one is freed with `own`, so a pointer that another thread has
    // loaded isn't deleted under it.
    if (m_pLink.compare_exchange_strong(none, own.get())) own.release();
}

bool CCopyRename_Base::BelongsTo(const CCopyRename_Base& owner) const {
    // Being linked isn't enough: the name that the link gives for this owner must be the file's
    // own name.
    return IsLinked() && owner.m_bHasLinkedFiles && GetLinkedFileName(owner.m_sFileName) == m_sFileName;
}

CUtlString CCopyRename_Base::GetLinkedFileName(TextView ownerName) const {
    const LinkedFile_t* link = m_pLink;
    return link ? link->GetNameFor(ownerName) : CUtlString(ownerName);
}

// Makes the name that the file gets with an owner of this name. For "tex/a.tga", the extension
// "txt" without a number gives "tex/a.txt", and number 3 gives "tex/a_mip3.tga". Slices take their
// number in the form of the owner's name.
CUtlString LinkedFile_t::GetNameFor(TextView ownerName) const {
    const std::string stem = StripExtension(ownerName);
    const std::string newExtension = extension.empty() ? GetFileExtension(ownerName) : std::string(extension);
    if (number < 0) return stem + '.' + newExtension;
    if (!isSlice) return stem + "_mip" + std::to_string(number) + '.' + newExtension;
    if (const std::optional<SliceName> slice = ParseFirstSliceName(ownerName))
        return slice->Format(number, newExtension);
    // The owner lost its number, and the slices must not all get its name: they keep the digits that they have.
    const std::string ownStem = StripExtension(name);
    // Counts the digits behind "_z": "smoke_z007" has 10 characters and "_z" at 5, so 10 - 5 - 2 =
    // 3. The slice's own name must contain "_z" for this.
    return SliceName{stem, int(ownStem.size() - ownStem.rfind("_z") - 2)}.Format(number, newExtension);
}

std::vector<LinkedFile_t> FindLinkedFiles(TextView ownerName) {
    std::vector<LinkedFile_t> files;
    if (!FindFileKind(ownerName)->ownsFiles) return files;
    const std::string owner = NormalizeFileName(ownerName);
    const auto add = [&](LinkedFile_t file) {
        // `name` is still empty here. GetNameFor doesn't need it, because slices are added only
        // when the owner's name parses as a first slice.
        file.name = file.GetNameFor(owner);
        const IAsset* asset = g_pAssetSystem->FindAsset(file.name.c_str());
        if (!asset || !*asset->GetFilePath(true)) return false;
        files.push_back(std::move(file));
        return true;
    };
    // Slices have to be without gaps: the first number that isn't there ends the search. Mips are
    // each tried, so one may be absent between others.
    if (ParseFirstSliceName(owner))
        for (int i = 1; i < 256 && add({.number = i, .isSlice = true}); ++i) {
        }
    add({.extension = "txt"});
    for (int mip = 0; mip <= 16; ++mip) add({.number = mip});
    return files;
}

void CCopyRename_Base::AddLinkedFiles() {
    for (const LinkedFile_t& file : FindLinkedFiles(m_sFileName)) {
        AddChild(m_Handlers.FindOrCreateLinked(file));
        // BelongsTo and CollectChildren depend on this flag, which is set once the child is in the
        // list.
        m_bHasLinkedFiles = true;
    }
}

// Takes over settings, but not the name, the state, the children or the missed files. SetLink
// makes a copy of the link, so each handler deletes its own; a link that is already set here
// stays.
void CCopyRename_Base::CopySettingsFrom(const CCopyRename_Base& other) {
    m_sModName = other.m_sModName;
    m_sContentPath = other.m_sContentPath;
    m_nFileAction = other.m_nFileAction.load();
    m_nReferenceKind = other.m_nReferenceKind.load();
    if (const LinkedFile_t* link = other.m_pLink) SetLink(*link);
    m_bHasLinkedFiles = other.m_bHasLinkedFiles.load();
    m_bMaterialsListed = other.m_bMaterialsListed;
    m_bListingFailed = other.m_bListingFailed.load();
    m_bMainThreadLoadPending = other.m_bMainThreadLoadPending.load();
}
