/*
 * Reads lines, finds the command that each one means and runs it until db_cmd_loop_done is set.
 * For a line, db_command has db_read_command follow the words through the command lists,
 * read_arguments parse modifier, address and count, and run_command call the function and move the
 * position on. An empty line runs the last command again from db_next. An error returns to the
 * label in db_recover, which a loop points to its own while it runs and restores when it ends.
 */
#include "ddb/command/command.h"
#include "abi/errno.h"
#include "arch/mips/ddb/plant.h"
#include "ddb/command/basic.h"
#include "ddb/input.h"
#include "ddb/output.h"
#include "dev/switch/cons.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"

struct db_cmd_tbl_node {
    const db_cmd_entry *table;
    tailq_link<db_cmd_tbl_node> next;
};

using command_list = tailq<db_cmd_tbl_node, &db_cmd_tbl_node::next>;

// Static, so that the built-in commands need no allocator. Node i goes into list i, so the order
// has to match the list numbers.
static constinit db_cmd_tbl_node builtins[] = {
    {db_command_table, {}}, {db_show_cmds, {}}, {db_machine_command_table, {}}};
static constinit command_list lists[3] = {};

constinit char db_cmd_on_enter[DB_LINE_SIZE + 1] = {};
constinit bool db_cmd_loop_done = false;
constinit label_t *volatile db_recover = nullptr;

/* What an empty line does. */
static constinit const db_cmd_entry *db_last_command = nullptr;
static constinit std::uint32_t db_last_count = 0;

static void add_builtins()
{
    // Called both on registering and on entering the loop, whichever is first. A list that has
    // something in it already has its built-in table, so repeating this does no harm.
    for (int i = 0; i < 3; i++)
        if (lists[i].empty())
            lists[i].push_back(&builtins[i]);
}

int db_register_tbl(std::uint8_t list, const db_cmd_entry *table)
{
    if (list > DB_MACH_CMD)
        return ENOENT;
    // A table without rows counts as success but is not stored, so unregistering it later gives
    // ENOENT.
    if (!table->name)
        return 0;
    auto *node = static_cast<db_cmd_tbl_node *>(kmem_zalloc(sizeof(db_cmd_tbl_node), KM_NOSLEEP));
    if (!node)
        return ENOMEM;
    // Before the push, as add_builtins skips a list that is not empty: the built-in table would
    // then be missing for good.
    add_builtins();
    // The table is not copied. It has to stay in place until it is unregistered.
    node->table = table;
    lists[list].push_back(node);
    return 0;
}

int db_unregister_tbl(std::uint8_t list, const db_cmd_entry *table)
{
    if (list > DB_MACH_CMD)
        return EINVAL;
    for (db_cmd_tbl_node &node : lists[list]) {
        if (node.table != table)
            continue;
        lists[list].remove(&node);
        // The loop must not go on from here, as its current node is gone; the return sees to that.
        kmem_free(&node, sizeof(node));
        return 0;
    }
    return ENOENT;
}

/* Which command a word means. */

struct command_match {
    const db_cmd_entry *found = nullptr;
    bool ambiguous = false;
};

// Accepts any beginning of a name that fits one row alone. If a list had "show" and "step", "s"
// would be ambiguous and "sh" would not. A full name wins at once, even if longer names begin with
// it, and among equal names the earliest table wins, so a registered command cannot replace a
// built-in one.
static command_match search_list(const command_list &list, const char *word)
{
    const std::size_t length = strlen(word);
    command_match match;

    for (const db_cmd_tbl_node &node : list) {
        for (const db_cmd_entry *row = node.table; row->name; row++) {
            if (strncmp(row->name, word, length) != 0)
                continue;
            if (row->name[length] == '\0')
                return {row, false};
            match.ambiguous |= match.found != nullptr;
            match.found = row;
        }
    }
    return match;
}

static int column_width(const command_list &list)
{
    std::size_t longest = 0;

    for (const db_cmd_tbl_node &node : list)
        for (const db_cmd_entry *row = node.table; row->name; row++)
            longest = strlen(row->name) > longest ? strlen(row->name) : longest;
    const int stops = db_tab_stops();
    // Rounds up to the next tab stop beyond the longest name. With stops of 8, a longest name of
    // 10 gives 16, and one of 8 gives 16 as well, so there is a gap between columns.
    return stops * ((stops + int(longest)) / stops);
}

static void print_table(const db_cmd_entry *table, int width)
{
    const int columns = db_max_width > width ? db_max_width / width : 1;
    int count = 0;

    while (table[count].name)
        count++;
    // Rounded up: 10 names in 4 columns take 3 rows. Names run down the columns, so the first row
    // then shows numbers 0, 3, 6 and 9.
    const int rows = (count + columns - 1) / columns;
    for (int row = 0; row < rows; row++) {
        for (int i = row; i < count; i += rows) {
            const int start = db_print_position();
            db_printf("%s", table[i].name);
            // No tabs behind the last name of a row.
            while (i + rows < count && db_print_position() < start + width)
                db_printf("\t");
        }
        db_printf("\n");
    }
}

static void print_list(const command_list &list)
{
    const int width = column_width(list);
    for (const db_cmd_tbl_node &node : list)
        print_table(node.table, width);
}

/* The command that the current word, and those after it, stand for; null: none, as was said. */
static const db_cmd_entry *db_read_command()
{
    const command_list *list = &lists[DB_BASE_CMD];

    for (;;) {
        const command_match match = search_list(*list, db_tok_string);
        if (!match.found || match.ambiguous) {
            db_printf(match.found ? "Ambiguous command: %s\n" : "No such command: %s\n",
                      db_tok_string);
            db_flush_lex();
            return nullptr;
        }
        // These entries are no commands but words that say where the next word is looked up. The
        // flags are compared as a whole, so such an entry can carry no other flag.
        if (match.found->flags == DB_CMD_SHOW)
            list = &lists[DB_SHOW_CMD];
        else if (match.found->flags == DB_CMD_MACH)
            list = &lists[DB_MACH_CMD];
        else if (match.found->flags != DB_CMD_SAME_LIST)
            return match.found;
        // The line ended where another word was needed, so the choices are shown and nothing is
        // run.
        if (db_read_token() != TK_IDENT) {
            print_list(*list);
            db_flush_lex();
            return nullptr;
        }
    }
}

void db_help_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    // The command is looked up but not run. That is of use for a word that leads to another list,
    // which is printed when nothing follows it.
    if (db_read_token() == TK_IDENT)
        db_read_command();
    else
        print_list(lists[DB_BASE_CMD]);
    db_flush_lex();
}

/* Running one. */

struct command_arguments {
    std::uint32_t address;
    bool have_address = false;
    std::uint32_t count = UINT32_MAX;
    char modifier[DB_LINE_SIZE] = {};
};

/* False: something is wrong, as was said. */
static bool read_arguments(const db_cmd_entry *command, command_arguments *arguments)
{
    db_token token = db_read_token();
    db_value value;

    if (token == TK_SLASH) {
        if (db_read_token() != TK_IDENT) {
            db_reject("Bad modifier\n");
            return false;
        }
        strlcpy(arguments->modifier, db_tok_string, sizeof(arguments->modifier));
    } else {
        db_unread_token(token);
    }
    // Without an address the command gets the current position, and have_address tells it so.
    if (db_expression(&value)) {
        db_dot = db_last_addr = value;
        arguments->have_address = true;
    }
    arguments->address = std::uint32_t(db_dot);
    token = db_read_token();
    if (token == TK_COMMA) {
        if (!db_expression(&value)) {
            db_reject("Count missing\n");
            return false;
        }
        arguments->count = std::uint32_t(value);
    } else {
        db_unread_token(token);
    }
    // Commands with DB_CMD_MORE read the rest of the line themselves; for the others it is
    // dropped.
    if (!(command->flags & DB_CMD_MORE))
        db_skip_to_eol();
    return true;
}

static void run_command(const db_cmd_entry *command, const command_arguments &arguments)
{
    if (command->function)
        command->function(arguments.address, arguments.have_address, arguments.count,
                          arguments.modifier);
    // A command with DB_CMD_SET_DOT leaves its position in db_prev, and db_next stays as the
    // command set it. For the others a repetition starts at the current position.
    if (command->flags & DB_CMD_SET_DOT)
        db_dot = db_prev;
    else
        db_next = db_dot;
}

/* The last command once more, behind what it has shown. */
static void repeat_command(const db_cmd_entry *last, std::uint32_t count)
{
    // The modifier is not kept: a repetition runs with an empty one and with have_address false.
    if (last)
        run_command(last, {.address = std::uint32_t(db_next), .count = count});
}

static void db_command(const db_cmd_entry **last)
{
    command_arguments arguments;
    db_value count;

    switch (db_read_token()) {
    case TK_EOL:
        return repeat_command(*last, db_last_count);
    case TK_COMMA:
        if (!db_expression(&count))
            return db_reject("Count missing\n");
        db_skip_to_eol();
        // The count is stored as well, so the empty lines that follow use it too.
        return repeat_command(*last, db_last_count = std::uint32_t(count));
    case TK_EXCL:
        return db_fncall(0, false, 0, nullptr);
    case TK_IDENT:
        break;
    default:
        return db_reject("?\n");
    }
    const db_cmd_entry *command = db_read_command();
    if (!command)
        return;
    if (!(command->flags & DB_CMD_OWN) && !read_arguments(command, &arguments))
        return;
    // After a command that must not be repeated, an empty line finds null and does nothing.
    const bool repeats = !(command->flags & DB_CMD_NOREPEAT);
    *last = repeats ? command : nullptr;
    db_last_count = repeats ? arguments.count : 0;
    run_command(command, arguments);
}

/* Each is a line of its own; an error ends them all. */
static void run_commands_on_enter()
{
    // Separate from db_last_command, so that these lines do not become the command that an empty
    // line typed later repeats.
    const db_cmd_entry *last = nullptr;
    const char *start = db_cmd_on_enter;

    while (*start != '\0') {
        const char *end = start;
        while (*end != '\0' && *end != ';')
            end++;
        db_set_line(start, end);
        db_command(&last);
        start = *end == ';' ? end + 1 : end;
    }
}

void db_command_loop()
{
    /* Nested loops have their own; an error leads to the one that runs. */
    label_t here, *volatile outer = db_recover;

    add_builtins();
    // Otherwise an empty first line would go on from where an earlier session stopped.
    db_prev = db_next = db_dot;
    db_cmd_loop_done = false;
    db_recover = &here;
    // Only the outermost loop runs the commands on entry. An error in one comes back here with a
    // value other than 0, which skips the rest of them.
    if (setjmp(&here) == 0 && !outer && db_cmd_on_enter[0] != '\0')
        run_commands_on_enter();

    // Taken anew so that an error in a typed command comes back to this place and the next line is
    // read. The value does not matter, as both ways lead into the loop.
    setjmp(&here);
    while (!db_cmd_loop_done) {
        db_lift_breakpoints(); /* which a called function may have left where it was stopped */
        if (db_print_position() != 0)
            db_printf("\n");
        db_new_page();
        // The console is polled just while a line is read; the command itself runs with polling
        // off again.
        cnpollc(1);
        db_read_line();
        cnpollc(0);
        db_command(&db_last_command);
    }
    db_recover = outer;
    db_cmd_loop_done = false; /* one that waits for this one goes on reading */
}
