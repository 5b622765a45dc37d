/*
 * Turns the words of the command line into an options object. parse_options splits each option
 * into name and value, find looks the name up in a table, and the function in that entry checks
 * the value and stores it. The first mistake ends the parsing with an exception. Options take
 * effect from left to right, which matters for the dialogue, since its steps are appended in that
 * order.
 */
#include "cli/options.h"

#include <charconv>

namespace board
{

// Accepts plain decimal digits only. "-5" fails at its sign, "5x" leaves a rest, and a value
// beyond 64 bits is reported by from_chars as out of range.
static std::uint64_t number(const std::string &option, const std::string &text)
{
    std::uint64_t value = 0;
    const char *end = text.data() + text.size();
    const auto parsed = std::from_chars(text.data(), end, value);
    if (text.empty() || parsed.ec != std::errc() || parsed.ptr != end)
        throw std::runtime_error(option + ": \"" + text + "\" is not a number");
    return value;
}

// The refused choices are gathered for the message on the way, as in "64 or 128".
static std::string one_of(const std::string &option, const std::string &text,
                          std::initializer_list<const char *> choices)
{
    std::string list;
    for (const char *choice : choices) {
        if (text == choice)
            return text;
        list += (list.empty() ? "" : " or ") + std::string(choice);
    }
    throw std::runtime_error(option + ": \"" + text + "\" is not " + list);
}

namespace
{
enum class argument { none, needed, optional };

// apply gets the option's name as well, so that one function can serve several options and
// complaints can name the right one.
struct option {
    const char *name;
    argument takes;
    void (*apply)(options &, const std::string &name, const std::string &value);
};
} // namespace

using word = const std::string &;

static void usb(options &o, word name, word value)
{
    o.usb.take(name, value);
}

static constexpr option known[] = {
    {"--board", argument::needed,
     [](options &o, word name, word value) {
         o.board = one_of(name, value, {"ri120", "rb433uah"});
     }},
    {"--memory", argument::needed,
     [](options &o, word name, word value) {
         // one_of comes first, so number sees nothing but "64" or "128".
         o.memory_mib = number(name, one_of(name, value, {"64", "128"}));
     }},
    {"--limit", argument::needed,
     [](options &o, word name, word value) { o.limit = number(name, value); }},
    {"--seed", argument::needed,
     [](options &o, word name, word value) { o.seed = o.usb.seed = number(name, value); }},
    {"--reboots", argument::needed,
     [](options &o, word name, word value) { o.reboots = number(name, value); }},
    {"--pulses", argument::needed,
     [](options &o, word name, word value) {
         // number refuses a sign, so it is cut off first: for "-50" slow counts as 1, substr(1)
         // leaves "50", and the result is -50.
         const bool slow = value.starts_with('-');
         const int millionths = int(number(name, value.substr(slow)));
         o.pulses = slow ? -millionths : millionths;
     }},
    {"--real-line", argument::none, [](options &o, word, word) { o.real_line = true; }},
    {"--incoherent-caches", argument::none,
     [](options &o, word, word) { o.incoherent_caches = true; }},
    {"--expect", argument::needed,
     [](options &o, word name, word value) {
         // An empty text must not get into the steps: script::awaited returns an empty text to say
         // that nothing is awaited.
         if (value.empty())
             throw std::runtime_error(name + ": the text is empty");
         o.steps.push_back({script_step::expect, unescape(value)});
     }},
    {"--send", argument::needed,
     [](options &o, word, word value) { o.steps.push_back({script_step::send, unescape(value)}); }},
    {"--script", argument::needed,
     [](options &o, word, word value) {
         // The file's steps go in where the option stands, between those of the options before and
         // behind it.
         for (script_step &step : read_script(value))
             o.steps.push_back(std::move(step));
     }},
    {"--disk", argument::needed, usb},
    {"--fault", argument::needed, usb},
    {"--power-cut", argument::needed, usb},
    {"--usb-capture", argument::needed, usb},
    {"--usb-echo", argument::needed, usb},
    {"--pci", argument::needed, [](options &o, word, word value) { o.pci.take(value); }},
    {"--gdb", argument::needed,
     [](options &o, word name, word value) {
         // "stdio" is tested first, because number would throw on it. Ports from 1 to 65535 pass.
         if (value != "stdio" && (number(name, value) == 0 || number(name, value) > 65535))
             throw std::runtime_error(name + ": no port " + value);
         o.gdb = value;
     }},
    {"--trace", argument::optional, [](options &o, word, word value) { o.trace = value; }},
    {"--profile", argument::none,
     [](options &o, word, word) {
         // Before any step, counting covers the whole run; after one, it becomes a step itself and
         // begins when the dialogue gets there.
         if (o.steps.empty())
             o.profile = true;
         else
             o.steps.push_back({script_step::profile, ""});
     }},
    {"--help", argument::none, [](options &o, word, word) { o.help = true; }},
};

// Names have to match in full: "--lim" does not stand for "--limit".
static const option &find(const std::string &name)
{
    for (const option &o : known) {
        if (name == o.name)
            return o;
    }
    throw std::runtime_error("unknown option " + name + " (--help lists them)");
}

options parse_options(const std::vector<std::string> &arguments)
{
    options result;
    for (std::size_t i = 0; i < arguments.size(); i++) {
        const std::string &word = arguments[i];
        // Values in a word of their own are skipped further down and never get here, so they may
        // begin with a dash.
        if (!word.starts_with('-')) {
            if (!result.image.empty())
                throw std::runtime_error("one image is enough, what is " + word + "?");
            result.image = word;
            continue;
        }

        const std::size_t equals = word.find('=');
        // Only the first equals sign separates: "--disk=a,size=64M" has the value "a,size=64M".
        // Without one, substr takes the whole word.
        const std::string name = word.substr(0, equals);
        const option &o = find(name);
        std::string value;
        if (equals != word.npos) {
            if (o.takes == argument::none)
                throw std::runtime_error(std::string(o.name) + " takes no value");
            value = word.substr(equals + 1);
        } else if (o.takes == argument::needed) {
            // An optional value is taken only behind an equals sign. In "--trace kernel" the
            // second word is therefore the image.
            if (i + 1 == arguments.size())
                throw std::runtime_error(word + " needs a value");
            value = arguments[++i];
        }
        o.apply(result, o.name, value);
    }
    // Checked at the end, because --help may come anywhere and needs no image.
    if (result.image.empty() && !result.help)
        throw std::runtime_error("no kernel image given (--help tells more)");
    return result;
}

} // namespace board
