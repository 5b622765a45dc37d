/*
 * What a parsed line says. Words are kept as they were written, quotes and all; they are expanded
 * each time that their command runs.
 */
#pragma once

#include "source.h"

struct redirection {
    redirection *next;
    int fd;
    enum : char { in, out, append, duplicate } how;
    const char *word;
};

struct command {
    enum kind : char {
        simple,      /* words */
        pipeline,    /* left | right, where right may be a pipeline, too */
        sequence,    /* left, then right */
        both,        /* left && right */
        either,      /* left || right */
        negation,    /* ! left */
        background,  /* left & */
        conditional, /* if left then right else otherwise */
        repetition,  /* while left do right; until, if `until` */
        each,        /* for name in words do left */
        subshell,    /* ( left ) */
        group,       /* { left } */
    };

    kind what;
    bool until;
    bool all_arguments; /* `each` without words: "$@" */
    command *left, *right, *otherwise;
    const char *name;
    const char *const *words; /* up to a null */
    redirection *redirections;
};

class parser
{
public:
    explicit parser(source &from) : in_(from) {}

    /* The commands up to the end of the line, or more where they go on; null: there are none. */
    command *next_line();

    bool ended() const { return token_ == end; }         /* there is no further line */
    const char *complaint() const { return complaint_; } /* null: the line can be understood */

    /*
     * After a complaint: past the whole command, as other shells would read it. Its further lines
     * are no commands by themselves.
     */
    void skip_command();

    growing<const char *> &assignments() { return assignments_; } /* all words like NAME=VALUE */

private:
    enum token {
        end,
        newline,
        word,
        redirect,
        semicolon,
        ampersand,
        bar,
        two_ampersands,
        two_bars,
        open,
        close,
    };

    void advance();
    void read_token();
    void read_word();
    void read_redirection(int fd);
    void read_document();
    void skip_documents();
    void fail(const char *complaint);
    void unexpected();
    void check_name(const char *);

    bool at(const char *reserved) const;
    void expect(const char *reserved);
    void skip_newlines();

    command *list(bool one_line);
    command *and_or();
    command *pipeline();
    command *element();
    command *simple();
    command *rest_of_if();
    command *loop(bool until);
    command *for_each();
    void redirections(command *);

    source &in_;
    token token_ = newline;
    const char *text_ = nullptr; /* of a word */
    redirection redirection_;    /* of a redirect, without its word */
    const char *complaint_ = nullptr;

    struct document {
        const char *closing;
        bool tabs; /* before its lines do not count */
    };
    growing<document> documents_; /* that begin behind this line */
    growing<const char *> assignments_;
    growing<const char *> awaited_; /* what closes the commands that are open */
    bool begins_ = true;            /* the next word may begin a command, or close one */
    bool goes_on_ = false;          /* the next line belongs to this one */
};

/*
 * One character, or what belongs together: a quoted text, an expansion. False when it never ends.
 */
bool read_part(source &, growing<char> &to, bool quoted);
