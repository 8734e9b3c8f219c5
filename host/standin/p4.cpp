/*
 * Keeps version control in a folder of plain files. The constructor rebuilds the state from the
 * list of known files and the journal of operations. After that, an operation that changes a file
 * runs inside With, which locks, checks the arguments and finds the file's record, and ends in
 * Enter, which appends to the journal on disk, updates the state and tells the host's journal. The
 * write permission of a file counts too: an opened file that is still read-only is not yet open
 * for writing.
 */
#include "standin/p4.h"

#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "standin/depot.h"
#include "standin/host.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <set>

namespace {

// The actions that can be read back from journal.txt; a line with another word in front is
// skipped.
constexpr DepotAction kActions[] = {DepotAction::Add,
                                    DepotAction::Edit,
                                    DepotAction::Delete,
                                    DepotAction::Revert,
                                    DepotAction::Integrate,
                                    DepotAction::Branch};

// Slashes at the end go first: "/home/ann/castle/" must give "/home/ann/castle.depot" beside the
// workspace, not a ".depot" inside it.
std::string DepotFolder(std::string workspaceFolder) {
    while (workspaceFolder.ends_with('/')) workspaceFolder.pop_back();
    return FromNativePath(workspaceFolder + ".depot");
}

// "content/village/a.kmat" for "C:\content\village\a.kmat"; empty outside the workspace.
std::string WorkspaceName(TextView path) {
    std::string name = MakeRelativePath(path, "c:/").value_or("");
    return K_RemoveDotSlashes(name) ? name : "";
}

class P4 final : public IP4 {
public:
    P4(StandInHost& host, std::string folder) : m_Journal(host.GetJournal()), m_Folder(std::move(folder)) {
        // The known files must be in place before the journal is replayed, since its operations
        // apply to them.
        for (const CUtlString& name : K_SplitString(ReadWholeFile(m_Folder + "/files.txt").value_or(""), "\n"))
            m_State.AddKnownFile(name);
        // A line: the action, the path and the changelist.
        for (const CUtlString& line : K_SplitString(ReadWholeFile(m_Folder + "/journal.txt").value_or(""), "\n")) {
            // For "edit", a tab, "content/a.kmat", a tab and "Move props", first is 4 and second
            // is 19. Without any tab, first is npos, first + 1 wraps to 0 and second is npos too,
            // so empty and broken lines are skipped.
            const size_t first = line.find('\t'), second = line.find('\t', first + 1);
            for (DepotAction action : kActions)
                if (second != line.npos && line.compare(0, first, DepotActionName(action)) == 0)
                    m_State.Enter(action, line.substr(first + 1, second - first - 1), line.substr(second + 1));
        }
    }

    bool IsAvailable() override { return true; }

    // Returns a reference to m_Records, which the next call refills, so copy what must last
    // longer.
    const CUtlVector<P4FileRecord_t>& GetFileRecords(const char* folder, int depot, int maxRecords,
                                                     bool folders) override {
        std::lock_guard lock(m_Mutex);
        m_Records.clear();
        std::string start = WorkspaceName(folder);
        // Without the slash, "content/vill" would also match the files of "content/village/".
        if (!start.empty() && start.back() != '/') start += '/';
        std::set<std::string, NoCaseLess> subfolders;
        // The files are sorted by name, so those below the folder follow each other and the loop
        // ends at the first that doesn't match. A maxRecords of 0 gives nothing, and a negative
        // one sets no limit.
        for (auto it = m_State.GetFiles().lower_bound(start);
             depot == 0 && it != m_State.GetFiles().end() && StartsWithNoCase(it->first, start) &&
             m_Records.Count() != maxRecords;
             ++it) {
            std::string name = it->first.substr(start.size());
            const size_t slash = name.find('/');
            // In "content/", the file "content/village/a.kmat" leaves "village/a.kmat", which has
            // a slash and so yields the subfolder "village", once however many files it holds. If
            // folders is false, it yields nothing.
            if (slash == name.npos)
                m_Records.push_back({name, it->second.state});
            else if (folders && subfolders.insert(name.substr(0, slash)).second)
                m_Records.push_back({name.substr(0, slash), P4_STATE_CLOSED});
        }
        return m_Records;
    }

    bool Add(const char* path, int depot, int changelist) override {
        return With(path, depot, changelist, [&](const std::string& name, const DepotFile* file) {
            // A file that is already open counts as done, while a closed one can't be added again.
            // One marked as deleted can.
            if (file && file->state != P4_STATE_DELETE) return file->state != P4_STATE_CLOSED;
            // The `::` is needed because the class has a GetFileStatus of its own, which would
            // hide the global function.
            return ::GetFileStatus("c:/" + name).exists && SetFileWritable("c:/" + name, true) &&
                   Enter(DepotAction::Add, name, changelist);
        });
    }

    bool Edit(const char* path, int depot, int changelist) override {
        return With(path, depot, changelist, [&](const std::string& name, const DepotFile* file) {
            if (!file || file->state == P4_STATE_DELETE) return false;
            // An integrated or branched file is open but read-only, so it goes on to be made
            // writable and entered as an edit.
            if (IsOpenForWriting(name, *file)) return true;
            // The copy must be made before the file becomes writable, since until then the file on
            // disk is the depot's only version.
            return KeepDepotVersion(name, *file) && SetFileWritable("c:/" + name, true) &&
                   Enter(DepotAction::Edit, name, changelist);
        });
    }

    P4FileStatus_t GetFileStatus(const char* path, int, int) override {
        std::lock_guard lock(m_Mutex);
        const std::string name = WorkspaceName(path);
        const DepotFile* file = m_State.Find(name);
        if (!file || file->state == P4_STATE_DELETE) return P4_STATUS_UNKNOWN;
        return IsOpenForWriting(name, *file) ? P4_STATUS_OPENED : P4_STATUS_CLOSED;
    }

    bool Delete(const char* path) override {
        return With(path, 0, -1, [&](const std::string& name, const DepotFile* file) {
            if (!file) return false;
            if (file->state == P4_STATE_DELETE) return true;
            // A writable file may hold changes of the user's, so it stays on disk and is only
            // entered as deleted. A read-only one is removed.
            const bool hasOwnWork = ::GetFileStatus("c:/" + name).isWritable;
            if (!KeepDepotVersion(name, *file)) return false;
            // A failed removal matters only if the file is still there; one that was already gone
            // is fine.
            if (!hasOwnWork && !Plat_RemoveFile("c:/" + name) && ::GetFileStatus("c:/" + name).exists) return false;
            return Enter(DepotAction::Delete, name, -1);
        });
    }

    bool Revert(const char* path) override {
        return With(path, 0, -1, [&](const std::string& name, const DepotFile* file) {
            if (!file) return false;
            if (file->state == P4_STATE_CLOSED) return true;
            // A file of the depot gets its kept version back, and only then is the copy in base/
            // removed, because the closed file takes over its role. A branched file that the depot
            // doesn't have is removed. An added one stays on disk and is merely forgotten.
            if (file->inDepot) {
                if (!Restore(BasePath(name), name)) return false;
                Plat_RemoveFile(BasePath(name));
            } else if (file->state == P4_STATE_BRANCH) {
                Plat_RemoveFile("c:/" + name);
            }
            return Enter(DepotAction::Revert, name, -1);
        });
    }

    void SetChangelistDescription(const char* description) override {
        std::lock_guard lock(m_Mutex);
        // The description is the last field of a journal line, so a tab or line break in it would
        // spoil the reading. The cast keeps the bytes of UTF-8 text, which may be negative as
        // char, from being replaced.
        std::string text(TextView{description});
        std::ranges::replace_if(
            text, [](char c) { return uint8_t(c) < ' '; }, ' ');
        auto found = std::ranges::find(m_Changelists, text);
        // A new description gets the old size as its number, 1 for the first after the default.
        // This is worked out before push_back, which may invalidate the iterators.
        m_nChangelist = int(found - m_Changelists.begin());
        if (found == m_Changelists.end()) m_Changelists.push_back(text);
    }

    // Takes no lock itself: GetFileState does, and locking a std::mutex twice in one thread is not
    // allowed.
    bool QueryFile(const char* path, int, int) override {
        const P4FileState_t state = GetFileState(path);
        return state != P4_STATE_NOT_IN_DEPOT && state != P4_STATE_CLOSED;
    }

    bool IsFileKnown(const char* path, int, int) override { return GetFileState(path) != P4_STATE_NOT_IN_DEPOT; }

    P4FileState_t GetFileState(const char* path) override {
        std::lock_guard lock(m_Mutex);
        const DepotFile* file = m_State.Find(WorkspaceName(path));
        return file ? file->state : P4_STATE_NOT_IN_DEPOT;
    }

    bool FileAction(const char* path, int action, int depot, int changelist) override {
        // Only action 0 is supported. It adds a file that is unknown or marked as deleted, and
        // opens any other for edit.
        if (action != 0) return false;
        return GetFileStatus(path, depot, changelist) == P4_STATUS_UNKNOWN ? Add(path, depot, changelist)
                                                                           : Edit(path, depot, changelist);
    }

    bool Integrate(const char* source, const char* destination) override {
        return With(destination, 0, -1, [&](const std::string& name, const DepotFile* file) {
            // The destination must be closed, so that its version on disk is the depot's and no
            // opened work is overwritten.
            return file && file->inDepot && file->state == P4_STATE_CLOSED &&
                   Take(DepotAction::Integrate, source, name, *file);
        });
    }

    bool BranchCopy(const char* source, const char* destination) override {
        return With(destination, 0, -1, [&](const std::string& name, const DepotFile* file) {
            // A branch never replaces a file: the destination must be unknown or deleted, and
            // nothing may lie at its path.
            if ((file && file->state != P4_STATE_DELETE) || ::GetFileStatus("c:/" + name).exists) return false;
            return Take(DepotAction::Branch, source, name, file ? *file : DepotFile{});
        });
    }

private:
    // Runs an operation on a file of the workspace. Nothing is done for another depot or changelist than there are.
    template <class Operation> bool With(const char* path, int depot, int changelist, Operation&& operation) {
        // The lock is held while the operation runs, so operations must use the private helpers
        // and not the public methods that lock again. The record passed on is null for an unknown
        // file; Enter changes the state, so it comes last.
        std::lock_guard lock(m_Mutex);
        const std::string name = WorkspaceName(path);
        // A changelist of -1 means the current one. With two descriptions, 0 and 1 are valid too
        // and 2 is refused.
        if (name.empty() || depot != 0 || changelist < -1 || changelist >= int(m_Changelists.size())) return false;
        return operation(name, m_State.Find(name));
    }

    // What was integrated or branched is still read-only.
    static bool IsOpenForWriting(const std::string& name, const DepotFile& file) {
        return file.state != P4_STATE_CLOSED && ::GetFileStatus("c:/" + name).isWritable;
    }

    // Lower case gives one copy per file however its name is written: "content/Village/A.kmat" is
    // kept as "base/content/village/a.kmat".
    std::string BasePath(const std::string& name) const { return m_Folder + "/base/" + LowerText(name); }

    // A closed file on disk is the depot's version; from its first change on, a copy is.
    bool KeepDepotVersion(const std::string& name, const DepotFile& file) {
        // A copy that exists is left as it is. An opened file needs none here, because it was made
        // when the file left the closed state.
        if (!file.inDepot || file.state != P4_STATE_CLOSED || ::GetFileStatus(BasePath(name)).exists) return true;
        return CreateFolders(GetFileFolder(BasePath(name))) && Copy("c:/" + name, BasePath(name));
    }

    // Puts a version of the depot's in the file's place, read-only.
    bool Restore(const std::string& version, const std::string& name) {
        const std::string path = "c:/" + name;
        // A read-only file in the way couldn't be overwritten. The result is ignored since there
        // may be no file, as after Delete or before a branch.
        SetFileWritable(path, true);
        return CreateFolders(GetFileFolder(path)) && Copy(version, path) && SetFileWritable(path, false);
    }

    bool Take(DepotAction action, const char* source, const std::string& name, const DepotFile& file) {
        const std::string sourceName = WorkspaceName(source);
        const DepotFile* from = m_State.Find(sourceName);
        // The names are compared without case, so a file can't be taken from itself under another
        // spelling.
        if (!from || !from->inDepot || K_stricmp_fast(sourceName, name) == 0) return false;
        // If the source is open, its kept version is used, so changes that are still being made to
        // it are not taken along.
        const std::string version = from->state == P4_STATE_CLOSED ? "c:/" + sourceName : BasePath(sourceName);
        // The destination's own version is put aside before Restore overwrites it, which is what
        // lets Revert bring it back.
        return KeepDepotVersion(name, file) && Restore(version, name) && Enter(action, name, -1, sourceName);
    }

    static bool Copy(const std::string& from, const std::string& to) {
        std::string error;
        const bool done = CopyWholeFile(from, to, false, &error);
        if (!done) Warning("%s\n", error.c_str());
        return done;
    }

    bool Enter(DepotAction action, const std::string& name, int changelist, const std::string& source = "") {
        // With has checked the range, so the index is valid.
        const std::string& description = m_Changelists[changelist < 0 ? m_nChangelist : changelist];
        // The brackets make a string of the tab and the name first, so this joins text even if
        // DepotActionName returns a plain char pointer.
        const std::string line = DepotActionName(action) + ('\t' + name) + '\t' + description + '\n';
        // Opened for each line and only appended to, so earlier operations stay; "e" keeps the
        // handle from child processes.
        FILE* file = fopen(ToNativePath(m_Folder + "/journal.txt").c_str(), "ae");
        const bool written = file && fwrite(line.data(), 1, line.size(), file) == line.size();
        if ((file && fclose(file) != 0) || !written) Warning("Cannot write %s/journal.txt\n", m_Folder.c_str());
        // The file on disk has been changed by now, so the state and the host's journal follow it
        // even if the line could not be written in full; the result is then false.
        m_State.Enter(action, name, description);
        m_Journal.Add({DepotActionName(action), "c:/" + name, source.empty() ? "" : "c:/" + source, description});
        return written;
    }

    std::mutex m_Mutex;
    Journal& m_Journal;
    const std::string m_Folder;
    DepotState m_State;
    std::vector<std::string> m_Changelists{""}; // descriptions by number; the first is the default one
    // The index in m_Changelists that a changelist of -1 stands for.
    int m_nChangelist = 0;
    CUtlVector<P4FileRecord_t> m_Records;
};

} // namespace

std::shared_ptr<IP4> MakeP4(StandInHost& host) {
    std::string folder = DepotFolder(host.GetWorkspace().folder);
    // files.txt is what marks a depot. Without it, or with version control switched off, the host
    // gets no IP4 service.
    if (!host.GetOptions().versionControl || !GetFileStatus(folder + "/files.txt").exists) return nullptr;
    return std::make_shared<P4>(host, std::move(folder));
}

bool CreateDepot(const std::string& workspaceFolder, CUtlString* error) {
    // Real paths are used here, not "c:/", so this doesn't depend on a host being open.
    const std::string folder = DepotFolder(workspaceFolder), workspace = FromNativePath(workspaceFolder);
    // An old journal would otherwise be replayed onto the files of the new workspace.
    if (GetFileStatus(folder).exists && !Plat_SafeRemoveFile(folder, error)) return false;
    std::string names;
    for (const std::string root : {"content/", "game/"})
        ListFilesBelow(ComposeFileName(workspace, root), [&](std::string_view path) {
            // The names start at the workspace, as in "content/village/a.kmat", the form that
            // WorkspaceName produces for lookups.
            const std::string name = root + std::string(path);
            names += name + '\n';
            SetFileWritable(ComposeFileName(workspace, name), false);
        });
    // Written last, so that a failure before it leaves a workspace without version control and not
    // one with half a depot.
    return CreateFolders(folder) && WriteWholeFile(folder + "/files.txt", names, error);
}
