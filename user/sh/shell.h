/* The state of the shell, and what its parts do for each other. */
#pragma once

#include "command.h"
#include <sys/types.h>

/* --- Variables. --- */

struct variable {
    variable *next;
    char *name, *value; /* null: it is only declared */
    bool exported, fixed;
    int call; /* of the function that it ends with; 0: it stays */
};
extern variable *variables;

variable *find_variable(const char *name); /* null: there is none */
const char *get_variable(const char *name);
variable *set_variable(const char *name, const char *value);
variable *add_variable(const char *name, const char *value); /* hides one of that name ... */
void unset_variable(const char *name);                       /* ... until it is gone */
void unset_locals(int call);
std::size_t name_length(const char *text); /* of the name that it begins with; 0: none */

/* NAME=VALUE: where the value begins; otherwise null. */
const char *assigned_value(const char *word);
const char *assigned_name(const char *word);

extern char *shell_name; /* $0 */
extern char **arguments; /* $1 ... up to a null */
extern int argument_count;
void set_arguments(char *const *words); /* to copies */

/* What divides values: blanks, unless IFS says something else. */
const char *separators();
inline bool is_blank(char c)
{
    return c == ' ' || c == '\t' || c == '\n';
}
inline bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

/* --- Words. --- */

extern pid_t shell_pid;
extern int last_status;        /* $? */
extern int substituted_status; /* of the latest $(...) */

/*
 * To fields: any number of them, with names of files in place of patterns. False, after a
 * complaint: the word could not be expanded, and its command must not run.
 */
bool expand(const char *word, growing<char *> &fields);
/* To one text, or to null. `assigned` is where the value begins in a word that assigns one. */
char *expand_whole(const char *word, const char *assigned = nullptr);
char *expand_pattern(const char *word); /* for matches() */
char *expand_document(const char *text);

/* `text` has no more variables with a $ in it; names alone are variables, too. */
bool calculate(const char *text, long long *result);

/* In a pattern, a backslash stands before what is no sign. */
bool matches(const char *pattern, const char *text);
/* Adds the files that match, in order. False: there are none. */
bool find_files(const char *pattern, growing<char *> &fields);

/* --- Running. --- */

int run(const command *);
int run_all(source &); /* the last status */

int open_commands(const char *file); /* -1, after a complaint */

/* What runs comes to its end, up to the next prompt. */
extern volatile bool interrupted;
void interrupt(); /* by ^C */

extern int loops; /* that are running, one in another */
/* Of them, those to be left now; the outermost of these may go on with its next round. */
extern int leaving_loops;
extern bool next_round;

extern bool ends_at_failure;    /* set -e */
extern bool needs_variables;    /* set -u */
bool *find_option(char letter); /* null: there is none */

[[noreturn]] void end_shell(int status);
/*
 * After an error in the language, or of a command that changes the shell itself: no script goes on.
 * At the prompt that command has failed, and the next one runs.
 */
int end_script(int status = 2);
/* After a word that could not be expanded: at the prompt, the rest of the line does not run. */
int end_line();

void move_descriptor(int from, int to); /* -1: there is none */

/* Also those of what could not even start. */
enum : int { NOT_PERMITTED = 126, NOT_FOUND = 127 };

/* In PATH, unless the name has a slash. Null: there is none; errno tells why. */
char *find_file(const char *name, int mode);
/* The program takes the shell's place. It comes back after a complaint, with a status. */
int execute(char *const *words);

struct builtin {
    const char *name;
    int (*run)(char **words);
    bool special; /* it changes the shell itself */
    bool assigns; /* NAME=VALUE behind it stays one word */
};
const builtin *find_builtin(const char *name);
int test(char **words);
int change_directory(char **words);
int print_directory(char **words);
void note_folder(); /* in PWD */

/* --- Functions. --- */

const command *find_function(const char *name); /* null: there is none */
void define_function(const command *);
int call_function(char **words);

extern int calls;       /* that are running, one in another */
extern int outer_loops; /* of `loops`: those that the latest call cannot leave */
/* The status with which a function, or a file that `.` runs, is being left; -1: none is. */
extern int returning;
int end_return(int status); /* there: gives that, or else `status` */

/* --- The terminal. --- */

/* At a terminal, jobs have process groups of their own. */
extern bool interactive;

void enter_terminal();
void leave_terminal();  /* it goes back to whose it was */
void forget_terminal(); /* in a child */

/*
 * After a read that failed: whether somebody else had the terminal, and it has come back. The shell
 * stops until then; but the first one of a session takes it, since nobody could continue that one.
 */
bool regain_terminal();
bool let_wait(int fd); /* who reads it, though a program has left it non-blocking */
void set_erase_character(char);
void read_terminal_again(); /* instead of what `exec` has put in its place */

/*
 * While others have the terminal, a program stays in the job's group, whose end the shell hears of.
 * But other shells give it on to groups of their own, and they and their jobs may be killed or
 * stopped in any order. So a new shell tells the session's first one by a SIGCONT. From then on
 * that one asks each second whether anybody would hear ^C; when nobody has for two seconds, the
 * terminal is lost.
 */
void lend_terminal(const struct job *); /* null: to commands that are no job */
bool terminal_is_lost();
pid_t take_terminal(); /* gives the group that had it */
bool give_terminal(pid_t group);

/*
 * A shell without jobs may have started one that has: the terminal belongs to that one's group.
 * When the other is killed, the terminal comes back here. When it stops, everything that was
 * started together stops with it, as at ^Z, and is continued together, too.
 */
void take_terminal_from(pid_t shell, bool stopped);

/* How it is at the prompt. */
void note_settings();
void restore_settings();

/* --- Jobs. --- */

/* The processes of a pipeline. */
struct job {
    job *next;
    int number;
    pid_t group; /* 0: the shell's own, as in a loop, or without a terminal */
    pid_t front; /* the group that had the terminal last: a shell in the job has its own */
    int live;    /* processes that have not ended */
    bool stopped;
    bool known;         /* to others: $! has named it, or its number was told */
    pid_t last;         /* it gives the status */
    int status, signal; /* the latter is what ended or stopped it; 0: nothing did */
    char *text;
    int count;
    pid_t members[]; /* as many as the pipeline has commands */
};

void become_child(); /* after a fork: jobs are the parent's */

job *new_job(const command *);
/* In the child it gives 0, and the child is in its group then; -1: there is no child. */
pid_t fork_into(job *, bool foreground);
int wait_for(job *);
bool stays_for_jobs(); /* true, once: nobody could continue those that are stopped */
void leave_in_background(job *);
void hear_of_jobs(); /* how they are now */
void tell_of_jobs();
const char *state_of(const job *);
job *find_job(const char *name);       /* null: the latest */
int status_of_ended(const char *name); /* of a job that is no longer among them, or NOT_FOUND */
int continue_job(job *, bool foreground);
int kill_job(const job *, int number); /* as kill() does it for one process */
extern job *jobs;
extern pid_t last_background; /* $! */
