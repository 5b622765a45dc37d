/*
 * The arguments of a system call, as the list of calls describes them, and whether a record in
 * C++ agrees with that. Nothing here exists at run time.
 */
#pragma once

#include "kern/base/user_ptr.h"
#include "kern/syscall/sysent.h"
#include <string_view>
#include <utility>

/* Cannot be called at compile time, so that reaching it stops the compiler. */
void not_a_call(const char *why);

struct call_arguments {
    enum kind : char { WORD, WIDE, ADDRESS } kinds[SYS_MAXARGS] = {};
    unsigned count = 0; /* "[8]" counts as eight */
    unsigned words = 0;

    consteval call_arguments(std::string_view text)
    {
        bool wide = false;

        while (!text.empty()) {
            std::size_t end = text.find(", ");
            std::string_view argument = text.substr(0, end);
            text.remove_prefix(end == text.npos ? text.size() : end + 2);

            for (int i = argument.ends_with("[8]") ? 7 : 0; i > 0; i--)
                add(WORD);
            if (argument.ends_with(":64")) {
                if (words % 2 != 0)
                    not_a_call("a 64-bit argument needs a word of padding before it");
                wide = true;
                add(WIDE);
            } else {
                add(argument.starts_with('*') ? ADDRESS : WORD);
            }
        }
        if (wide) /* a record with one is aligned to it */
            words += words % 2;
        if (words > SYS_MAXARGS)
            not_a_call("too many arguments");
    }

private:
    consteval void add(kind k)
    {
        kinds[count++] = k;
        words += k == WIDE ? 2 : 1;
    }
};

/*
 * A record agrees when it can be made of one value of the right kind for each argument, and has
 * no room for more. Each of these values fits all types of its kind and no others.
 */
namespace argument
{
template <class T, std::size_t size>
concept number = std::integral<T> && sizeof(T) == size;

struct word {
    template <number<4> T>
    operator T() const;
};
struct wide {
    template <number<8> T>
    operator T() const;
};
struct address {
    template <class T>
    operator user_ptr<T>() const;
};

template <call_arguments::kind k>
using value = std::conditional_t<k == call_arguments::ADDRESS, address,
                                 std::conditional_t<k == call_arguments::WIDE, wide, word>>;

template <class Record, class... Values>
concept made_of = requires { Record{Values{}...}; };

template <class Record, call_arguments arguments, std::size_t... i>
consteval bool agree(std::index_sequence<i...>)
{
    return sizeof(Record) == arguments.words * 4 && made_of<Record, value<arguments.kinds[i]>...>;
}
} // namespace argument

/* Is the record of a handler that of the arguments? Without any, there is no record. */
template <call_arguments arguments, class Record>
consteval bool takes(int (*)(lwp *, const Record *, register_t *))
{
    if constexpr (std::is_void_v<Record>)
        return arguments.count == 0;
    else
        return argument::agree<Record, arguments>(std::make_index_sequence<arguments.count>());
}
