/* Log records: a priority, then text, in the message buffer. */
#include "kern/base/assert.h"
#include "kern/print/message.h"
#include "kern/print/msgbuf.h"
#include "kern/time/timer/ratecheck.h"

void klogpri(int priority)
{
    KASSERT_TEXT((priority & KLOG_PRI) == 0, "(level & KLOG_PRI) == 0");
    putchar(priority | KLOG_PRI, KPR_LOG, nullptr);
}

void logpri(int priority)
{
    message whole;
    klogpri(priority);
}

/* While nobody reads the log device, the console shows what would be missed. */
static void log_record(const char *format, va_list args)
{
    kprintf(format, KPR_LOG, nullptr, nullptr, args);
    if (!log_open)
        kprintf(format, KPR_CONS, nullptr, nullptr, args);
}

void vlog(int priority, const char *format, va_list args)
{
    {
        message whole;
        klogpri(priority);
        log_record(format, args);
    }
    logwakeup();
}

void log(int priority, const char *format, ...)
{
    FORWARD(vlog, priority, format);
}

void addlog(const char *format, ...)
{
    {
        message whole;
        FORWARD(log_record, format);
    }
    logwakeup();
}

/* One message in ten seconds for each table: anybody can ask for more than there is. */
static bool may_complain_about(const char *table)
{
    static constexpr timeval interval = {10, 0};
    static constinit struct {
        const char *table;
        timeval last;
    } complaints[8] = {};

    for (auto &complaint : complaints) {
        if (!complaint.table)
            complaint.table = table;
        if (complaint.table == table)
            return ratecheck(&complaint.last, &interval);
    }
    return true;
}

void tablefull(const char *table, const char *hint)
{
    if (!may_complain_about(table))
        return;
    if (hint)
        log(LOG_ERR, "%s: table is full - %s\n", table, hint);
    else
        log(LOG_ERR, "%s: table is full\n", table);
}
