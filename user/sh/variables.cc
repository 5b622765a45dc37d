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
        if (strcmp(v->name, name) == 0)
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
    return static_cast<char *>(enough(strdup(text)));
}

variable *set_variable(const char *name, const char *value)
{
    char *const copy = copy_text(value);
    variable *v = find_variable(name);
    if (v) {
        free(v->value);
        v->value = copy;
        return v;
    }
    v = static_cast<variable *>(enough(malloc(sizeof(variable))));
    *v = {variables, copy_text(name), copy, false};
    return variables = v;
}

void unset_variable(const char *name)
{
    for (variable **v = &variables; *v; v = &(*v)->next)
        if (strcmp((*v)->name, name) == 0) {
            variable *gone = *v;
            *v = gone->next;
            free(gone->name);
            free(gone->value);
            free(gone);
            return;
        }
}

void set_arguments(char *const *words)
{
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
    return own ? own : " \t\n";
}

std::size_t name_length(const char *text)
{
    std::size_t length = 0;
    for (;; length++) {
        const char c = text[length];
        const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
        if (!letter && (length == 0 || c < '0' || c > '9'))
            return length;
    }
}

const char *assigned_value(const char *word)
{
    const std::size_t length = name_length(word);
    return length != 0 && word[length] == '=' ? word + length + 1 : nullptr;
}

const char *assigned_name(const char *word)
{
    const std::size_t length = name_length(word);
    auto *name = static_cast<char *>(take_scratch(length + 1));

    memcpy(name, word, length);
    name[length] = '\0';
    return name;
}

variable *assign(const char *word)
{
    const char *value = expand_whole(assigned_value(word));
    return value ? set_variable(assigned_name(word), value) : nullptr;
}
