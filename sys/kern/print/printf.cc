/* printf and its siblings: whole messages to the console, the log, terminals. */
#include "dev/tree/device.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/print/message.h"
#include "kern/print/msgbuf.h"

void wake_log_readers()
{
    // After a panic the text still goes into the ring, but no reader is woken.
    if (!panicstr)
        logwakeup();
}

void vprintf_flags(int flags, const char *format, va_list args)
{
    message whole;
    kprintf(format, flags, nullptr, nullptr, args);
}

void vprintf(const char *format, va_list args)
{
    vprintf_flags(KPR_CONS | KPR_LOG, format, args);
    // Comes after vprintf_flags has returned, so the readers find the whole message.
    wake_log_readers();
}

void printf(const char *format, ...)
{
    FORWARD(vprintf_flags, KPR_CONS | KPR_LOG, format);
}

void printf_nolog(const char *format, ...)
{
    FORWARD(vprintf_flags, KPR_CONS, format);
}

void printf_nostamp(const char *format, ...)
{
    FORWARD(vprintf_flags, KPR_CONS | KPR_NOSTAMP, format);
}

void printf_tolog(const char *format, ...)
{
    FORWARD(vprintf_flags, KPR_LOG, format);
}

void printf_flags(int flags, const char *format, ...)
{
    FORWARD(vprintf_flags, flags, format);
}

void device_printf(device *dev, const char *format, ...)
{
    // The name opens the line and so gets the time; the text that follows goes on in the same line
    // without one.
    printf("%s: ", device_xname(dev));
    FORWARD(vprintf, format);
}

void twiddle()
{
    static constinit unsigned turn = 0;
    // Covers both characters, so that the bar and its backspace stay together. The backspace lets
    // the next bar overwrite this one.
    message whole;
    putchar("|/-\\"[turn++ % 4], KPR_CONS | KPR_NOSTAMP, nullptr);
    putchar('\b', KPR_CONS | KPR_NOSTAMP, nullptr);
}
