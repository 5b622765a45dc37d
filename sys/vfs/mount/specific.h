/* Specific data of mounts. */
#pragma once

#include "vfs/mount/mount.h"

extern "C" {
/* Keys are shared by all mounts, data is not: a key, made once with its destructor, selects one
   pointer in each mount. */
int mount_specific_key_create(specificdata_key_t *, specificdata_dtor_t);
void mount_specific_key_delete(specificdata_key_t);
void mount_initspecific(mount *);
void mount_finispecific(mount *);
void *mount_getspecific(mount *, specificdata_key_t);
void mount_setspecific(mount *, specificdata_key_t, void *data);
}
