#include "redirect.h"
#include "../bin/streams.h"
#include "shell.h"
#include <err.h>

bool expand_redirections(const redirection *r, redirections &expanded)
{
    for (; r; r = r->next) {
        const char *const word = r->how == redirection::literal    ? r->word
                                 : r->how == redirection::document ? expand_document(r->word)
                                                                   : expand_whole(r->word);
        if (!word)
            return false;
        expanded.add({nullptr, r->fd, r->how, word});
    }
    return true;
}

void move_descriptor(int from, int to)
{
    if (from != -1 && from != to) {
        dup2(from, to);
        close(from);
    }
}

/* The text comes through a pipe. What is longer than that is written by a process of its own. */
static int open_document(const char *text)
{
    int ends[2];
    if (pipe(ends) != 0)
        return -1;
    const std::size_t length = strlen(text);
    if (length <= 4096) {
        write_all(ends[1], text, length);
    } else if (fork() == 0) {
        close(ends[0]); /* or nobody would tell it that the reader has gone */
        write_all(ends[1], text, length);
        _exit(0);
    }
    close(ends[1]);
    return ends[0];
}

static bool redirect_one(const redirection &r)
{
    const char *const name = r.word;

    if (r.how == redirection::duplicate) {
        if (strcmp(name, "-") == 0) {
            close(r.fd);
            return true;
        }
        const bool is_number = is_digit(name[0]) && name[1] == '\0';
        if (dup2(is_number ? name[0] - '0' : -1, r.fd) != -1)
            return true;
        warn("%s", name);
        return false;
    }

    static constexpr int flags[] = {O_RDONLY, O_WRONLY | O_CREAT | O_TRUNC,
                                    O_WRONLY | O_CREAT | O_APPEND};
    const bool is_text = r.how == redirection::document || r.how == redirection::literal;
    const int fd = is_text ? open_document(name) : open(name, flags[r.how], 0666);
    if (fd == -1) {
        warn("%s", is_text ? "<<" : name);
        return false;
    }
    move_descriptor(fd, r.fd);
    return true;
}

bool redirect(redirections &wanted)
{
    for (const redirection &r : wanted)
        if (!redirect_one(r))
            return false;
    return true;
}

redirections_for_now::redirections_for_now(redirections &wanted)
{
    for (const redirection &r : wanted)
        saved_.add({r.fd, fcntl(r.fd, F_DUPFD_CLOEXEC, FIRST_OWN)});
    done_ = redirect(wanted);
}

int redirections_for_now::end(int status)
{
    int error = 0;

    for (; saved_.count() != 0; saved_.shorten(saved_.count() - 1)) {
        const auto [fd, copy] = saved_[saved_.count() - 1];
        /* Some file systems, such as a server's, tell only then that there was no room. */
        if (close(fd) != 0 && errno != EBADF)
            error = errno;
        move_descriptor(copy, fd);
    }
    if (error == 0)
        return status;
    errno = error;
    warn("output");
    return status != 0 ? status : 1;
}

/* What the descriptors stood for does not come back, and end() has to close it. */
void redirections_for_now::keep()
{
    for (descriptor &d : saved_)
        d = {d.copy, -1};
}
