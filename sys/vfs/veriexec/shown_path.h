/* Paths in messages about files that have fingerprints, or should have one. */
#pragma once

#include "kern/alloc/kmem.h"
#include "lib/libkern/text.h"

/* A path as whoever loads or uses a file has written it, fit for the console. */
class shown_path
{
public:
    explicit shown_path(const char *path) : text_(kmem_strdupsize(path, &length_, KM_SLEEP))
    {
        silence_controls(text_);
    }
    ~shown_path() { kmem_free(text_, length_ + 1); }
    shown_path(const shown_path &) = delete;
    shown_path &operator=(const shown_path &) = delete;

    const char *text() const { return text_; }

private:
    std::size_t length_; /* of the path: the text may be shorter */
    char *text_;
};
