/*
 * A dialogue with the kernel: texts to wait for on the console and keys to press when
 * they have come. Nothing is typed ahead, because a kernel that switches its console to
 * polling throws away what came before.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace board
{

struct script_step {
    enum kind { expect, send, send_break, pause, usb, profile } what;
    std::string text;
};

/* Text as it is written in scripts and options: \n, \r, \t, \e, \\ and \xNN. */
std::string unescape(std::string_view text);

/*
 * One step a line: `expect TEXT`, `send TEXT`, `break`, `pause MILLISECONDS`, or `usb` with
 * `unplug N`, `plug N`, or `fault` and `power-cut` as on the command line. Empty lines and # are
 * skipped.
 */
std::vector<script_step> read_script(const std::string &path);

class script
{
public:
    explicit script(std::vector<script_step> steps) : steps_(std::move(steps)) {}

    /* The console printed a character. True: the awaited text is complete. */
    bool printed(char c);

    /* The steps up to the next pause or text to wait for, each handed out once. */
    std::vector<script_step> take_due();

    bool finished() const { return next_ == steps_.size(); }
    /* The text that it waits for, or nothing. */
    std::string_view awaited() const;

private:
    std::vector<script_step> steps_;
    std::size_t next_ = 0;
    std::string seen_; /* since the last match, at least its end */
};

} // namespace board
