/*
 * From paths to vnodes.
 *
 * A path travels in a `pathbuf`, since following symbolic links rewrites it. The request says
 * what is wanted, and namei() fills in the vnode, its directory where asked for, and the last
 * component, with which the caller then creates, removes or renames:
 *
 *     nameidata nd(LOOKUP, FOLLOW | LOCKLEAF, path);
 *     if (int error = namei(&nd))
 *         return error;
 *     vnode *vp = nd.ni_vp;
 */
#pragma once

#include "abi/types.h"
#include "kern/base/user_ptr.h"
#include "kern/thread/head.h"

struct kauth_cred;
struct vnode;

inline constexpr std::size_t MAXPATHLEN = 1024; /* with the NUL */
inline constexpr std::size_t KERNEL_NAME_MAX = 255;

enum nameiop : std::uint32_t {
    LOOKUP = 0,
    CREATE = 1, /* the name need not exist, as for RENAME: the vnode is then null */
    DELETE = 2,
    RENAME = 3,
};

enum : std::uint32_t {
    LOCKLEAF = 0x4,   /* when creating, the file system may return the new vnode locked, too */
    LOCKPARENT = 0x8, /* also return the directory, locked */
    TRYEMULROOT = 0x10,
    NOCACHE = 0x20,
    FOLLOW = 0x40, /* a symbolic link at the end, too */
    EMULROOTSET = 0x80,
    LOCKSHARED = 0x100,
    NOCROSSMOUNT = 0x800,
    RDONLY = 0x1000,
    ISDOTDOT = 0x2000,
    MAKEENTRY = 0x4000, /* the file system should put the result into the name cache */
    ISLASTCN = 0x8000,
    WILLBEDIR = 0x10000,
    ISWHITEOUT = 0x20000,
    DOWHITEOUT = 0x40000,
    REQUIREDIR = 0x80000, /* slashes follow */
    CREATEDIR = 0x200000,
    KEEPSLEAF = 0x400000, /* whoever removes or replaces the file has one more reference to it */
    NOCHROOT = 0x1000000,
    NONEXCLCREATE = 0x2000000,
    CREATEABOVE = 0x4000000, /* in a union, also where the name is below */

    NOFOLLOW = 0,
};

struct pathbuf {
    char *pb_path;
    char *pb_pathcopy; /* as it was, for those who want to tell it */
    unsigned pb_pathcopyuses;
    bool pb_keep;  /* whoever rewrites the path makes that copy first */
    bool pb_short; /* the text stands where there is no room for a longer one */
};

struct componentname {
    std::uint32_t cn_nameiop;
    std::uint32_t cn_flags;
    kauth_cred *cn_cred;
    const char *cn_nameptr; /* not terminated */
    std::size_t cn_namelen;
};

struct nameidata {
    vnode *ni_atdir; /* where relative paths begin; null: the current directory */
    pathbuf *ni_pathbuf;
    char *ni_pnbuf;
    vnode *ni_rootdir;
    vnode *ni_erootdir;
    vnode *ni_vp; /* out, as the next */
    vnode *ni_dvp;
    const char *ni_next;
    unsigned ni_loopcnt;
    componentname ni_cnd;

    /* With the rights of the current thread. */
    nameidata(nameiop operation, std::uint32_t flags, pathbuf *path, vnode *directory = nullptr)
        : ni_atdir(directory), ni_pathbuf(path), ni_pnbuf(nullptr), ni_rootdir(nullptr),
          ni_erootdir(nullptr), ni_vp(nullptr), ni_dvp(nullptr), ni_next(nullptr), ni_loopcnt(0),
          ni_cnd{operation, flags, cred_of(curlwp), nullptr, 0}
    {
    }
};

/* A path that is needed for a scope. Short ones from programs need no memory but this. */
class path_guard
{
public:
    explicit path_guard(pathbuf *path) : path_(path) {}
    explicit path_guard(user_ptr<const char> path);
    ~path_guard()
    {
        if (path_ && !(path_ == &own_ && own_.pb_short && !own_.pb_pathcopy))
            release();
    }
    path_guard(const path_guard &) = delete;
    path_guard &operator=(const path_guard &) = delete;

    int error() const { return error_; } /* of copying it in */
    operator pathbuf *() const { return path_; }

private:
    void release();

    char short_[48];
    pathbuf own_;
    pathbuf *path_ = nullptr;
    int error_ = 0;
};

/* How namei_simple_*() treat a final symbolic link, and the root of an emulated system. */
enum namei_simple_flags : int {
    NSM_NOFOLLOW_NOEMULROOT,
    NSM_NOFOLLOW_TRYEMULROOT,
    NSM_FOLLOW_NOEMULROOT,
    NSM_FOLLOW_TRYEMULROOT,
};

extern "C" {
int namei(nameidata *);
int relookup(vnode *directory, vnode **, componentname *, int unused);

/* The vnode comes back referenced and unlocked. */
int namei_simple_kernel(const char *path, namei_simple_flags, vnode **);
int nameiat_simple_kernel(vnode *directory, const char *path, namei_simple_flags, vnode **);
int namei_simple_user(user_ptr<const char> path, namei_simple_flags, vnode **);
int nameiat_simple_user(vnode *directory, user_ptr<const char> path, namei_simple_flags, vnode **);

/* For the server of remote files: from a directory, below the true root. */
int lookup_for_nfsd(nameidata *, vnode *directory, bool never_follow);
int lookup_for_nfsd_index(nameidata *, vnode *directory); /* a single name */

pathbuf *pathbuf_create(const char *path);                 /* null: no memory */
int pathbuf_copyin(user_ptr<const char> path, pathbuf **); /* ENAMETOOLONG, EFAULT, ENOMEM */
pathbuf *pathbuf_assimilate(char *buffer); /* of MAXPATHLEN bytes, from `pnbuf_cache` */
void pathbuf_destroy(pathbuf *);
void pathbuf_copystring(const pathbuf *, char *, std::size_t);
const char *pathbuf_stringcopy_get(pathbuf *);
void pathbuf_stringcopy_put(pathbuf *, const char *);

void pathbuf_rewrite(pathbuf *); /* comes before every change, and may move the text */
void pathbuf_restore(pathbuf *); /* as it was given, if it is kept: for another lookup */

/* In the file system, while the file loses this name: is there anybody who goes on to use it? */
bool namei_others_use(const componentname *, const vnode *);

std::uint32_t namei_hash(const char *name, const char **end);

/* The name cache. A null vnode: there is no such name. */
void cache_enter(vnode *directory, vnode *, const char *name, std::size_t length,
                 std::uint32_t flags);
bool cache_lookup(vnode *directory, const char *name, std::size_t length, std::uint32_t operation,
                  std::uint32_t flags, int *iswhiteout, vnode **);
/* The same, but the cache stays as it is, whatever the flags say. */
bool cache_lookup_raw(vnode *directory, const char *name, std::size_t length, std::uint32_t flags,
                      int *iswhiteout, vnode **);
/* The entry of a name that is about to change goes. Its vnode comes with a reference, or null. */
vnode *cache_withdraw(vnode *directory, const char *name, std::size_t length);
void cache_purge(vnode *);
void cache_purge1(vnode *, const char *name, std::size_t length, int flags);
void cache_purgevfs(struct mount *);
void cache_enter_id(vnode *, mode_t, uid_t, gid_t, bool valid);
}

/* Between these two the path can be told as it was given, though a lookup may rewrite it. */
inline void pathbuf_keep(pathbuf *pb)
{
    pb->pb_keep = true;
}
inline void pathbuf_unkeep(pathbuf *pb)
{
    if (!pb->pb_keep)
        pathbuf_stringcopy_put(pb, pb->pb_pathcopy);
    pb->pb_keep = false;
}
inline const char *pathbuf_as_given(const pathbuf *pb)
{
    return pb->pb_pathcopy ? pb->pb_pathcopy : pb->pb_path;
}
