/*
 * Records for a program that their handler makes while it has in hand what others need: a lock, a
 * process, a mount. They are copied out when it has let go of that, since the program's buffer may
 * lie on a server that does not answer.
 *
 *     sysctl_records records(l, sizeof(record), sizeof(record), r->oldp);
 *     ... lock; add() until is_full(); unlock; copy_out(); again, and once more at the end
 */
#pragma once

#include "kern/base/user_ptr.h"
#include <cstddef>

struct lwp;

class sysctl_records
{
public:
    /*
     * `element`: what the program wants for each, more than the record or less. `most`: how many
     * are copied out at once; 0: what a page has room for.
     */
    sysctl_records(lwp *, std::size_t size, std::size_t element, user_ptr<char> to,
                   std::size_t most = 0);
    ~sysctl_records();
    sysctl_records(const sysctl_records &) = delete;
    sysctl_records &operator=(const sysctl_records &) = delete;

    bool is_full() const { return count_ == most_; }
    void *add(); /* zeroed; there is room for it */
    int copy_out();
    user_ptr<char> end() const { return to_; } /* of what has been copied out */

private:
    lwp *const l_;
    const std::size_t size_, element_, most_;
    user_ptr<char> to_;
    std::size_t count_ = 0;
    char *const records_;
};
