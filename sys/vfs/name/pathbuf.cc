/*
 * Keeps the text of a path either in a MAXPATHLEN buffer from pnbuf_cache or, while pb_short is
 * set, in the small array of a path_guard. Whoever changes the text calls pathbuf_rewrite() first,
 * which saves the copy asked for and moves short text to a full buffer. Copies are counted, and
 * the last one must be put back before the path is freed.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vfs_impl.h"
#include <utility>

static_assert(sizeof(path_buffer) == MAXPATHLEN);

// Takes the address of the text for that of the buffer, so nothing may stand before the text in
// it.
static path_buffer *buffer_of(char *path)
{
    return reinterpret_cast<path_buffer *>(path);
}

// The buffer is taken over, not copied: pathbuf_destroy() gives it back to the cache.
pathbuf *pathbuf_assimilate(char *buffer)
{
    auto *pb = kmem_new<pathbuf>();
    pb->pb_path = buffer;
    return pb;
}

static pathbuf *pathbuf_create_raw()
{
    path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
    return buffer ? pathbuf_assimilate(buffer->text) : nullptr;
}

static void free_text(pathbuf *pb)
{
    KASSERT(pb->pb_pathcopyuses == 0);
    KASSERT_TEXT(!pb->pb_pathcopy, "pb->pb_pathcopy == NULL");
    if (!pb->pb_short)
        pool_cache_put(pnbuf_cache, buffer_of(pb->pb_path));
}

void pathbuf_destroy(pathbuf *pb)
{
    free_text(pb);
    kmem_delete(pb);
}

pathbuf *pathbuf_create(const char *path)
{
    pathbuf *pb = pathbuf_create_raw();
    // strlcpy() returns the full length of the source: 1023 characters fit, 1024 do not.
    if (pb && strlcpy(pb->pb_path, path, MAXPATHLEN) >= MAXPATHLEN)
        panic("kernel path too long in pathbuf_create");
    return pb;
}

int pathbuf_copyin(user_ptr<const char> path, pathbuf **pbp)
{
    pathbuf *pb = pathbuf_create_raw();
    if (!pb)
        return ENOMEM;
    if (int error = copyinstr(path, pb->pb_path, MAXPATHLEN, nullptr)) {
        pathbuf_destroy(pb);
        return error;
    }
    *pbp = pb;
    return 0;
}

void pathbuf_copystring(const pathbuf *pb, char *buffer, std::size_t size)
{
    strlcpy(buffer, pb->pb_path, size);
}

const char *pathbuf_stringcopy_get(pathbuf *pb)
{
    // Only the first user copies; later ones share that text, even if the path was rewritten in
    // between.
    if (pb->pb_pathcopyuses == 0) {
        pb->pb_pathcopy = pool_cache_get(pnbuf_cache, PR_WAITOK)->text;
        strlcpy(pb->pb_pathcopy, pb->pb_path, MAXPATHLEN);
    }
    pb->pb_pathcopyuses++;
    return pb->pb_pathcopy;
}

void pathbuf_stringcopy_put(pathbuf *pb, const char *string)
{
    KASSERT_TEXT(string == pb->pb_pathcopy, "str == pb->pb_pathcopy");
    KASSERT(pb->pb_pathcopyuses > 0);
    if (--pb->pb_pathcopyuses == 0)
        pool_cache_put(pnbuf_cache, buffer_of(std::exchange(pb->pb_pathcopy, nullptr)));
}

void pathbuf_rewrite(pathbuf *pb)
{
    if (pb->pb_keep) {
        // Cleared so that a second rewrite does not copy changed text. The use counted here is the
        // one that pathbuf_unkeep() puts back when it finds the flag cleared.
        pb->pb_keep = false;
        pathbuf_stringcopy_get(pb);
    }
    if (pb->pb_short) {
        path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
        strlcpy(buffer->text, pb->pb_path, MAXPATHLEN);
        // Pointers into the old text do not follow; callers must read pb_path again.
        pb->pb_path = buffer->text;
        pb->pb_short = false;
    }
}

void pathbuf_restore(pathbuf *pb)
{
    if (pb->pb_pathcopy)
        strlcpy(pb->pb_path, pb->pb_pathcopy, MAXPATHLEN);
}

path_guard::path_guard(user_ptr<const char> path)
{
    own_ = {.pb_path = short_, .pb_short = true};
    // Up to 47 characters fit with the NUL. Only a longer path costs a buffer and a second copy
    // from the program.
    error_ = copyinstr(path, short_, sizeof(short_), nullptr);
    if (error_ == ENAMETOOLONG) {
        path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
        own_ = {.pb_path = buffer->text};
        if ((error_ = copyinstr(path, buffer->text, MAXPATHLEN, nullptr)))
            pool_cache_put(pnbuf_cache, buffer);
    }
    // After an error path_ stays null, and the destructor has nothing to release.
    if (error_ == 0)
        path_ = &own_;
}

void path_guard::release()
{
    // own_ is part of the guard, so only its text is freed, not the pathbuf itself.
    if (path_ == &own_)
        free_text(path_);
    else
        pathbuf_destroy(path_);
}
