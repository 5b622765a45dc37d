/* Reports on devices that are being configured; the boot flags choose what is shown. */
#include "dev/tree/device.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/print/message.h"

// report_error() adds to it whatever the boot flags say, and aprint_get_error_count() takes it
// back to 0; both hold a `message` meanwhile, so that no count gets lost between them.
static constinit int aprint_error_count = 0;

/* Each gives the sinks of its kind of report; 0: say nothing. */
static int verbose_sinks()
{
    return KPR_LOG | (boothowto & HOWTO_VERBOSE ? KPR_CONS : 0);
}

static int normal_sinks()
{
    // Verbose overrides quiet and silent here: HOWTO_VERBOSE | HOWTO_SILENT goes to
    // verbose_sinks(), which then gives console and log. The log is in every result, so an error
    // is at least logged.
    return boothowto & (HOWTO_QUIET | HOWTO_SILENT) ? verbose_sinks() : KPR_CONS | KPR_LOG;
}

static int naive_sinks()
{
    int asked = boothowto & (HOWTO_QUIET | HOWTO_VERBOSE | HOWTO_SILENT);
    // Quiet has to be the only one of the three: with HOWTO_QUIET | HOWTO_VERBOSE `asked` equals
    // neither flag alone, and nothing is shown.
    return asked == HOWTO_QUIET ? KPR_CONS : 0;
}

static int debug_sinks()
{
    return boothowto & HOWTO_DEBUG ? KPR_CONS | KPR_LOG : 0;
}

static void aprint_say(int sinks, const char *format, ...)
{
    FORWARD(kprintf, format, sinks, nullptr, nullptr);
}

static void aprint_report(int sinks, const char *name, const char *format, va_list args)
{
    // Leaves before the lock is taken, so a report that has no sink costs no wait for it.
    if (sinks == 0)
        return;
    // Name and text are two calls of kprintf(), which takes no lock itself; this keeps other
    // messages out from between them.
    message whole;
    if (name)
        aprint_say(sinks, "%s: ", name);
    kprintf(format, sinks, nullptr, nullptr, args);
}

static void report_error(const char *name, const char *format, va_list args)
{
    int sinks = normal_sinks();
    message whole;
    aprint_error_count++;
    if (name)
        aprint_say(sinks, "%s: ", name);
    // Only the log gets these words. For a name of wd0 the log has "wd0: autoconfiguration error:
    // ..." and the console "wd0: ...", provided the flags let it show errors.
    aprint_say(KPR_LOG, "autoconfiguration error: ");
    kprintf(format, sinks, nullptr, nullptr, args);
}

static const char *aprint_name_of(device *dv)
{
    KASSERT(dv != NULL);
    return device_xname(dv);
}

void aprint_normal(const char *format, ...)
{
    FORWARD(aprint_report, normal_sinks(), nullptr, format);
    wake_log_readers();
}

void aprint_normal_dev(device *dv, const char *format, ...)
{
    FORWARD(aprint_report, normal_sinks(), aprint_name_of(dv), format);
    wake_log_readers();
}

void aprint_error(const char *format, ...)
{
    FORWARD(report_error, nullptr, format);
    wake_log_readers();
}

void aprint_error_dev(device *dv, const char *format, ...)
{
    FORWARD(report_error, aprint_name_of(dv), format);
    wake_log_readers();
}

void aprint_verbose(const char *format, ...)
{
    FORWARD(aprint_report, verbose_sinks(), nullptr, format);
    wake_log_readers();
}

void aprint_verbose_dev(device *dv, const char *format, ...)
{
    FORWARD(aprint_report, verbose_sinks(), aprint_name_of(dv), format);
    wake_log_readers();
}

void aprint_naive(const char *format, ...)
{
    // No wakeup follows: naive_sinks() never includes the log, so its readers have nothing new.
    FORWARD(aprint_report, naive_sinks(), nullptr, format);
}

void aprint_naive_dev(device *dv, const char *format, ...)
{
    FORWARD(aprint_report, naive_sinks(), aprint_name_of(dv), format);
}

void aprint_debug(const char *format, ...)
{
    FORWARD(aprint_report, debug_sinks(), nullptr, format);
}

void aprint_debug_dev(device *dv, const char *format, ...)
{
    FORWARD(aprint_report, debug_sinks(), aprint_name_of(dv), format);
}

void aprint_named(report_kind kind, const char *name, const char *format, va_list args)
{
    switch (kind) {
    case report_kind::normal:
        aprint_report(normal_sinks(), name, format, args);
        break;
    case report_kind::error:
        report_error(name, format, args);
        break;
    case report_kind::verbose:
        aprint_report(verbose_sinks(), name, format, args);
        break;
    case report_kind::naive:
        return aprint_report(naive_sinks(), name, format, args);
    case report_kind::debug:
        return aprint_report(debug_sinks(), name, format, args);
    }
    wake_log_readers();
}

int aprint_get_error_count()
{
    // Reading and clearing are one step under the lock; an error reported meanwhile counts for the
    // next call.
    message whole;
    int count = aprint_error_count;
    aprint_error_count = 0;
    return count;
}
