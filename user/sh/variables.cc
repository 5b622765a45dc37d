#include "shell.h"
#include <err.h>
#include <stdlib.h>

variable *variables;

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

static variable *find_or_make(const char *name)
{
    variable *v = find_variable(name);
    if (v)
        return v;
    v = static_cast<variable *>(malloc(sizeof(variable)));
    char *copy = strdup(name);
    if (!v || !copy)
        errx(NOT_UNDERSTOOD, "out of memory");
    *v = {variables, copy, nullptr, false};
    return variables = v;
}

void miss_variable(const char *name)
{
    find_or_make(name);
}

variable *set_variable(const char *name, const char *value)
{
    variable *v = find_or_make(name);
    char *copy = strdup(value);
    if (!copy)
        errx(NOT_UNDERSTOOD, "out of memory");
    free(v->value);
    v->value = copy;
    return v;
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
