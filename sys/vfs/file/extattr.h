/* Extended attributes of a vnode, as programs transfer them. */
#pragma once

#include "abi/types.h"
#include "kern/base/user_ptr.h"

struct kauth_cred;
struct lwp;
struct vnode;

extern "C" {
/* The result is the number of bytes; without data, how many there are. */
int extattr_set_vp(vnode *, int attrnamespace, const char *name, user_ptr<const void> data,
                   std::size_t length, lwp *, register_t *retval, int flag);
int extattr_get_vp(vnode *, int attrnamespace, const char *name, user_ptr<void> data,
                   std::size_t length, lwp *, register_t *retval);
int extattr_list_vp(vnode *, int attrnamespace, user_ptr<void> data, std::size_t length, int flag,
                    lwp *, register_t *retval);
int extattr_delete_vp(vnode *, int attrnamespace, const char *name, lwp *);

/* For file systems: VREAD or VWRITE of an attribute. */
int extattr_check_cred(vnode *, int attrnamespace, kauth_cred *, int accmode);
}
