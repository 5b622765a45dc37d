/* All of `volumes`, with journals. */
#include <sys/mount.h>

#define MOUNT_FLAGS MNT_LOG
#include "volumes.cc"
