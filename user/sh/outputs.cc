/*
 * Remembers the files that `>` and `>>` are about to change, so that they can be put back.
 * note_output() puts a record in front of outputs and has to run before the file is opened. An
 * outputs_for_now marks where that list stood; take() hands over what was added since, for
 * end_outputs() to free. Undoing touches only files that are empty by then.
 */
#include "../bin/streams.h"
#include "shell.h"
#include <stdlib.h>
#include <utility>

struct output {
    output *next;
    char *path;
    bool is_new;
    char *text; /* that was in it */
    ssize_t size;
};
static output *outputs;

outputs_for_now::outputs_for_now() : outer_(outputs) {}

outputs_for_now::~outputs_for_now()
{
    end_outputs(take(), false);
}

output *outputs_for_now::take()
{
    output **end = &outputs;
    while (*end != outer_)
        end = &(*end)->next;
    *end = nullptr;
    return std::exchange(outputs, outer_);
}

/* Larger files are lost: to read them would cost more than most commands. */
static constexpr ssize_t MOST_KEPT = 1024 * 1024;

void note_output(int how, const char *name)
{
    if (how != redirection::out && how != redirection::append)
        return;

    struct stat status = {};
    growing<char> path;
    auto *made = static_cast<output *>(malloc(sizeof(output)));

    if (name[0] != '/') {
        add_text(path, name_of_here());
        path.add('/');
    }
    add_text(path, name);
    char *const copy = strdup(path.terminated());
    if (!made || !copy)
        errx(NOT_UNDERSTOOD, "out of memory");
    *made = {.next = outputs, .path = copy};
    // Once the redirection has opened the file, it would exist and be empty, and both answers
    // would be lost.
    made->is_new = stat(name, &status) != 0 && errno == ENOENT;
    if (how == redirection::out && !made->is_new && S_ISREG(status.st_mode) &&
        status.st_size <= MOST_KEPT && (made->text = static_cast<char *>(malloc(status.st_size)))) {
        const int fd = open(name, O_RDONLY);
        made->size = read(fd, made->text, status.st_size);
        close(fd);
    }
    outputs = made;
}

static void undo(const output *first)
{
    for (const output *o = first; o; o = o->next) {
        struct stat status;
        // A file with something in it has been written to, and stays. A new file is looked at with
        // lstat(): where the name was a link that led nowhere, the link is no regular file and is
        // not removed.
        if ((o->is_new ? lstat : stat)(o->path, &status) != 0 || status.st_size != 0 ||
            !S_ISREG(status.st_mode))
            continue;
        if (o->is_new)
            unlink(o->path);
        if (o->size > 0) {
            const int fd = open(o->path, O_WRONLY);
            write_all(fd, o->text, o->size);
            close(fd);
        }
    }
}

void undo_outputs()
{
    undo(outputs);
    for (const job *j = jobs; j; j = j->next)
        if (j->refused && j->live == 0)
            undo(j->outputs);
}

void end_outputs(output *first, bool refused)
{
    if (refused)
        undo(first);
    while (first) {
        output *const gone = first;
        first = gone->next;
        free(gone->path);
        free(gone->text);
        free(gone);
    }
}

void leave_outputs()
{
    outputs = nullptr;
}
