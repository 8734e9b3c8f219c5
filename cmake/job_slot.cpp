// Runs a command as soon as one of this machine's eight places is free, so that builds running side by side use no
// more compilers than one build would. A place is a lock on a file; the command keeps the open file and with it the
// lock, which ends with the command however that ends.
//
//   JOB_SLOTS=FOLDER job_slot COMMAND…      FOLDER holds the lock files; without it nobody waits

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/file.h>
#include <unistd.h>

constexpr int kPlaces = 8;

static int OpenLock(const std::string& path) { return open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW, 0600); }

static void WaitForPlace(const std::string& folder) {
    // Whoever holds the queue looks for a free place; all others sleep until it is their turn.
    const int queue = OpenLock(folder + "/queue");
    flock(queue, LOCK_EX);
    for (bool placed = false; !placed;) {
        for (int place = 0; place < kPlaces && !placed; ++place) {
            const int file = OpenLock(folder + "/" + std::to_string(place));
            placed = file < 0 || flock(file, LOCK_EX | LOCK_NB) == 0; // a folder that is gone stops no build
            if (!placed) close(file);
        }
        if (!placed) usleep(2000);
    }
    close(queue);
}

int main(int argc, char** argv) {
    if (argc < 2) {
        fputs("usage: JOB_SLOTS=FOLDER job_slot COMMAND...\n", stderr);
        return 2;
    }
    if (const char* folder = getenv("JOB_SLOTS")) WaitForPlace(folder);
    execvp(argv[1], argv + 1);
    perror(argv[1]);
    return 127;
}
