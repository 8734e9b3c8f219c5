#include "morv0/foldernames.h"

#include "morv0/text.h"

#include <dirent.h>
#include <memory>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

constexpr int64_t kToldOfChanges = -2; // a folder time: the names are right whatever time it has now

// Calls `visit` with each name in the folder.
template <class Visit> static void VisitNames(const std::string& folder, Visit visit) {
    std::unique_ptr<DIR, decltype([](DIR* d) { closedir(d); })> entries(opendir(folder.c_str()));
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) visit(std::string(entry->d_name));
}

FolderNames::FolderNames() : m_nChanges(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {}

FolderNames::~FolderNames() {
    if (m_nChanges >= 0) close(m_nChanges);
}

std::string FolderNames::Find(const std::string& folder, std::string_view name) {
    std::lock_guard lock(m_Mutex);
    // The same number again for a folder that is watched already, whatever path leads there.
    const int watch =
        inotify_add_watch(m_nChanges, folder.c_str(), IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR);
    struct stat status;
    if (stat(folder.c_str(), &status) != 0) return {};
    ApplyChanges();

    // Without a watch, as when there are too many, the folder is read each time.
    Listing unwatched;
    Listing& listing = watch < 0 ? unwatched : m_Listings[watch];
    // Nobody tells of what other machines do to a shared disk, but the time shows it.
    const int64_t time = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
    if (listing.folderTime != time && listing.folderTime != kToldOfChanges) {
        listing.names.clear();
        VisitNames(folder, [&](const std::string& entry) { listing.names[LowerText(entry)].insert(entry); });
    }
    listing.folderTime = time;
    auto found = listing.names.find(LowerText(name));
    return found == listing.names.end() ? std::string() : *found->second.begin();
}

void FolderNames::ApplyChanges() {
    alignas(inotify_event) char changes[16 * 1024];
    ssize_t size;
    while ((size = read(m_nChanges, changes, sizeof(changes))) > 0)
        for (const char* next = changes; next < changes + size;) {
            const auto& change = *reinterpret_cast<const inotify_event*>(next);
            next += sizeof(change) + change.len;
            if (change.mask & IN_Q_OVERFLOW) m_Listings.clear(); // some changes were lost
            if (change.mask & IN_IGNORED) m_Listings.erase(change.wd);
            auto listing = m_Listings.find(change.wd);
            if (listing == m_Listings.end() || change.len == 0) continue;

            auto& names = listing->second.names;
            const std::string name = change.name, key = LowerText(name);
            if (change.mask & (IN_CREATE | IN_MOVED_TO))
                names[key].insert(name);
            else if (auto found = names.find(key);
                     found != names.end() && found->second.erase(name) > 0 && found->second.empty())
                names.erase(found);
            listing->second.folderTime = kToldOfChanges;
        }
}
