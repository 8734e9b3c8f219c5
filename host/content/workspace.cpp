/*
 * Writes a sample workspace to disk: takes the files of CoreMod, VillageMod and the embedded Qt
 * resources from memory and creates them one by one below the chosen folder. The result is empty
 * on success and otherwise a message for the user, and after a failed write the folder is removed
 * again.
 */
#include "content/content.h"

#include "morv0/files.h"
#include "morv0/text.h"

#include <filesystem>
#include <QDirIterator>
#include <QFile>

// The texts that are kept as files beside this source.
static std::vector<ContentFile> LinkedFiles() {
    std::vector<ContentFile> files;
    const QString root = ":/workspace/";
    for (QDirIterator it(root, QDir::Files, QDirIterator::Subdirectories); it.hasNext();) {
        QFile file(it.next());
        if (file.open(QIODevice::ReadOnly))
            files.push_back({it.filePath().mid(root.size()).toStdString(), file.readAll().toStdString()});
    }
    return files;
}

std::string WriteSampleWorkspace(const std::string& folder) {
    const std::string root = FromNativePath(folder);
    // Only a missing or empty folder gets through, so the removal at the end can't take files that
    // were there before.
    if (GetFileStatus(root).exists && (!GetFileStatus(root).isFolder || !ListFolder(root).empty()))
        return folder + " exists already: choose a new folder, or an empty one";

    std::string error;
    for (const auto& files : {CoreMod(), VillageMod(), LinkedFiles()})
        for (const ContentFile& file : files) {
            const std::string path = ComposeFileName(root, file.path);
            // Leaves the inner loop only; the lists that follow stop here at their first file.
            if (!error.empty()) break;
            if (!CreateFolders(GetFileFolder(path)))
                error = "can't create the folder " + ToNativePath(GetFileFolder(path));
            else
                WriteWholeFile(path, file.data, &error);
        }
    std::error_code ignored; // there may be nothing yet
    // Half a workspace would be opened next time.
    if (!error.empty()) std::filesystem::remove_all(ToNativePath(root), ignored);
    return error;
}
