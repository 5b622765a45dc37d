#include "../bin/streams.h"
#include "shell.h"

struct output {
    output *next;
    const char *path;
    bool is_new;
    char *text; /* that was in it */
    ssize_t size;
};
static output *outputs;

outputs_for_now::outputs_for_now() : outer_(outputs) {}

outputs_for_now::~outputs_for_now()
{
    outputs = outer_;
}

/* Large files are lost: to read them would cost more than most commands. */
static constexpr ssize_t MOST_KEPT = 1024 * 1024;

void note_output(int how, const char *name)
{
    if (how != redirection::out && how != redirection::append)
        return;

    struct stat status = {};
    growing<char> path;
    auto *made = static_cast<output *>(take_scratch(sizeof(output)));

    if (name[0] != '/') {
        add_text(path, name_of_here());
        path.add('/');
    }
    add_text(path, name);
    *made = {.next = outputs, .path = path.terminated()};
    made->is_new = stat(name, &status) != 0 && errno == ENOENT;
    if (how == redirection::out && !made->is_new && S_ISREG(status.st_mode) &&
        status.st_size <= MOST_KEPT) {
        const int fd = open(name, O_RDONLY);
        made->text = static_cast<char *>(take_scratch(status.st_size));
        made->size = read(fd, made->text, status.st_size);
        close(fd);
    }
    outputs = made;
}

void undo_outputs()
{
    for (const output *o = outputs; o; o = o->next) {
        struct stat status;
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

void forget_outputs()
{
    outputs = nullptr;
}
