/* Functions: commands with a name, arguments and variables of their own. */
#include "shell.h"
#include <err.h>

int calls, returning = -1, outer_loops;

struct function {
    function *next;
    const char *name;
    const command *body;
};
static function *functions;

const command *find_function(const char *name)
{
    const function *f = functions;
    while (f && strcmp(f->name, name) != 0)
        f = f->next;
    return f ? f->body : nullptr;
}

/* Older commands with this name stay, too: they may be running. */
void define_function(const command *c)
{
    auto *const made = static_cast<function *>(take_scratch(sizeof(function)));
    *made = {functions, c->name, c->left};
    functions = made;
    keep_scratch();
}

int call_function(char **words)
{
    const command *const body = find_function(words[0]);
    const int loops_before = outer_loops;
    growing<char *> before;

    /* The stack has room for some more. */
    if (calls == 1000) {
        warnx("%s: calls itself again and again", words[0]);
        return end_line();
    }
    for (char **argument = arguments; *argument; argument++)
        before.add(scratch_text(*argument, strlen(*argument)));
    set_arguments(words + 1);
    calls++;
    outer_loops = loops;
    const int status = run(body);
    outer_loops = loops_before;
    unset_locals(calls--);
    set_arguments(before.terminated());
    return end_return(status);
}

int end_return(int status)
{
    const int given = returning;
    returning = -1;
    return given != -1 ? given : status;
}
