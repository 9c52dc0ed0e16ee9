// Loaded before the C library, it shows what of a program's files a power failure would leave: the
// program stops whenever it flushes one, and then FLUSHED_DIR gets a copy, named after the inode.

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>
#include <csignal>
#include <cstdio>
#include <cstdlib>

namespace {

int keep(int file) {
  raise(SIGSTOP);
  struct stat found;
  if (fstat(file, &found) != 0 || !S_ISREG(found.st_mode)) return 0;
  char name[4096];
  snprintf(name, sizeof name, "/proc/self/fd/%d", file);
  // Never closed: that would end the locks on the file, and free the number of a deleted one.
  const int source = open(name, O_RDONLY);
  snprintf(name, sizeof name, "%s/%lu", getenv("FLUSHED_DIR"), found.st_ino);
  const int copy = open(name, O_WRONLY | O_CREAT | O_TRUNC, 0600);
  while (sendfile(copy, source, nullptr, 1 << 20) > 0) {
  }
  return close(copy);
}

}  // namespace

extern "C" int fsync(int file) { return keep(file); }
extern "C" int fdatasync(int file) { return keep(file); }
