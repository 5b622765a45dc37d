/* The state of the shell, and what its parts do for each other. */
#pragma once

#include "command.h"
#include <err.h>
#include <string.h>
#include <sys/types.h>

inline constexpr int NOT_UNDERSTOOD = 125;

/* --- Variables. --- */

struct variable {
    variable *next;
    char *name, *value; /* null: missing */
    bool exported;
};
extern variable *variables;

variable *find_variable(const char *name); /* null: there is none */
const char *get_variable(const char *name);
variable *set_variable(const char *name, const char *value);
void unset_variable(const char *name);

/*
 * Unless it is there already: people rely on it, but what should have set it was refused. Who uses
 * it is refused, too. Without it, `rm -r $folder/sub` would begin at the root.
 */
void miss_variable(const char *name);
std::size_t name_length(const char *text); /* of the name that it begins with; 0: none */

/* NAME=VALUE: where the value begins; otherwise null. */
const char *assigned_value(const char *word);
const char *assigned_name(const char *word);
variable *assign(const char *word); /* null: its value could not be expanded */

/* --- Words. --- */

extern char **arguments; /* $0, $1 ... */
extern int argument_count;
extern pid_t shell_pid;
extern int last_status;        /* $? */
extern int substituted_status; /* of the latest $(...) */
extern char written_escape;    /* behind a backslash in a command's own words, not in its data */

/*
 * To fields: any number of them, with names of files in place of patterns. False, after a
 * complaint: the word could not be expanded, and its command must not run.
 */
bool expand(const char *word, growing<char *> &fields);
/* To one text, or to null. */
char *expand_whole(const char *word);

/* `text` has no more variables with a $ in it; names alone are variables, too. */
bool calculate(const char *text, long long *result);

/*
 * Adds the files that match, in order. In a pattern, a backslash stands before what is no sign. A
 * folder that cannot be read is a failure.
 */
bool find_files(const char *pattern, growing<char *> &fields, bool *failed);

/* --- Running. --- */

int run(const command *);
int run_all(source &); /* the last status */

int open_commands(const char *file); /* -1, after a complaint */

/* Set by ^C: what runs comes to its end. */
extern volatile bool interrupted;

extern int loops; /* that are running, one in another */
/* Of them, those to be left now; the outermost of these may go on with its next round. */
extern int leaving_loops;
extern bool next_round;

/*
 * After a command that means something else than this shell can do: what follows may rely on it. A
 * script ends, and says so where the shell's errors went at the start; at the prompt, neither the
 * rest of the line runs nor what was typed or pasted behind it. Whoever waits for the script gives
 * up, too, if it is a shell: the status tells.
 *
 * `elsewhere`: another process has complained, and nobody may have seen that.
 */
int give_up(int status = NOT_UNDERSTOOD, bool elsewhere = false);
void note_errors(); /* where they go now */
extern bool given_up;

/* Also those of what could not even start. */
enum : int { NOT_PERMITTED = 126, NOT_FOUND = 127 };
inline bool is_refusal(int status)
{
    return status >= NOT_UNDERSTOOD && status <= NOT_FOUND;
}

/* At the prompt people have read what was refused: who waits for the shell need not know. */
int status_at_end();

void move_descriptor(int from, int to); /* -1: there is none */

/* Null, after a complaint: there is none that may run. */
char *find_program(const char *name);
int status_without_program(); /* after that, or after the next */

/* Runs the program in place of the shell. It comes back after a complaint. */
void execute(char *program, char *const *words);

struct builtin {
    const char *name;
    int (*run)(int count, char **words); /* null: this shell does not know it */
    bool vital;                          /* what follows in a script relies on it */
};
const builtin *find_builtin(const char *name);

/* What a command does not know is not guessed at, and what follows must not rely on it. */
int refuse(const char *command, const char *word);

int test(int count, char **words);
int change_directory(int count, char **words);
int print_directory(int count, char **words);
void note_folder(); /* in PWD */
/* Where there is no path, "." leads here, and PWD has no value. */
const char *name_of_here();

/*
 * What `>` has done to files is undone if its command is refused before it has written anything:
 * what was in them is there again, and new ones are gone. So `mv new old` loses nothing, if
 * somebody types it nevertheless.
 */
class outputs_for_now
{
public:
    outputs_for_now();
    ~outputs_for_now();
    outputs_for_now(const outputs_for_now &) = delete;
    outputs_for_now &operator=(const outputs_for_now &) = delete;

    struct output *take(); /* for a job that goes on */

private:
    output *const outer_;
};
void note_output(int how, const char *name); /* as in a redirection, which comes next */
void undo_outputs();
void end_outputs(output *, bool refused);
void leave_outputs(); /* in a child: they are its parent's */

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
void read_terminal_again(); /* instead of what `exec` has put in its place */
void forget_typed();        /* what nobody has read yet */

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
    bool background;    /* $! has named it */
    bool refused;       /* one of its commands */
    pid_t last;         /* it gives the status */
    int status, signal; /* the latter is what ended or stopped it; 0: nothing did */
    output *outputs;    /* while it is in the background */
    char *text;
    int count;
    pid_t members[]; /* as many as the pipeline has commands */
};

void become_child(); /* after a fork: jobs are the parent's */

void describe_command(const command *, growing<char> &text); /* roughly as it was typed */

job *new_job(const command *);
/* In the child it gives 0, and the child is in its group then; -1: there is no child. */
pid_t fork_into(job *, bool foreground);
int wait_for(job *);
bool stays_for_jobs(); /* true, once: nobody could continue those that are stopped */
/*
 * Before the shell ends: with what a job in the background was refused; 0: none was. Nobody else
 * would hear of it.
 */
int refused_behind();
[[noreturn]] void end_shell(int status);
void leave_in_background(job *);
int hear_of_jobs();     /* with what one was refused that nobody was told of; 0: none was */
int give_up_with_job(); /* after that */
void tell_of_jobs();
const char *state_of(const job *);
job *find_job(const char *name);       /* null: the latest */
int status_of_ended(const char *name); /* of a job that is no longer among them; 127: unknown */
int continue_job(job *, bool foreground);
int kill_job(const job *, int number); /* as kill() does it for one process */
extern job *jobs;
extern pid_t last_background; /* $! */
