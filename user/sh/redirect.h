/* Where commands read from and write to. */
#pragma once

#include "command.h"

/* From here on descriptors are the shell's own: scripts can only name those below. */
inline constexpr int FIRST_OWN = 10;

/* With their words expanded. */
using redirections = growing<redirection>;

bool expand_redirections(const redirection *, redirections &);
bool redirect(redirections &); /* false, after a complaint: not all could be done */

/* For what runs in the shell itself. */
class redirections_for_now
{
public:
    explicit redirections_for_now(redirections &wanted);
    ~redirections_for_now() { end(0); }
    redirections_for_now(const redirections_for_now &) = delete;
    redirections_for_now &operator=(const redirections_for_now &) = delete;

    explicit operator bool() const { return done_; }

    /* Gives the status, or another one if output got lost. */
    int end(int status);
    void keep();

private:
    struct descriptor {
        int fd, copy;
    };
    growing<descriptor> saved_;
    bool done_;
};
