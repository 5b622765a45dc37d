/*
 * Turns the characters of a source into a tree of commands by recursive descent. advance() puts
 * the next token into token_, with its text in text_ or its details in redirection_. From
 * next_line() down through list(), and_or(), pipeline() and element(), the methods look at that
 * one token and leave the first one that they can't use. Words keep their quotes and `$` for a
 * later expansion. An error stays in complaint_, which ends the loops, and next_line() then gives
 * no tree. Here-documents wait in documents_ until the newline token.
 */
#include "shell.h"
#include <initializer_list>

static bool ends_word(int c)
{
    return c == source::END || strchr(" \t\n;&|()<>", c); /* also where a byte of zero is */
}

// The first complaint stays, since later ones mostly follow from it. Null changes nothing, so that
// the complaint_ of an inner parser can be passed on without a check.
void parser::fail(const char *complaint)
{
    if (!complaint_)
        complaint_ = complaint;
}

/* The next character of a quoted text, which goes on behind it. */
int parser::quoted_next()
{
    const int c = in_.next();
    if (c == source::END || c == '\0')
        fail("a quote that never ends");
    return c;
}

void parser::unexpected()
{
    // Indexed by token_, so the order has to be that of the token values. A word is named by its
    // own text instead.
    static constexpr const char *names[] = {
        "the end", "the end of the line", "", "a redirection", ";", ";;", "&", "|", "&&", "||", "(",
        ")"};
    fail(token_ == word ? text_ : names[token_]);
}

/* What opened it has been read. */
void parser::read_up_to(int closing, growing<char> &to, bool quoted)
{
    while (!complaint_ && in_.peek() != closing) {
        // Brackets inside are matched by recursion: in `$((1+(2)))` the `)` behind 2 ends the
        // innermost call and not the whole.
        if (closing == ')' && in_.peek() == '(') {
            to.add(char(in_.next()));
            read_up_to(')', to, quoted);
        } else {
            read_part(to, quoted);
        }
    }
    to.add(char(in_.next()));
}

/* Behind $(, and with what closes it: only the commands themselves tell which bracket that is. */
void parser::read_commands(growing<char> &to)
{
    // The inner parser reads from the same source, and what it reads is copied into text. Its tree
    // is dropped; it serves to find the `)` that is a token, not one in a quote or a `case`. That
    // token is a single character, so nothing behind it has been read.
    growing<char> text;
    growing<char> *const outer = in_.copy_to(&text);
    parser commands(in_);

    commands.advance();
    commands.list(false);
    if (commands.token_ != close)
        commands.unexpected();
    fail(commands.complaint_);
    in_.copy_to(outer);
    // While text took the copy, an enclosing read_commands() got nothing, so it gets all of it
    // now.
    for (char c : text) {
        to.add(c);
        if (outer)
            outer->add(c);
    }
}

/* `...` is $(...) with one more backslash before what is quoted in it. */
void parser::read_old_commands(growing<char> &to, bool quoted)
{
    growing<char> text;

    add_text(text, "$(");
    for (int c; (c = quoted_next()) != '`'; text.add(char(c))) {
        if (complaint_)
            return;
        // One level of backslashes goes: \` becomes a plain ` that the second reading takes as
        // commands within the commands. Between double quotes, \" loses its backslash as well.
        if (c == '\\' && strchr(quoted ? "$`\\\"" : "$`\\", in_.peek()))
            c = in_.next();
    }
    // The newline ends a comment, which would otherwise swallow the bracket, as in `date # now`.
    add_text(text, "\n)");
    source again(text.terminated());
    parser commands(again);
    commands.read_part(to, quoted);
    fail(commands.complaint_);
}

void parser::read_part(growing<char> &to, bool quoted)
{
    int c = quoted_next();

    if (c == '`')
        return read_old_commands(to, quoted);
    if (c == '\\') {
        c = quoted_next();
        // A backslash before a newline joins the lines, and both vanish. Otherwise both characters
        // are kept, and the second can't open or close a quote here.
        if (c != '\n') {
            to.add('\\');
            to.add(char(c));
        }
        return;
    }
    to.add(char(c));
    if (c == '\'' && !quoted) {
        do
            to.add(char(c = quoted_next()));
        while (!complaint_ && c != '\'');
    } else if (c == '"' && !quoted) {
        read_up_to('"', to, true);
    } else if (c == '$' && in_.peek_joined() == '{') {
        to.add(char(in_.next()));
        read_up_to('}', to, quoted);
    } else if (c == '$' && in_.peek() == '(') {
        to.add(char(in_.next()));
        // `$((` is arithmetic, where counting brackets is enough; `$(` holds commands and needs a
        // parser.
        if (in_.peek_joined() == '(')
            read_up_to(')', to, true);
        else
            read_commands(to);
    }
}

void parser::read_word()
{
    growing<char> text;

    while (!complaint_ && !ends_word(in_.peek_joined()))
        read_part(text, false);
    // A single digit right before the sign is the descriptor: `2>f` redirects 2, but `12>f` is the
    // word 12 and a redirection of 1.
    if (text.count() == 1 && is_digit(text[0]) && (in_.peek() == '<' || in_.peek() == '>'))
        return read_redirection(text[0] - '0');
    text_ = text.terminated();
    // With the end as token, loops that just wait for words or newlines stop after a complaint,
    // too.
    token_ = complaint_ ? end : word;
}

void parser::read_redirection(int fd)
{
    const int c = in_.next();

    token_ = redirect;
    // Without a number the comparison gives it: 0 for `<`, 1 for `>`.
    redirection_ = {nullptr, fd != -1 ? fd : c == '>',
                    c == '<' ? redirection::in : redirection::out, nullptr};
    if (in_.peek_joined() == c) {
        in_.next();
        redirection_.how = c == '<' ? redirection::document : redirection::append;
        tabs_ = c == '<' && in_.peek() == '-';
        if (tabs_)
            in_.next();
    } else if (in_.peek() == '&') {
        in_.next();
        redirection_.how = redirection::duplicate;
    }
}

/* Their lines stand behind the one that has just ended. */
void parser::read_documents()
{
    for (const document &d : documents_) {
        growing<char> text;
        for (;;) {
            // Each line is added to text first and then compared from start on. With "a\n" read,
            // start is 2; if the next line is the closing word, shortening to 2 takes it off
            // again. The end of the input closes a document as well.
            const std::size_t start = text.count();
            while (d.tabs && in_.peek() == '\t')
                in_.next();
            while (in_.peek() != '\n' && in_.peek() != source::END)
                text.add(char(in_.next()));
            if (strcmp(text.terminated() + start, d.closing) == 0) {
                text.shorten(start);
                break;
            }
            if (in_.peek() == source::END)
                break;
            text.add('\n');
            in_.next();
        }
        in_.next();
        d.to->word = text.terminated();
    }
    documents_.shorten(0);
}

/* Goes on to the next token. */
void parser::advance()
{
    while (in_.peek_joined() == ' ' || in_.peek() == '\t')
        in_.next();
    // Only where a token would begin, so `a#b` is one word. The newline is left, to become a token
    // of its own.
    if (in_.peek() == '#')
        while (in_.peek() != '\n' && in_.peek() != source::END)
            in_.next();

    const int c = in_.peek();
    if (c == '<' || c == '>')
        return read_redirection(-1);
    if (!ends_word(c))
        return read_word();

    in_.next();
    auto one_or_two = [&](token one, token two) {
        if (in_.peek_joined() != c)
            return one;
        in_.next();
        return two;
    };
    switch (c) {
    case '&':
        token_ = one_or_two(ampersand, two_ampersands);
        break;
    case '|':
        token_ = one_or_two(bar, two_bars);
        break;
    case ';':
        token_ = one_or_two(semicolon, two_semicolons);
        break;
    case '(':
        token_ = open;
        break;
    case ')':
        token_ = close;
        break;
    case '\n':
        token_ = newline;
        // Must happen before another token is read, or the lines of the documents would be parsed
        // as commands.
        read_documents();
        break;
    default:
        token_ = end;
        if (c == '\0')
            fail("a byte of zero");
    }
}

// text_ still has its quotes, so a quoted "if" is not reserved. This is asked only where the
// grammar has a place for such a word, which is why `echo if` works.
bool parser::at(const char *reserved) const
{
    return token_ == word && strcmp(text_, reserved) == 0;
}

void parser::expect(const char *reserved)
{
    if (!at(reserved))
        unexpected();
    else
        advance();
}

void parser::skip_newlines()
{
    while (token_ == newline)
        advance();
}

static command *make(command::kind what, command *left = nullptr, command *right = nullptr)
{
    // Nodes lie in scratch memory and are not freed one by one; define_function() keeps that
    // memory where a function needs its tree for longer.
    auto *made = static_cast<command *>(take_scratch(sizeof(command)));
    *made = {};
    made->what = what;
    made->left = left;
    made->right = right;
    return made;
}

// Null stands for an empty line as well as for an error; complaint_ tells them apart.
command *parser::next_line()
{
    advance();
    command *all = list(true);
    if (token_ != newline && token_ != end)
        unexpected();
    return complaint_ ? nullptr : all;
}

/* What closes the list that stands before it. */
static bool is_closing(const char *text)
{
    for (const char *word : {"then", "elif", "else", "fi", "do", "done", "esac", "}"})
        if (strcmp(text, word) == 0)
            return true;
    return false;
}

command *parser::list(bool one_line)
{
    command *first = nullptr, **next = &first;

    while (!complaint_) {
        if (!one_line)
            skip_newlines();
        if (token_ == end || token_ == newline || token_ == close || token_ == two_semicolons ||
            (token_ == word && is_closing(text_)))
            break;
        command *item = and_or();
        if (token_ == ampersand)
            item = make(command::background, item);
        /* A list is a chain of pairs, the last of which has no second part. */
        *next = make(command::sequence, item);
        next = &(*next)->right;
        // A newline ends the list of a single line, but within a construct it separates commands
        // just as `;` does.
        if (token_ == newline ? one_line : token_ != semicolon && token_ != ampersand)
            break;
        advance();
    }
    return first;
}

/* A list that has to be there. */
command *parser::body()
{
    command *const found = list(false);
    if (!found)
        unexpected();
    return found;
}

// `&&` and `||` bind equally and from the left: `a || b && c` becomes both(either(a, b), c).
command *parser::and_or()
{
    command *all = pipeline();
    while (!complaint_ && (token_ == two_ampersands || token_ == two_bars)) {
        const auto kind = token_ == two_bars ? command::either : command::both;
        advance();
        skip_newlines();
        all = make(kind, all, pipeline());
    }
    return all;
}

command *parser::pipeline()
{
    // Negates the pipeline as a whole: `! a | b` is negation(pipeline(a, b)). Longer pipelines
    // nest to the right, which new_job() relies on when it counts their commands.
    if (at("!")) {
        advance();
        return make(command::negation, pipeline());
    }
    command *first = element();
    if (complaint_ || token_ != bar)
        return first;
    advance();
    skip_newlines();
    return make(command::pipeline, first, pipeline());
}

command *parser::element()
{
    command *made = nullptr;

    if (token_ == open) {
        advance();
        made = make(command::subshell, body());
        if (token_ != close)
            unexpected();
        else
            advance();
    } else if (at("{")) {
        advance();
        made = make(command::group, body());
        expect("}");
    } else if (at("if")) {
        made = rest_of_if();
        expect("fi");
    } else if (at("while") || at("until")) {
        made = loop();
    } else if (at("for")) {
        made = for_each();
    } else if (at("case")) {
        made = choice();
    } else {
        // list() stops before such a word, but behind `&&`, `|` or `!` a command has to follow: `a
        // && fi` is an error and not a command called fi.
        if (token_ == word && is_closing(text_))
            unexpected();
        return simple();
    }
    while (!complaint_ && token_ == redirect)
        redirections(made);
    return made;
}

void parser::redirections(command *c)
{
    auto *made = static_cast<redirection *>(take_scratch(sizeof(redirection)));
    *made = redirection_;
    advance();
    if (token_ != word)
        return unexpected();
    made->word = text_;
    if (made->how == redirection::document) {
        growing<char> closing;
        // Any quote in the closing word makes the document literal. The quotes themselves are left
        // out of the comparison, so <<'EOF' ends at a line EOF.
        for (const char *at = text_; *at; at++)
            if (strchr("'\"\\", *at))
                made->how = redirection::literal;
            else
                closing.add(*at);
        // This and the empty word have to come before advance(): the next token may be the newline
        // that reads the documents and fills in the word.
        documents_.add({made, closing.terminated(), tabs_});
        made->word = ""; /* until its lines have been read */
    }
    advance();

    // Added at the end to keep the order as typed, since `>f 2>&1` and `2>&1 >f` differ.
    redirection **last = &c->redirections;
    while (*last)
        last = &(*last)->next;
    *last = made;
}

command *parser::simple()
{
    command *made = make(command::simple);
    growing<const char *> words;

    while (!complaint_ && (token_ == word || token_ == redirect)) {
        if (token_ == redirect) {
            redirections(made);
        } else {
            words.add(text_);
            advance();
        }
    }
    // Only a lone word before `(` names a function. After `a b`, the bracket is left for the
    // caller, which complains of it.
    if (token_ == open && words.count() == 1 && !made->redirections)
        return function(words[0]);
    if (words.count() == 0 && !made->redirections)
        unexpected();
    made->words = words.terminated();
    return made;
}

command *parser::function(const char *name)
{
    command *made = make(command::function);

    made->name = name;
    advance();
    if (token_ != close)
        unexpected();
    advance();
    skip_newlines();
    // Any element can be the body, and redirections behind it belong to the body: `f() { a; } >x`.
    made->left = element();
    return made;
}

command *parser::rest_of_if()
{
    advance();
    command *made = make(command::conditional, body());
    expect("then");
    made->right = body();
    if (at("elif")) {
        // The rest becomes a conditional of its own within otherwise. It leaves `fi` alone, so
        // that one `fi`, which element() expects, closes the whole chain.
        made->otherwise = rest_of_if();
    } else if (at("else")) {
        advance();
        made->otherwise = body();
    }
    return made;
}

command *parser::loop()
{
    // Has to be asked before advance() replaces the word. `until a` is then built as `while ! a`.
    const bool until = at("until");
    advance();
    command *made = make(command::repetition, body());
    if (until)
        made->left = make(command::negation, made->left);
    expect("do");
    made->right = body();
    expect("done");
    return made;
}

command *parser::for_each()
{
    growing<const char *> words;
    command *made = make(command::each);

    advance();
    if (token_ != word || text_[name_length(text_)] != '\0') {
        unexpected();
        return made;
    }
    made->name = text_;
    advance();
    skip_newlines();
    // Behind `in`, reserved words are plain ones: in `for x in do done`, both are values, and it
    // takes a `;` or a newline before the real `do`. Without `in`, the loop goes over the
    // arguments, as if "$@" had been typed.
    if (at("in"))
        for (advance(); token_ == word; advance())
            words.add(text_);
    else
        words.add("\"$@\"");
    made->words = words.terminated();
    if (token_ == semicolon)
        advance();
    skip_newlines();
    expect("do");
    made->left = body();
    expect("done");
    return made;
}

/* case NAME in [(] PATTERN [| PATTERN]... ) COMMANDS ;; ... esac */
command *parser::choice()
{
    command *made = make(command::choice), **next = &made->left;

    advance();
    if (token_ != word)
        unexpected();
    made->name = text_;
    advance();
    skip_newlines();
    expect("in");
    for (skip_newlines(); !complaint_ && !at("esac"); skip_newlines()) {
        growing<const char *> patterns;
        do {
            // An opening bracket may stand before the first pattern, and a bar stands before each
            // further one: `(a|b)` skips `(`, adds a, skips `|` and adds b.
            if (token_ == (patterns.count() == 0 ? open : bar))
                advance();
            if (token_ != word)
                unexpected();
            patterns.add(text_);
            advance();
        } while (!complaint_ && token_ == bar);
        if (token_ != close)
            unexpected();
        advance();
        // Options are chained through left, with their commands in right. list() and not body(),
        // because an option may be empty, as in `a) ;;`.
        command *const option = *next = make(command::option, nullptr, list(false));
        option->words = patterns.terminated();
        next = &option->left;
        // Only the last option may do without `;;`, so `esac` has to follow.
        if (token_ != two_semicolons)
            break;
        advance();
    }
    expect("esac");
    return made;
}
