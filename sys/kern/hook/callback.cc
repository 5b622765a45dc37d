#include "kern/hook/callback.h"

void callback_head_init(callback_head *ch, int ipl) HAS_IT_ALONE
{
    mutex_init(&ch->ch_mutex, MUTEX_DEFAULT, ipl);
    cv_init(&ch->ch_waitcv, "callback");
    ch->ch_entries.init();
    ch->ch_cursor = nullptr;
    ch->ch_nentries = 0;
    ch->ch_running = 0;
}

void callback_head_destroy(callback_head *ch)
{
    cv_destroy(&ch->ch_waitcv);
    mutex_destroy(&ch->ch_mutex);
}

void callback_register(callback_head *ch, callback_entry *ce, void *object,
                       int (*function)(callback_entry *, void *, void *))
{
    KASSERT_TEXT(function, "fn != NULL");
    ce->ce_func = function;
    ce->ce_arg = object;

    mutex_guard guard(ch->ch_mutex);
    ch->ch_entries.push_back(ce);
    ch->ch_nentries++;
}

void callback_unregister(callback_head *ch, callback_entry *ce)
{
    mutex_guard guard(ch->ch_mutex);

    while (ch->ch_running > 0)
        cv_wait(&ch->ch_waitcv, &ch->ch_mutex);
    if (ch->ch_cursor == ce)
        ch->ch_cursor = ch->ch_entries.next(ce);
    ch->ch_entries.remove(ce);
    ch->ch_nentries--;
}

static int run_next(callback_head *ch, void *argument)
{
    KASSERT(ch->ch_running > 0);
    callback_entry *ce = ch->ch_cursor ? ch->ch_cursor : ch->ch_entries.first();
    KASSERT(ce != NULL);
    KASSERT(ce->ce_func != NULL);

    int result = ce->ce_func(ce, ce->ce_arg, argument);
    ch->ch_cursor = ch->ch_entries.next(ce);
    return result;
}

int callback_run_roundrobin(callback_head *ch, void *argument)
{
    mutex_enter(&ch->ch_mutex);
    ch->ch_running++;
    int left = ch->ch_nentries;
    mutex_exit(&ch->ch_mutex);

    int result = 0;
    while (left-- > 0 && result == 0)
        result = run_next(ch, argument);

    mutex_guard guard(ch->ch_mutex);
    KASSERT(ch->ch_running > 0);
    if (--ch->ch_running == 0)
        cv_broadcast(&ch->ch_waitcv);
    return result;
}
