/*
 * What a parsed line says. Words are kept as they were written, quotes and all; they are expanded
 * each time that their command runs.
 */
#pragma once

#include "source.h"

struct redirection {
    redirection *next;
    int fd;
    enum : char {
        in,
        out,
        append,
        duplicate,
        document, /* its word is the text itself */
        literal,  /* the same, without expansions */
    } how;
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
        repetition,  /* while left do right */
        each,        /* for name in words do left */
        choice,      /* case name in left */
        option,      /* of a choice: if one of the words matches, right; otherwise the next, left */
        subshell,    /* ( left ) */
        group,       /* { left } */
        function,    /* name() left */
    };

    kind what;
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

    /* One character of a word, or what belongs together: a quoted text, an expansion. */
    void read_part(growing<char> &to, bool quoted);

    bool ended() const { return token_ == end; }         /* there is no further line */
    const char *complaint() const { return complaint_; } /* null: all could be understood */

private:
    enum token {
        end,
        newline,
        word,
        redirect,
        semicolon,
        two_semicolons,
        ampersand,
        bar,
        two_ampersands,
        two_bars,
        open,
        close,
    };

    void advance();
    int quoted_next();
    void read_up_to(int closing, growing<char> &to, bool quoted);
    void read_commands(growing<char> &to);
    void read_old_commands(growing<char> &to, bool quoted);
    void read_word();
    void read_redirection(int fd);
    void read_documents();
    void fail(const char *complaint);
    void unexpected();

    bool at(const char *reserved) const;
    void expect(const char *reserved);
    void skip_newlines();

    command *list(bool one_line);
    command *body();
    command *and_or();
    command *pipeline();
    command *element();
    command *simple();
    command *rest_of_if();
    command *loop();
    command *for_each();
    command *choice();
    command *function(const char *name);
    void redirections(command *);

    source &in_;
    token token_ = newline;
    const char *text_ = nullptr; /* of a word */
    redirection redirection_;    /* of a redirect, without its word */
    const char *complaint_ = nullptr;

    struct document {
        redirection *to;
        const char *closing; /* the line behind it */
        bool tabs;           /* before its lines do not count */
    };
    growing<document> documents_; /* that begin behind this line */
    bool tabs_;                   /* as in a document, for a redirect */
};
