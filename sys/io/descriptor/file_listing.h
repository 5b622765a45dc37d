/*
 * Listings of open files for programs: a record for each file, or for each descriptor. The files
 * are found in the tables of all processes, each under its table's lock and its own.
 */
#pragma once

#include "io/descriptor/filedesc.h"
#include "kern/sysctl/sysctl.h"

struct file_listing {
    const sysctl_request *request;
    void (*describe)(const file_listing &, const proc *, unsigned fd, const fdfile *, const file *,
                     void *record);
    /* Only these files, whoever has them. Null: all that the caller may see. */
    bool (*wants)(const file_listing &, const file *) = nullptr;
    const void *wanted = nullptr; /* for these functions */
    std::size_t size;             /* of a record */
    std::size_t element;          /* what the caller wants for each: more, or less */
    bool expose;                  /* kernel addresses */
    bool once;                    /* a file in several tables */
    pid_t only = 0;               /* one process; 0: all */
    user_ptr<char> to;
    std::size_t room;
    int count;              /* records that the caller wants */
    std::size_t needed = 0; /* for all that there are */
};

int list_files(file_listing &);

/* Kernel addresses as who may not see them gets them: different, and always the same. */
template <class Word, class T>
void show_address(const file_listing &ls, Word &to, T *pointer)
{
    const Word value = reinterpret_cast<std::uintptr_t>(pointer);
    if (ls.expose)
        to = value;
    else
        hash_value(&to, sizeof(to), &value, sizeof(value));
}
