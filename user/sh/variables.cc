/*
 * Keeps the shell's variables in a linked list and its arguments in an array, both with their own
 * copies of the texts. New variables go to the front and a search takes the first match, so a
 * newer one hides an older one of the same name until it is removed. Running out of memory ends
 * the process with status 2. The last functions split words such as `name=value`.
 */
#include "options.h"
#include "shell.h"
#include <err.h>
#include <stdlib.h>

variable *variables;
char *shell_name, **arguments;
int argument_count;

variable *find_variable(const char *name)
{
    for (variable *v = variables; v; v = v->next)
        if (*v->name == *name && strcmp(v->name, name) == 0)
            return v;
    return nullptr;
}

const char *get_variable(const char *name)
{
    const variable *v = find_variable(name);
    return v ? v->value : nullptr;
}

static void *enough(void *memory)
{
    if (!memory)
        errx(2, "out of memory");
    return memory;
}

static char *copy_text(const char *text)
{
    return text ? static_cast<char *>(enough(strdup(text))) : nullptr;
}

// Does not look for the name first: a second one may hide the first. A null value stays null.
variable *add_variable(const char *name, const char *value)
{
    auto *const made = static_cast<variable *>(enough(malloc(sizeof(variable))));
    *made = {variables, copy_text(name), copy_text(value)};
    return variables = made;
}

variable *set_variable(const char *name, const char *value)
{
    variable *const v = find_variable(name);
    if (!v)
        return add_variable(name, value);
    if (v->fixed) {
        warnx("%s: may not change", name);
        end_line();
        return v;
    }
    char *const copy = copy_text(value); /* which may be the old one */
    free(v->value);
    v->value = copy;
    return v;
}

// Takes the link that leads to the variable, so the first in the list needs no special case.
static void remove(variable **v)
{
    variable *const gone = *v;
    *v = gone->next;
    free(gone->name);
    free(gone->value);
    free(gone);
}

// Removes only the first match; one that it hid can be found again.
void unset_variable(const char *name)
{
    for (variable **v = &variables; *v; v = &(*v)->next)
        if (strcmp((*v)->name, name) == 0)
            return remove(v);
}

void unset_locals(int call)
{
    for (variable **v = &variables; *v;)
        if ((*v)->call == call)
            remove(v);
        else
            v = &(*v)->next;
}

void set_arguments(char *const *words)
{
    // Freed only after the copying, as the words may be part of the old array.
    char **const old = arguments;

    argument_count = count_words(words);
    arguments = static_cast<char **>(enough(malloc((argument_count + 1) * sizeof(char *))));
    for (int i = 0; i < argument_count; i++)
        arguments[i] = copy_text(words[i]);
    arguments[argument_count] = nullptr;
    for (char **gone = old; gone && *gone; gone++)
        free(*gone);
    free(old);
}

const char *separators()
{
    const char *const own = get_variable("IFS");
    // An empty IFS is returned as it is; only a missing value means the usual three.
    return own ? own : " \t\n";
}

std::size_t name_length(const char *text)
{
    std::size_t length = 0;
    for (;; length++) {
        const char c = text[length];
        const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
        // Digits count except at the start: "a1=" gives 2, "1a" gives 0.
        if (!letter && (length == 0 || !is_digit(c)))
            return length;
    }
}

const char *assigned_value(const char *word)
{
    const std::size_t length = name_length(word);
    // "A=" gives an empty text, not null; "=b" gives null.
    return length != 0 && word[length] == '=' ? word + length + 1 : nullptr;
}

const char *assigned_name(const char *word)
{
    return scratch_text(word, name_length(word));
}
