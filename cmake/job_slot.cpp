// Runs a command as soon as one of this machine's places is free, of which it has one for each core: builds running
// side by side so use no more compilers than one build would. A place is a lock on a file; the command keeps the open
// file and with it the lock, which ends with the command however that ends.
//
//   JOB_SLOTS=FOLDER job_slot COMMAND…      FOLDER holds the lock files; without it nobody waits
//   JOB_SLOTS=FOLDER job_slot -1 COMMAND…   waits for no place, but for other builds that make the same "-o FILE": the
//                                           compiler's cache then has it already

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

static int OpenLock(const std::string& path) { return open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW, 0600); }

static void WaitForPlace(const std::string& folder) {
    // Whoever holds the queue looks for a free place; all others sleep until it is their turn.
    const int places = std::max(1u, std::thread::hardware_concurrency()); // 0 where that isn't known
    const int queue = OpenLock(folder + "/queue");
    flock(queue, LOCK_EX);
    for (bool placed = false; !placed;) {
        for (int place = 0; place < places && !placed; ++place) {
            const int file = OpenLock(folder + "/" + std::to_string(place));
            placed = file < 0 || flock(file, LOCK_EX | LOCK_NB) == 0; // a folder that is gone stops no build
            if (!placed) close(file);
        }
        if (!placed) usleep(2000);
    }
    close(queue);
}

static void WaitForSameOutput(const std::string& folder, char** arguments) {
    for (; *arguments; ++arguments)
        if (!strcmp(*arguments, "-o") && arguments[1]) {
            const size_t file = std::hash<std::string_view>()(arguments[1]) % 4096;
            flock(OpenLock(folder + "/output" + std::to_string(file)), LOCK_EX);
            return;
        }
}

int main(int argc, char** argv) {
    char** command = argv + 1;
    const bool isOnce = argc > 1 && !strcmp(*command, "-1");
    if (isOnce) ++command;
    if (!*command) {
        fputs("usage: JOB_SLOTS=FOLDER job_slot [-1] COMMAND...\n", stderr);
        return 2;
    }
    if (const char* folder = getenv("JOB_SLOTS")) {
        if (isOnce)
            WaitForSameOutput(folder, command);
        else
            WaitForPlace(folder);
    }
    execvp(*command, command);
    perror(*command);
    return 127;
}
