/* The names in a folder. */
#pragma once

#include <dirent.h>
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Reads all names of a folder into memory and closes it before anybody sees one, so that a deed
   can go down into folders without keeping those above open. The names have the order of
   readdir(), with . and .. among them, until sorted() puts them in byte order. A failure is kept
   in error(), beside the names that were read before it. */
inline void sort_names(char **names, unsigned count)
{
    qsort(names, count, sizeof(char *), [](const void *a, const void *b) {
        return strcmp(*static_cast<char *const *>(a), *static_cast<char *const *>(b));
    });
}

class folder
{
public:
    explicit folder(const char *path) : folder(opendir(path)) {}
    explicit folder(DIR *dir) /* which is closed then; null: `errno` says why */
    {
        const dirent *entry;

        if (!dir) {
            error_ = errno;
            return;
        }
        /* At the end `errno` stays what it is. */
        while ((errno = 0, entry = readdir(dir)) && add(entry->d_name))
            continue;
        /* An entry in hand means that add() gave up, thus ENOMEM; without one, `errno` tells the
           end, which is 0, from a failed read. */
        error_ = entry ? ENOMEM : errno;
        closedir(dir);
    }
    ~folder()
    {
        for (unsigned i = 0; i < count_; i++)
            free(names_[i]);
        free(names_);
    }
    folder(const folder &) = delete;
    folder &operator=(const folder &) = delete;

    int error() const { return error_; } /* why these may not be all */
    char **begin() const { return names_; }
    char **end() const { return names_ + count_; }
    const folder &sorted()
    {
        sort_names(names_, count_);
        return *this;
    }

private:
    bool add(const char *name)
    {
        if (count_ == room_) {
            /* Room for 64 names at first, then for 128, 256 and so on. */
            const unsigned room = room_ ? 2 * room_ : 64;
            auto **larger = static_cast<char **>(malloc(room * sizeof(char *)));
            if (!larger)
                return false;
            if (count_ != 0)
                memcpy(larger, names_, count_ * sizeof(char *));
            free(names_);
            names_ = larger;
            room_ = room;
        }
        names_[count_] = strdup(name);
        /* Counts only a name that could be copied, as end() and the destructor go by `count_`. */
        return names_[count_] && ++count_;
    }

    char **names_ = nullptr;
    unsigned count_ = 0, room_ = 0;
    int error_;
};

inline bool is_dots(const char *name)
{
    return strcmp(name, ".") == 0 || strcmp(name, "..") == 0;
}

struct path_inside {
    char text[2048]; /* longer than any path may be */

    path_inside(const char *folder, const char *name)
    {
        const std::size_t length = strlen(folder);
        /* "dir" and "a" give "dir/a", but "/" and "a" give "/a". */
        const char *const slash = length != 0 && folder[length - 1] == '/' ? "" : "/";
        snprintf(text, sizeof(text), "%s%s%s", folder, slash, name);
    }
};

/* Calls deed(path, name) for all in a folder. Whether all could be read, and each gave true. */
template <class Deed>
bool for_each_inside(const char *path, Deed deed)
{
    folder names(path);
    bool all = names.error() == 0;

    if (!all) {
        errno = names.error();
        warn("%s", path);
    }
    /* The deed stands before `&& all`, so that a failure does not keep it from the other names.
       Its path lasts only for the call. */
    for (const char *name : names.sorted())
        if (!is_dots(name))
            all = deed(path_inside(path, name).text, name) && all;
    return all;
}
