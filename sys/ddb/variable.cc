/*
 * Keeps the debugger's settings and gives access to them in two ways: as $variables on its command
 * line and as sysctl nodes. Both work on the same integers, so a change by one is seen by the
 * other. On the command line the machine's registers are variables too; each entry brings the
 * function that reads or writes it, so the commands need not know which kind they have. The
 * command to run on entry is reached here by sysctl alone, with a check of its own.
 */
#include "ddb/variable.h"
#include "arch/mips/ddb/registers.h"
#include "ddb/access.h"
#include "ddb/command/command.h"
#include "ddb/output.h"
#include "ddb/symbol.h"
#include "kern/auth/kauth.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

constinit int db_fromconsole = 1;
constinit int db_onpanic = 1;
constinit int db_tee_msgbuf = 0;
constinit int db_panicstackframes = 65535;
constinit int db_dumpstack = 1;

// Serves all entries of db_vars, whose valuep points to an ordinary int. Any operation other than
// DB_VAR_GET stores.
static int db_rw_internal_variable(const db_var_entry *variable, db_value *value, int operation)
{
    if (operation == DB_VAR_GET)
        *value = *variable->valuep;
    else
        *variable->valuep = *value;
    return 0;
}

static constexpr db_var_entry db_vars[] = {
    {"fromconsole", &db_fromconsole, db_rw_internal_variable},
    {"maxoff", &db_maxoff, db_rw_internal_variable},
    {"maxwidth", &db_max_width, db_rw_internal_variable},
    {"lines", &db_max_line, db_rw_internal_variable},
    {"onpanic", &db_onpanic, db_rw_internal_variable},
    {"panicstackframes", &db_panicstackframes, db_rw_internal_variable},
    {"dumpstack", &db_dumpstack, db_rw_internal_variable},
    {"radix", &db_radix, db_rw_internal_variable},
    {"tabstops", &db_tab_stop_width, db_rw_internal_variable},
    {"tee_msgbuf", &db_tee_msgbuf, db_rw_internal_variable},
};

void db_read_variable(const db_var_entry *variable, db_value *value)
{
    variable->fcn(variable, value, DB_VAR_GET);
}

void db_write_variable(const db_var_entry *variable, db_value value)
{
    variable->fcn(variable, &value, DB_VAR_SET);
}

// Takes the name from the next token. The settings are searched before the registers, so a setting
// would win if both had the same name. An unknown name ends in db_error, which does not come back;
// hence there is no return at the end.
const db_var_entry *db_find_variable()
{
    if (db_read_token() == TK_IDENT) {
        for (const db_var_entry &variable : db_vars)
            if (strcmp(variable.name, db_tok_string) == 0)
                return &variable;
        for (const db_var_entry &variable : db_regs)
            if (strcmp(variable.name, db_tok_string) == 0)
                return &variable;
    }
    db_error("Unknown variable\n");
}

db_value db_get_variable()
{
    db_value value;
    db_read_variable(db_find_variable(), &value);
    return value;
}

/* set $name [=] expression */
void db_set_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    if (db_read_token() != TK_DOLLAR)
        db_error("Unknown variable\n");
    const db_var_entry *variable = db_find_variable();
    const db_token token = db_read_token();
    // The = may be left out. Any other token already belongs to the expression and has to be put
    // back.
    if (token != TK_EQ)
        db_unread_token(token);
    const db_value value = db_expression_or("No value\n");
    // The whole line is read before anything is written, so a missing value or a stray word at the
    // end leaves the variable as it was.
    db_expect_eol();

    db_value before;
    db_read_variable(variable, &before);
    // The old and the new value are printed by separate calls, so the text of the first is used up
    // before db_num_to_str makes the second.
    db_printf("$%s\t\t%s = ", variable->name, db_num_to_str(before));
    db_printf("%s\n", db_num_to_str(value));
    db_write_variable(variable, value);
}

// Prints each register as a number and, where a symbol is near enough, also as name and offset.
// The place where the program stopped follows, with its instruction.
void db_show_regs(std::uint32_t, bool, std::uint32_t, const char *)
{
    for (const db_var_entry &variable : db_regs) {
        db_value value;
        std::uint32_t offset;
        const char *name;
        char text[24];

        db_read_variable(&variable, &value);
        db_printf("%-12s%s", variable.name, db_num_to_str(value));
        const std::uint32_t symbol = db_search_symbol(std::uint32_t(value), DB_STGY_DATA, &offset);
        // A symbol of 0 yields a null name, and then the number stands alone.
        db_symbol_values(symbol, &name, nullptr);
        if (name && offset <= std::uint32_t(db_maxoff)) {
            db_printf("\t%s", name);
            if (offset != 0) {
                // An offset of 0 is left out: the register points at the symbol itself.
                db_format_radix(text, sizeof(text), offset, true);
                db_printf("+%s", text);
            }
        }
        db_printf("\n");
    }
    db_print_loc_and_inst(ddb_regs[TF_PC]);
}

/* It can write to memory, and a program can have the debugger enter. */
static int set_command_on_enter(const sysctl_request *request, const sysctlnode *node)
{
    // The right is asked for only when a new value comes from a thread. Reading needs none, and
    // neither does a request without a thread. A refusal returns before sysctl_lookup can store
    // anything.
    if (request->newp && request->l)
        if (int error = kauth_authorize_machdep(cred_of(request->l), KAUTH_MACHDEP_DEVMEM))
            return error;
    return sysctl_lookup(request, node);
}

void sysctl_ddb_setup(sysctllog **)
{
    constexpr std::uint32_t writable = CTLFLAG_PERMANENT | CTLFLAG_READWRITE;
    // The first seven have fixed numbers, which programs may use in place of the names, so they
    // must not be changed. CTL_CREATE lets the system choose a number, and such nodes are found by
    // name. The string is the one item with a size, the length of its buffer, and with a handler.
    const sysctl_item items[] = {
        {.number = 1, .name = "radix", .type = CTLTYPE_INT, .flags = writable, .data = &db_radix},
        {.number = 2, .name = "maxoff", .type = CTLTYPE_INT, .flags = writable, .data = &db_maxoff},
        {.number = 3,
         .name = "maxwidth",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_max_width},
        {.number = 4,
         .name = "lines",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_max_line},
        {.number = 5,
         .name = "tabstops",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_tab_stop_width},
        {.number = 6,
         .name = "onpanic",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_onpanic},
        {.number = 7,
         .name = "fromconsole",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_fromconsole},
        {.number = CTL_CREATE,
         .name = "tee_msgbuf",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_tee_msgbuf},
        {.number = CTL_CREATE,
         .name = "commandonenter",
         .type = CTLTYPE_STRING,
         .flags = writable,
         .data = db_cmd_on_enter,
         .size = DB_LINE_SIZE,
         .handler = set_command_on_enter},
        {.number = CTL_CREATE,
         .name = "panicstackframes",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_panicstackframes},
        {.number = CTL_CREATE,
         .name = "dumpstack",
         .type = CTLTYPE_INT,
         .flags = writable,
         .data = &db_dumpstack},
    };
    sysctl_create_items(CTL_DDB, items);
}
