#include "shiftwell/runs/fileoperations.h"

#include "common/contentpaths.h"
#include "common/html.h"
#include "copyrename/hostconnection.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "morv0/buffer.h"
#include "morv0/files.h"
#include "shiftwell/runs/report.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <unordered_map>
#include <unordered_set>

using enum ReportLine;

static constexpr char kDestinationExists[] = "Destination path already exists - skipping";

bool IsPerforceAvailable() { return g_pP4 && g_pP4->IsAvailable(); }

// Version control reads these as something else than a part of the name, and would change another file.
static bool CanTellPerforce(const CUtlString& path) { return path.find_first_of("@#%*") == path.npos; }

static bool IsFileInPerforce(const CUtlString& path) {
    return g_pP4 && CanTellPerforce(path) && g_pP4->IsFileKnown(path.c_str()) &&
           g_pP4->GetFileState(path.c_str()) != P4_STATE_NOT_IN_DEPOT;
}

static bool Exists(const CUtlString& path) { return g_pFullFileSystem->FileExists(path.c_str()); }

// Each step of an operation ends with it when it fails.
static bool Fail(CBufferString* report, const char* message, TextView path) {
    AddReportLine(*report, Error, message, path);
    return false;
}

// A lost connection answers "unknown" to everything: then nothing may be done to the file that the depot wouldn't hear
// of. Empty, with an ERROR line, in this case.
static std::optional<bool> AskWhetherKnown(const CUtlString& path, CBufferString* report) {
    if (IsFileInPerforce(path)) return true;
    if (IsPerforceAvailable()) return false;
    Fail(report, "Version control can't be reached any more", path);
    return std::nullopt;
}

// --- Paths that may be changed ---

static bool CheckNewPath(const CUtlString& path, CBufferString* report) {
    // Names find a file however it is spelled on disk. Only new ones have to be in lower case.
    const AssetPathClass_t pathClass = ClassifyNewAssetPath(Exists(path) ? LowerText(path) : std::string(path));
    if (!IsAssetPathError(pathClass)) return true;
    const CUtlString message =
        CUtlString::CreateFormatted("Destination is invalid (%s) - skipping", GetAssetPathClassDescription(pathClass));
    return Fail(report, message.c_str(), path);
}

static bool CheckNotReadOnly(const CUtlString& path, const char* what, CBufferString* report) {
    if (!g_pFullFileSystem->IsFileInReadOnlySearchPath(path.c_str())) return true;
    const CUtlString message =
        CUtlString::CreateFormatted("%s is in a read-only search path! (Run with -noreadonlyassets to allow, "
                                    "but local readonly database will not be updated.)",
                                    what);
    return Fail(report, message.c_str(), path);
}

// --- Editing in place ---

// Without version control, and for files that it doesn't know, nothing but the file's own mode stands in the way.
static bool OpenForWriting(const CopyRenameSettings_t& settings, const CUtlString& path, CBufferString* report) {
    const std::optional<bool> isKnown = settings.bUsePerforce ? AskWhetherKnown(path, report) : false;
    if (!isKnown) return false;
    if (*isKnown) {
        if (!settings.bExecute) return AddReportLine(*report, Preview, "In-place P4 edit", path), true;
        // For edit, or for add when it was deleted there and then made anew.
        if (!g_pP4->FileAction(path.c_str())) return Fail(report, "Failed to p4 edit", path);
        return AddReportLine(*report, Success, "In-place P4 edit successful", path), true;
    }
    if (!settings.bExecute) return AddReportLine(*report, Preview, "Non-P4 in-place edit", path), true;
    if (!g_pFullFileSystem->SetFileWritable(path.c_str(), true)) return Fail(report, "Failed to make writable", path);
    return AddReportLine(*report, Success, "Non-P4 in-place edit successful", path), true;
}

bool EditFileInPlace(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report) {
    const CUtlString& path = file.sourcePath;
    if (!CheckNotReadOnly(path, "File", report)) return false;
    if (!Exists(path)) return Fail(report, "Source File Does Not Exist", path);
    return OpenForWriting(settings, path, report);
}

// --- Copying and moving ---

namespace {

class FileCopy {
public:
    FileCopy(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report)
        : m_Settings(settings), m_Source(file.sourcePath), m_Destination(file.destinationPath), m_pReport(report) {}

    bool Overwrite() {
        AddReportLine(*m_pReport, Warning, "Destination path already exists - overwriting", m_Destination);
        if (!m_Settings.bUsePerforce) {
            if (!m_Settings.bExecute) return Preview("Non-P4 file overwrite");
            return CopyFile(false, "Failed to copy") && MakeWritable() && Succeed("Non-P4 overwrite successful");
        }
        if (!m_Settings.bExecute) return Preview("P4 integrate (overwrite) and edit");
        if (g_pP4->GetFileStatus(m_Destination.c_str()) == P4_STATUS_UNKNOWN) {
            if (!AskWhetherKnown(m_Destination, m_pReport)) return false;
            return MakeWritable() && CopyFile(false, "Failed to copy") && Add();
        }
        const bool isIntegrated =
            CanTellPerforce(m_Source) && g_pP4->Integrate(m_Source.c_str(), m_Destination.c_str());
        if (!isIntegrated) AddReportLine(*m_pReport, Warning, "Failed to p4 integrate", m_Destination);
        // The source on disk may hold work that the depot hasn't seen, so it is copied whatever was integrated.
        if (Edit() && CopyFile(false, "Failed to copy")) return Succeed("P4 edit successful");
        return isIntegrated && TakeBack();
    }

    bool Create() {
        const std::optional<bool> isKnown = m_Settings.bUsePerforce ? AskWhetherKnown(m_Source, m_pReport) : false;
        if (!isKnown) return false;
        // A file that was only added or branched has no version in the depot that could be copied with its history.
        const P4FileState_t state = *isKnown ? g_pP4->GetFileState(m_Source.c_str()) : P4_STATE_NOT_IN_DEPOT;
        // Nor can it be copied over one that the depot has, and only the disk has lost.
        const P4FileState_t there = *isKnown ? g_pP4->GetFileState(m_Destination.c_str()) : P4_STATE_NOT_IN_DEPOT;
        const bool keepsHistory = *isKnown && state != P4_STATE_ADD && state != P4_STATE_BRANCH &&
                                  (there == P4_STATE_NOT_IN_DEPOT || there == P4_STATE_DELETE);
        if (!m_Settings.bExecute)
            return Preview(!m_Settings.bUsePerforce ? "Non-P4 file copy"
                           : keepsHistory           ? "P4 branch/copy and edit destination"
                                                    : "Non-p4 copy and p4 add destination");
        if (keepsHistory) {
            if (!g_pP4->BranchCopy(m_Source.c_str(), m_Destination.c_str()))
                return FailCopy("Failed to p4 copy (the log may say why)");
            if (Edit() && CopyFile(false, "Failed to convert p4 copy to match local data"))
                return Succeed("P4 branch/copy and edit successful");
            TakeBack();
            if (there == P4_STATE_DELETE) g_pP4->Delete(m_Destination.c_str()); // it came back
            return false;
        }
        if (!CopyFile(true, "Failed to non-p4 copy")) return false;
        if (m_Settings.bUsePerforce) return Add();
        return MakeWritable() && Succeed("Non-P4 file copy successful");
    }

private:
    bool Preview(const char* message) {
        AddReportLine(*m_pReport, ReportLine::Preview, message, m_Source, m_Destination);
        return true;
    }
    bool Succeed(const char* message) {
        AddReportLine(*m_pReport, Success, message, m_Destination);
        return true;
    }
    bool FailCopy(const char* message) {
        AddReportLine(*m_pReport, Error, message, m_Source, m_Destination);
        return false;
    }
    bool CopyFile(bool failIfExists, const char* failure) {
        return g_pFullFileSystem->CopyFile(m_Source.c_str(), nullptr, m_Destination.c_str(), failIfExists) ||
               FailCopy(failure);
    }
    bool MakeWritable() {
        return g_pFullFileSystem->SetFileWritable(m_Destination.c_str(), true) ||
               Fail(m_pReport, "Failed to make writable", m_Destination);
    }
    // The depot's version of the source may name files that are where they were no more.
    bool TakeBack() {
        g_pP4->Revert(m_Destination.c_str());
        return false;
    }
    bool Edit() { return g_pP4->Edit(m_Destination.c_str()) || Fail(m_pReport, "Failed to p4 edit", m_Destination); }
    bool Add() {
        if (!g_pP4->FileAction(m_Destination.c_str())) return Fail(m_pReport, "Failed to p4 add", m_Destination);
        return Succeed("Non-p4 copy and p4 add successful");
    }

    const CopyRenameSettings_t& m_Settings;
    const CUtlString &m_Source, &m_Destination;
    CBufferString* const m_pReport;
};

} // namespace

static bool CheckPlaces(const CopyRenameFileBase_t& file, CBufferString* report) {
    return CheckNewPath(file.destinationPath, report) &&
           CheckNotReadOnly(file.destinationPath, "Destination", report) &&
           (!file.bMove || CheckNotReadOnly(file.sourcePath, "Source", report));
}

bool CopyToLeftPlace(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report) {
    return CheckPlaces(file, report) && FileCopy(settings, file, report).Create();
}

bool CopyContentFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report) {
    const CUtlString &source = file.sourcePath, &destination = file.destinationPath;
    if (!CheckPlaces(file, report)) return false;
    FileCopy copy(settings, file, report);
    if (!Exists(destination)) return copy.Create();
    if (!settings.bOverwrite) return Fail(report, kDestinationExists, destination);
    // However the two paths are spelled, and whatever links they go through.
    if (g_pFullFileSystem->IsSameFile(source.c_str(), destination.c_str()))
        return OpenForWriting(settings, source, report);
    return copy.Overwrite();
}

// --- Removing ---

// The trash is no matter of the host's file system, so both have to mean the same file.
static bool MoveToTrash(const CUtlString& path, std::string* problem, const std::string* content = nullptr) {
    if (HasHostChangedWorkspace()) return *problem = path + ": the host has opened another workspace", false;
    if (!Plat_SafeRemoveFile(path, problem, content)) return false;
    if (!Exists(path) || GetFileStatus(path).exists) return true; // somebody may have saved it again
    return *problem = path + ": the host still has the file", false;
}

// Moves what is left of a file to the trash: all of it without version control, else what only the disk knows.
static bool Recycle(const CUtlString& path, const char* failure, CBufferString* report,
                    const std::string* content = nullptr) {
    std::string problem;
    return !Exists(path) || MoveToTrash(path, &problem, content) || Fail(report, failure, problem);
}

// Without a description the changelist stays as it is.
static void DeleteGameFile(const CopyRenameSettings_t& settings, const CUtlString& path, CBufferString* report,
                           const char* changelistDescription) {
    if (path.empty() || !Exists(path) || g_pFullFileSystem->IsFileInReadOnlySearchPath(path.c_str())) return;
    const char* done = settings.bUsePerforce ? "P4 Delete of GAME file" : "Non-P4 Delete of GAME file";
    if (!settings.bExecute) return AddReportLine(*report, Preview, done, path);
    if (settings.bUsePerforce && CanTellPerforce(path)) {
        if (changelistDescription) {
            // Compiling opened the file there.
            g_pP4->SetChangelistDescription("Tools Auto-Checkout");
            g_pP4->Revert(path.c_str());
            g_pP4->SetChangelistDescription(changelistDescription);
        }
        if (Exists(path)) g_pP4->Delete(path.c_str());
    }
    std::string problem;
    if (Exists(path)) MoveToTrash(path, &problem);
    if (!Exists(path)) return AddReportLine(*report, Success, done, path);
    AddReportLine(*report, Error, settings.bUsePerforce ? "Unable to P4 delete GAME file" : done, path);
}

static CUtlString FindGameFile(const CUtlString& assetName) {
    const IAsset* asset = g_pAssetSystem->FindAsset(assetName.c_str());
    return asset ? asset->GetFilePath(false) : "";
}

MovedFile_t ExamineMovedFile(const CopyRenameFileBase_t& file) {
    return {FindGameFile(file.sourceName), g_pFullFileSystem->GetFileTime(file.sourcePath.c_str()), {}};
}

static constexpr char kChangedMeanwhile[] = "Source is kept, since it was changed meanwhile. Move it again";

static bool HasChangedSince(const CUtlString& path, const MovedFile_t& before) {
    return Exists(path) && g_pFullFileSystem->GetFileTime(path.c_str()) != before.sourceTime;
}

bool BeginChangingOriginal(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, MovedFile_t& before,
                           CBufferString* report) {
    CUtlBuffer content;
    if (HasChangedSince(file.sourcePath, before)) return Fail(report, kChangedMeanwhile, file.sourcePath);
    if (!g_pFullFileSystem->ReadFile(file.sourcePath.c_str(), nullptr, content))
        return Fail(report, "Failed to read source", file.sourcePath);
    if (!EditFileInPlace(settings, file, report)) return false;
    before.original = content.View();
    return true;
}

static bool RecycleOriginal(const CUtlString& path, const MovedFile_t& before, CBufferString* report) {
    return Recycle(path, "Failed to recycle source", report, before.original ? &*before.original : nullptr);
}

bool RemoveMovedFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, const MovedFile_t& before,
                     CBufferString* report) {
    const CUtlString &path = file.sourcePath, &destination = file.destinationPath;
    if (g_pFullFileSystem->IsSameFile(path.c_str(), destination.c_str())) return true; // it is the only one
    if (!settings.bExecute) {
        AddReportLine(
            *report, Preview, settings.bUsePerforce ? "P4 delete of source" : "Non-P4 recycle of source", path);
        if (settings.bUsePerforce && !before.gameFile.empty())
            report->Append(
                FormatHtml("<br><font color = orange>PREVIEW: \n P4 delete of game file:<br>&nbsp;&nbsp;%s<br>"
                           "</font>\n",
                           before.gameFile));
        return true;
    }
    if (!Exists(destination)) return Fail(report, "Source is kept, since its copy has disappeared", destination);
    if (HasChangedSince(path, before)) return Fail(report, kChangedMeanwhile, path);
    if (!settings.bUsePerforce) {
        if (!RecycleOriginal(path, before, report)) return false;
        return AddReportLine(*report, Success, "Non-P4 recycle of source successful", path), true;
    }
    const std::optional<bool> isKnown = AskWhetherKnown(path, report);
    if (!isKnown) return false;
    if (*isKnown && !g_pP4->Delete(path.c_str())) return Fail(report, "Failed to p4 delete source", path);
    if (!RecycleOriginal(path, before, report)) return false;
    if (CanTellPerforce(path))
        AddReportLine(*report, Success, "P4 delete of source successful", path);
    else
        AddReportLine(*report, Warning, "If the depot has this file, delete it there: its name can't be told", path);
    DeleteGameFile(settings, before.gameFile, report, nullptr);
    return true;
}

bool DeleteContentFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report,
                       const char* changelistDescription) {
    const CUtlString& path = file.sourcePath;
    const CUtlString changelist = TextView(changelistDescription).empty() ? "Shiftwell" : changelistDescription;
    if (!CheckNotReadOnly(path, "File", report)) return false;
    const CUtlString gameFile = FindGameFile(file.sourceName);
    if (path.empty()) { // nothing but a compiled file, unless somebody has forgotten to look
        const IAsset* asset = g_pAssetSystem->FindAsset(file.sourceName.c_str());
        if (asset && *asset->GetFilePath(true)) return Fail(report, "The source file isn't known", file.sourceName);
        if (!CheckNotReadOnly(gameFile, "File", report)) return false;
    }
    DeleteGameFile(settings, gameFile, report, changelist.c_str());

    const ReportLine kind = settings.bExecute ? Success : Preview;
    if (!Exists(path)) {
        AddReportLine(
            *report, kind, "Delete of CONTENT file<br>&nbsp;&nbsp;INFO: Source CONTENT File Does Not Exist", path);
        return true;
    }
    constexpr char kFailure[] = "Failed to delete CONTENT file";
    CUtlString done = settings.bUsePerforce ? "P4 delete of CONTENT file" : "Non-P4 Delete of CONTENT file";
    if (!settings.bExecute) return AddReportLine(*report, Preview, done, path), true;

    if (settings.bUsePerforce) {
        g_pP4->SetChangelistDescription(changelist.c_str());
        if (!AskWhetherKnown(path, report)) return false;
        // What was never submitted is nowhere else, also when the file was deleted there and then made anew.
        if (g_pP4->QueryFile(path.c_str()) && !Recycle(path, kFailure, report)) return false;
        g_pP4->Revert(path.c_str());
        const std::optional<bool> isKnown = AskWhetherKnown(path, report);
        if (!isKnown) return false;
        if (!Exists(path))
            done = "P4 revert and delete of CONTENT file";
        else if (*isKnown && !g_pP4->Delete(path.c_str()))
            return Fail(report, "Failed to p4 delete CONTENT file", path);
    }
    if (!Recycle(path, kFailure, report)) return false;
    AddReportLine(*report, Success, done + " successful", path);
    if (settings.bUsePerforce) g_pP4->SetChangelistDescription(changelist.c_str());
    return true;
}

// --- Before the first change ---

bool CheckDisk(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report) {
    const CUtlString &source = file.sourcePath, &destination = file.destinationPath;
    const auto check = [&](bool (*canChange)(std::string_view, std::string*), const CUtlString& path) {
        std::string problem;
        // Nobody knows where the workspace is no folder of this machine.
        return path.empty() || ToNativePath(path).empty() || canChange(path, &problem) ||
               Fail(report, "The disk doesn't allow this", problem);
    };
    // Whoever may change the folder may replace a file there, also a colleague's.
    const bool isReplaced = source != destination && GetFileStatus(destination).exists &&
                            !g_pFullFileSystem->IsSameFile(source.c_str(), destination.c_str());
    // One that leaves such a name is copied and removed without version control.
    const CUtlString& changed = destination.empty() ? source : destination;
    if (settings.bUsePerforce && !CanTellPerforce(changed))
        return Fail(report, "Version control can't change files with @, #, % or * in their names", changed);
    if (!check(isReplaced ? CanRemoveFile : CanWriteFile, destination)) return false;
    if (!file.bMove || source.empty()) return true;
    if (!ToNativePath(source).empty()) return check(CanRemoveFile, source);
    return (settings.bUsePerforce && CanTellPerforce(source) &&
            g_pP4->GetFileStatus(source.c_str()) == P4_STATUS_CLOSED) ||
           Fail(report, "There is no trash for this file, since its workspace is no folder of this machine", source);
}

bool CheckFileOperation(FileOperation_t operation, const CopyRenameSettings_t& settings,
                        const CopyRenameFileBase_t& file, CBufferString* report) {
    CopyRenameSettings_t preview = settings;
    preview.bExecute = false;
    preview.bUsePerforce = false; // it would be asked about every file, and takes its time
    CBufferString lines;
    if (operation(preview, file, &lines)) return true;
    report->Append(lines);
    return false;
}

const char* DescribeConflict(DestinationConflict conflict) {
    return conflict == DestinationConflict::Taken
               ? kDestinationExists
               : "Destination belongs to a file of the same run, which has to move first";
}

namespace {

// Texts that are equal for paths that lead to one file. Looks once at each folder: there may be thousands of files.
class FileKeys {
public:
    std::string Get(const CUtlString& path) {
        std::string key = path;
        FixupPathName(key, '/');
        key = LowerText(key);
        const std::string folder = GetFileFolder(key), name = K_UnqualifiedFileName(key);
        const auto [found, isNew] = m_Folders.try_emplace(folder);
        Folder& place = found->second;
        if (isNew) place = Look(folder);
        // Links are unknown where the workspace is no folder of this machine.
        if (place.realPath.empty()) return key;
        return place.links.contains(name) ? LowerText(ResolveLinks(path)) : place.realPath + '/' + name;
    }

private:
    struct Folder {
        std::string realPath;
        std::unordered_set<std::string> links; // the files that are links, in lower case
    };
    static Folder Look(const std::string& path) {
        const std::string native = ResolveLinks(path);
        Folder folder{LowerText(native), {}};
        std::error_code error;
        for (std::filesystem::directory_iterator entry(native, error), end; !error && entry != end;
             entry.increment(error))
            if (entry->is_symlink(error)) folder.links.insert(LowerText(entry->path().filename().string()));
        return folder;
    }

    std::unordered_map<std::string, Folder> m_Folders;
};

} // namespace

std::vector<DestinationConflict> FindDestinationConflicts(std::span<const CopyRenameFileBase_t* const> files) {
    FileKeys keys;
    struct Place {
        int lastUse = -1; // by a file that comes from there
        bool isLeft = false;
    };
    std::unordered_map<std::string, Place> sources;
    std::vector<std::string> sourceKeys;
    for (int i = 0; i < int(files.size()); ++i) {
        Place& place = sources[sourceKeys.emplace_back(keys.Get(files[i]->sourcePath))];
        place.lastUse = i;
        place.isLeft |= files[i]->bMove;
    }
    std::unordered_set<std::string> taken;
    std::vector<DestinationConflict> conflicts;
    for (int i = 0; i < int(files.size()); ++i) {
        DestinationConflict& conflict = conflicts.emplace_back(DestinationConflict::None);
        const std::string destination = keys.Get(files[i]->destinationPath);
        if (destination.empty() || destination == sourceKeys[i]) continue; // the file stays
        const auto place = sources.find(destination);
        if (!taken.insert(destination).second)
            conflict = DestinationConflict::Taken;
        else if (place != sources.end() && place->second.lastUse > i)
            conflict = DestinationConflict::StillNeeded;
        else if (place != sources.end() && place->second.isLeft)
            conflict = DestinationConflict::LeftAtTheEnd;
    }
    return conflicts;
}
