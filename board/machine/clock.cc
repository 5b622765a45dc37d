/*
 * Keeps waiting events in a list sorted by time and linked through the events themselves, so
 * queueing walks the list while the next one due is at its head.
 */
#include "machine/clock.h"

namespace board
{

event::~event()
{
    if (queue_)
        queue_->cancel(*this);
}

void clock::at(cycles when, event &e)
{
    cancel(e);
    event **link = &first_;
    while (*link && (*link)->when_ <= when)
        link = &(*link)->next_;
    e.when_ = when;
    e.queue_ = this;
    e.next_ = *link;
    *link = &e;
}

void clock::cancel(event &e)
{
    if (!e.queue_)
        return;
    event **link = &first_;
    while (*link != &e)
        link = &(*link)->next_;
    *link = e.next_;
    e.queue_ = nullptr;
    e.next_ = nullptr;
}

void clock::advance_to(cycles when)
{
    while (first_ && first_->when_ <= when) {
        event &due = *first_;
        if (due.when_ > now_)
            now_ = due.when_;
        // Unlinked before it fires, so that the callback can queue the same event again.
        cancel(due);
        due.fire_();
    }
    if (when > now_)
        now_ = when;
}

} // namespace board
