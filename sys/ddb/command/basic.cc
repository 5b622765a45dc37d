/*
 * Carries out the commands that call a kernel function, reboot or dump. db_fncall reads the
 * function and its arguments from the line itself, so the command loop can hand it a line with
 * nothing parsed. Reboot and dump both end in leave_for_good, which drops the debugger's error
 * recovery before kern_reboot and does not return.
 */
#include "ddb/command/basic.h"
#include "abi/reboot.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/ddb/registers.h"
#include "ddb/lex.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sync/lockdebug.h"
#include "machine/ipl.h"

static constexpr int MAX_ARGUMENTS = 10;

/* What stands between the brackets, and zeroes. */
static void read_call_arguments(db_value (&arguments)[MAX_ARGUMENTS])
{
    int count = 0;

    // Empty brackets are allowed; the zeroes that the caller put in stay.
    if (!db_expression(&arguments[0])) {
        if (db_read_token() != TK_RPAREN)
            db_error("?\n");
        return;
    }
    // The count is the index of the next argument. A comma after the tenth brings it to 10, which
    // is refused before anything is written behind the array.
    while (++count) {
        const db_token token = db_read_token();
        if (token == TK_RPAREN)
            return;
        if (token != TK_COMMA)
            db_error("?\n");
        if (count == MAX_ARGUMENTS)
            db_error("Too many arguments\n");
        arguments[count] = db_expression_or("Argument missing\n");
    }
}

/* call function[(argument, ...)] */
void db_fncall(std::uint32_t, bool, std::uint32_t, const char *)
{
    db_value function, a[MAX_ARGUMENTS] = {};

    if (!db_expression(&function))
        return db_reject("Bad function\n");
    const db_token token = db_read_token();
    if (token == TK_LPAREN)
        read_call_arguments(a);
    else
        db_unread_token(token);
    db_skip_to_eol();

    using any_function = db_value (*)(db_value, db_value, db_value, db_value, db_value, db_value,
                                      db_value, db_value, db_value, db_value);
    // All ten are passed whatever was typed; under the MIPS calling convention a function that
    // takes fewer does not notice the rest.
    const auto call = reinterpret_cast<any_function>(function);
    db_printf("%s\n",
              db_num_to_str(call(a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9])));
}

/*
 * Errors on the way down are the system's again. Nobody waits for a file system who was stopped in
 * the kernel, as its locks or the disk's may be his own.
 */
[[noreturn]] static void leave_for_good(const char *reason, int howto)
{
    // Taken from the registers saved on entry, so it tells what was interrupted, not the mode the
    // debugger runs in.
    const bool in_program = ddb_regs[TF_SR] & MIPS_SR_KSU_USER;

    db_recover = nullptr;
    panicstr = reason;
    if (in_program) {
        spl0();
    } else {
        doing_shutdown = 1;
        howto |= HOWTO_NOSYNC;
    }
    kern_reboot(howto, nullptr);
}

void db_reboot_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    db_value howto;

    if (!db_expression(&howto))
        howto = 0;
    db_expect_eol();
    lockdebug_dismiss();
    leave_for_good("reboot forced via kernel debugger", howto);
}

void db_sync_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    leave_for_good("dump forced via kernel debugger", HOWTO_DUMP);
}
