#include "shell.h"
#include <stdio.h>

static constexpr char word_ends[] = " \t\n;&|()<>";

static bool ends_word(int c)
{
    return c == source::END || c == '\0' || strchr(word_ends, c);
}

/* What is not known to this shell in the word that is being read, up to its end nevertheless. */
static const char *unknown_syntax;

static void note_unknown(const char *what)
{
    if (!unknown_syntax)
        unknown_syntax = what;
}

/* No text has it: half of a word, or of a file, would pass for all of it. */
static constexpr char zero[] = "a byte of zero";
static constexpr char endless[] = "a quote that never ends";

static constexpr char divides[] = "IFS: this shell always divides words at blanks";

static bool is_character(int c)
{
    if (c == '\0')
        note_unknown(zero);
    return c != '\0' && c != source::END;
}

static void skip_comment(source &in)
{
    while (in.peek() != '\n' && in.peek() != source::END)
        in.next();
}

/* Up to the bracket that closes; its opening one has been read. */
static bool read_nested(source &in, growing<char> &to, int closing)
{
    for (;;) {
        const int c = in.peek();
        if (c == source::END)
            return false;
        if (c == closing) {
            to.add(in.next());
            return true;
        }
        if (c == '#' && closing == ')' && ends_word(to[to.count() - 1])) {
            skip_comment(in);
        } else if (c == '(' && closing == ')') {
            to.add(in.next());
            if (!read_nested(in, to, ')'))
                return false;
        } else if (!read_part(in, to, false)) {
            return false;
        }
    }
}

/* What is within a $(...) is known before anything of its line runs. */
static void check_commands(const char *text)
{
    source in(text);

    for (;;) {
        parser line(in);
        line.next_line();
        if (line.complaint())
            return note_unknown(line.complaint());
        if (line.ended())
            return;
    }
}

/* Only what is expanded in it matters. */
static void check_calculation(const char *text)
{
    source in(text);
    growing<char> read;

    while (in.peek() != source::END)
        if (!read_part(in, read, true))
            return note_unknown(endless);
}

/* Behind a $, with its brackets. */
static void check_expansion(char *text, std::size_t length)
{
    const char closing = text[length - 1];

    text[length - 1] = '\0';
    if (closing != '}') {
        const bool calculation = text[1] == '(' && text[length - 2] == ')';
        (calculation ? check_calculation : check_commands)(text + 1);
    } else if (length == 2 || text[1 + name_length(text + 1)] != '\0') {
        note_unknown("${: this shell knows ${NAME} only");
    }
    text[length - 1] = closing;
}

bool read_part(source &in, growing<char> &to, bool quoted)
{
    const int c = in.next();

    if (!is_character(c))
        return false;
    if (c == '\\') {
        const int escaped = in.next();
        if (escaped == '\n')
            return true;
        to.add(c);
        to.add(escaped);
        return is_character(escaped);
    }
    to.add(c);
    if (c == '`')
        note_unknown("`: this shell knows $(...) only");
    if (c == '$' && in.peek_joined() == '\'' && !quoted)
        note_unknown("$', which this shell does not know");
    if (c == '$' && in.peek() == '-')
        note_unknown("$-, which this shell does not know");
    if (c == '`' || (c == '\'' && !quoted)) {
        for (;;) {
            const int inner = in.next();
            if (!is_character(inner))
                return false;
            to.add(inner);
            if (inner == c)
                return true;
            if (inner == '\\' && c == '`')
                to.add(in.next());
        }
    }
    if (c == '"' && !quoted) {
        while (in.peek() != '"')
            if (!read_part(in, to, true))
                return false;
        to.add(in.next());
    }
    if (c == '$' && (in.peek_joined() == '(' || in.peek() == '{')) {
        const int opening = in.next();
        const std::size_t start = to.count();
        /* What stands in brackets is checked with them, once they are closed. */
        static int open_brackets = 0;
        to.add(opening);
        open_brackets++;
        const bool closed = read_nested(in, to, opening == '(' ? ')' : '}');
        open_brackets--;
        if (closed && open_brackets == 0)
            check_expansion(&to[start], to.count() - start);
        return closed;
    }
    return true;
}

void parser::fail(const char *complaint)
{
    if (!complaint_)
        complaint_ = complaint;
}

void parser::unexpected()
{
    static constexpr const char *names[] = {
        "the end", "the end of the line", "", "a redirection", ";", "&", "|", "&&", "||", "(", ")"};
    fail(token_ == word ? text_ : names[token_]);
}

/* <<WORD, <<-WORD: lines up to that word stand behind this one. But <<<WORD is a text by itself. */
void parser::read_document()
{
    growing<char> word;

    in_.next();
    fail("<<, which this shell does not know");
    if (in_.peek() == '<')
        return;
    const bool tabs = in_.peek() == '-';
    if (tabs)
        in_.next();
    while (in_.peek() == ' ' || in_.peek() == '\t')
        in_.next();
    while (!ends_word(in_.peek()))
        if (const int c = in_.next(); !strchr("'\"\\", c))
            word.add(c);
    documents_.add({word.terminated(), tabs});
}

void parser::skip_documents()
{
    for (const document &d : documents_) {
        growing<char> line;
        do {
            line.shorten(0);
            for (int c; (c = in_.next()) != '\n' && c != source::END;)
                if (c != '\t' || !d.tabs || line.count() != 0)
                    line.add(c);
        } while (strcmp(line.terminated(), d.closing) != 0 && in_.peek() != source::END);
    }
    documents_.shorten(0);
}

void parser::read_redirection(int fd)
{
    const int c = in_.next();

    token_ = redirect;
    if (c == '<' && in_.peek_joined() == '<')
        return read_document();
    redirection_ = {nullptr,
                    fd != -1   ? fd
                    : c == '<' ? 0
                               : 1,
                    c == '<' ? redirection::in : redirection::out, nullptr};
    if (c == '>' && in_.peek_joined() == '>') {
        in_.next();
        redirection_.how = redirection::append;
    } else if (in_.peek_joined() == '&') {
        in_.next();
        redirection_.how = redirection::duplicate;
    }
}

void parser::read_word()
{
    growing<char> text;
    bool digits = true, complete = true;
    const char *const outer = unknown_syntax; /* of the word with the $(...) that has this one */
    const char *braces = "{,}";

    unknown_syntax = nullptr;
    while (complete && !ends_word(in_.peek_joined())) {
        const int c = in_.peek();
        digits = digits && c >= '0' && c <= '9';
        if (c == *braces || (c == '.' && *braces == ','))
            braces++;
        if ((c == '^' || c == ':') && text.count() != 0 && text[text.count() - 1] == '[')
            note_unknown("[^ or [:, which this shell does not know");
        complete = read_part(in_, text, false);
    }
    if (!*braces)
        note_unknown("{, }: this shell knows no lists in words");
    if (unknown_syntax || !complete)
        fail(unknown_syntax ? unknown_syntax : endless);
    unknown_syntax = outer;
    if (!complete) {
        token_ = end;
        return;
    }
    if (digits && text.count() == 1 && (in_.peek() == '<' || in_.peek() == '>'))
        return read_redirection(text[0] - '0');
    text_ = text.terminated();
    token_ = word;
    const char *value = assigned_value(text_);
    if (*text_ == '~' || (value && (*value == '~' || strstr(value, ":~"))))
        fail("~, which this shell does not know: take $HOME");
    if (strncmp(text_, "IFS=", 4) == 0)
        fail(divides);
}

void parser::read_token()
{
    while (in_.peek_joined() == ' ' || in_.peek() == '\t')
        in_.next();
    if (in_.peek() == '#')
        skip_comment(in_);

    const int c = in_.peek();
    if (c == '<' || c == '>')
        return read_redirection(-1);
    if (!ends_word(c))
        return read_word();

    auto one_or_two = [&](token one, token two) {
        in_.next();
        if (in_.peek_joined() != c)
            return one;
        in_.next();
        return two;
    };
    switch (c) {
    case '&':
        token_ = one_or_two(ampersand, two_ampersands);
        if (token_ == ampersand && in_.peek() == '>')
            fail("&>, which this shell does not know");
        return;
    case '|':
        token_ = one_or_two(bar, two_bars);
        return;
    case '\n':
        token_ = newline;
        break;
    case ';':
        token_ = semicolon;
        break;
    case '(':
        token_ = open;
        break;
    case ')':
        token_ = close;
        break;
    default:
        token_ = end;
        if (c == '\0')
            fail(zero);
        return;
    }
    in_.next();
    if (token_ == newline)
        skip_documents();
}

/* Words that begin a command or a part of one, and what closes it. */
struct reserved_word {
    const char *text, *closing;
    const char *complaint; /* null: this shell knows it */
};

static constexpr reserved_word reserved_words[] = {
    {"if", "fi"},
    {"then"},
    {"elif"},
    {"else"},
    {"for", "done"},
    {"while", "done"},
    {"until", "done"},
    {"do"},
    {"{", "}"},
    {"!"},
    {"case", "esac", "case, which this shell does not know"},
    {"select", "done", "select, which this shell does not know"},
    {"time", nullptr, "time, which this shell does not know"},
    {"function", nullptr, "function, which this shell does not know"},
};

/* Goes on to the next token, and notes what it opens or closes. */
void parser::advance()
{
    const token before = token_;
    const bool begins = begins_;
    read_token();

    auto closes = [&](const char *text) {
        const std::size_t open = awaited_.count();
        const bool last = open != 0 && strcmp(awaited_[open - 1], text) == 0;
        if (last)
            awaited_.shorten(open - 1);
        return last;
    };
    if (token_ != newline)
        goes_on_ = token_ == bar || token_ == two_bars || token_ == two_ampersands ||
                   (before == open && token_ == close);
    begins_ = token_ != word && token_ != redirect;
    if (token_ == word && assigned_value(text_))
        assignments_.add(text_);
    if (token_ == open)
        awaited_.add(")");
    if (token_ == close)
        closes(")");
    if (token_ != word || !begins)
        return;

    begins_ = closes(text_);
    for (const reserved_word &reserved : reserved_words) {
        if (strcmp(reserved.text, text_) != 0)
            continue;
        begins_ = true;
        if (reserved.closing)
            awaited_.add(reserved.closing);
        if (reserved.complaint)
            fail(reserved.complaint);
    }
    if (at("function")) {
        read_token(); /* its name */
        goes_on_ = true;
    }
}

void parser::skip_command()
{
    while (token_ != end && (token_ != newline || goes_on_ || awaited_.count() != 0))
        advance();
}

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
    auto *made = static_cast<command *>(take_scratch(sizeof(command)));
    *made = {};
    made->what = what;
    made->left = left;
    made->right = right;
    return made;
}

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
    for (const char *word : {"then", "elif", "else", "fi", "do", "done", "}"})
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
        if (token_ == end || token_ == newline || token_ == close ||
            (token_ == word && is_closing(text_)))
            break;
        command *item = and_or();
        if (token_ == ampersand)
            item = make(command::background, item);
        /* A list is a chain of pairs, the last of which has no second part. */
        *next = make(command::sequence, item);
        next = &(*next)->right;
        if (token_ == newline ? one_line : token_ != semicolon && token_ != ampersand)
            break;
        advance();
    }
    if (!first && !one_line)
        unexpected();
    return first;
}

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
        made = make(command::subshell, list(false));
        if (token_ != close)
            unexpected();
        else
            advance();
    } else if (at("{")) {
        advance();
        made = make(command::group, list(false));
        expect("}");
    } else if (at("if")) {
        made = rest_of_if();
        expect("fi");
    } else if (at("while") || at("until")) {
        made = loop(at("until"));
    } else if (at("for")) {
        made = for_each();
    } else {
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
    advance();

    redirection **last = &c->redirections;
    while (*last)
        last = &(*last)->next;
    *last = made;
}

/* What is refused anyway should not be noticed in the middle of a group that writes a file anew. */
void parser::check_name(const char *name)
{
    const builtin *const found = find_builtin(name);
    if (!found || found->run)
        return;
    growing<char> complaint;
    add_text(complaint, name);
    add_text(complaint, ", which this shell does not know");
    fail(complaint.terminated());
}

command *parser::simple()
{
    command *made = make(command::simple);
    growing<const char *> words;
    bool named = false;

    while (!complaint_) {
        if (token_ == word) {
            if (!named && !assigned_value(text_)) {
                named = true;
                check_name(text_);
            }
            words.add(text_);
            advance();
        } else if (token_ == redirect) {
            redirections(made);
        } else {
            break;
        }
    }
    if (token_ == open && words.count() == 1)
        fail("a function, which this shell does not know");
    else if (words.count() == 0 && !made->redirections)
        unexpected();
    made->words = words.terminated();
    return made;
}

command *parser::rest_of_if()
{
    advance();
    command *made = make(command::conditional, list(false));
    expect("then");
    made->right = list(false);
    if (at("elif")) {
        made->otherwise = rest_of_if();
    } else if (at("else")) {
        advance();
        made->otherwise = list(false);
    }
    return made;
}

command *parser::loop(bool until)
{
    advance();
    command *made = make(command::repetition, list(false));
    made->until = until;
    expect("do");
    made->right = list(false);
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
    if (strcmp(text_, "IFS") == 0)
        fail(divides);
    advance();
    skip_newlines();
    made->all_arguments = !at("in");
    if (at("in"))
        for (advance(); token_ == word; advance())
            words.add(text_);
    made->words = words.terminated();
    if (token_ == semicolon)
        advance();
    skip_newlines();
    expect("do");
    made->left = list(false);
    expect("done");
    return made;
}
