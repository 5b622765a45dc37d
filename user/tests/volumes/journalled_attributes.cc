/* All of `whole_attributes`, with a journal. */
#include <sys/mount.h>

#define MOUNT_FLAGS MNT_LOG
#include "whole_attributes.cc"
