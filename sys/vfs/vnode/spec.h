/*
 * Devices as files. All vnodes of one device, whatever their names and file systems, share what
 * is known of it: how often it is open, and whether a file system is mounted on it.
 */
#pragma once

#include "dev/switch/number.h"
#include "kern/base/assert.h"
#include "vfs/vnode/vnode.h"

struct lockf;

struct specdev {
    mount *sd_mountpoint; /* mounted from this block device, or null */
    dev_t sd_disk;        /* of what is mounted, as a whole */
    lockf *sd_locklist;
    vnode *sd_bdevvp; /* that has the block device open, or null */
    unsigned sd_opencnt;
    int sd_refs;
    dev_t sd_rdevno;
    volatile unsigned sd_iocnt;
    bool sd_opened;  /* the driver has let somebody in since the last close */
    bool sd_closing; /* the driver is closing */
};

/* What a vnode of a device has of its own. */
struct specnode {
    vnode *sn_hashnext;
    specdev *sn_dev; /* shared by all vnodes of the device */
    dev_t sn_rdevno;
    unsigned sn_opencnt;     /* through this vnode */
    bool sn_gone;            /* revoked */
    vnode *sn_next_to_close; /* see spec_still_to_close() */
};

inline constexpr dev_t zerodev = makedev(2, 12); /* endless zero bytes */

inline dev_t spec_node_dev(const vnode *vp)
{
    return vp->v_specnode->sn_rdevno;
}

/* Null: none. */
inline mount *spec_node_getmountedfs(const vnode *vp)
{
    KASSERT(vp->v_type == VBLK);
    return vp->v_specnode->sn_dev->sd_mountpoint;
}

extern "C" {
extern vnodeop_t *spec_vnodeop_p;
extern const vnodeopv_desc spec_vnodeop_opv_desc;

void spec_init();
void spec_node_init(vnode *, dev_t);
int spec_node_lookup_by_dev(vtype, dev_t, int flags, vnode **); /* VDEAD_NOWAIT; ENOENT */
int spec_node_lookup_by_mount(mount *, vnode **); /* the block device that it is mounted from */
void spec_node_setmountedfs(vnode *, mount *);
/*
 * Is any file system mounted from the block device, from a part of it, or from the whole disk that
 * it is a part of? The function is told of each, and may not sleep.
 */
bool spec_node_mounted_from(dev_t, void (*tell)(mount *, void *) = nullptr, void *cookie = nullptr);
bool spec_node_in_use(const vnode *); /* somebody has the device open, or mounted, or opens it */
void spec_node_revoke(vnode *);
/*
 * Closing a driver waits for those who are in it, and can revoke another device, as when the line
 * of a terminal ends. So whoever has a file system suspended closes what he has revoked afterwards.
 */
vnode *spec_still_to_close(); /* while it is suspended */
void spec_close_revoked(vnode *first);
int vrevoke_surely(vnode *); /* also of a device that nobody uses; otherwise as vrevoke() */
void spec_node_wait_for_close(vtype, dev_t); /* that began before its vnode was revoked */
void spec_node_destroy(vnode *);
bool iskmemdev(dev_t); /* memory itself */
bool iskmemvp(vnode *);
}
