/* The whole program with a tiny kernel, as a user or a script starts it. */
#include "cli/host_terminal.h"
#include "machine/shell_word.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <pty.h>
#include <regex>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using board::shell_word;

struct result {
    int status;
    std::string output; /* both streams */
};

// Runs the program through a shell, with the keys piped into it. The keys are a format for printf
// inside single quotes, so percent signs, backslashes and quotes in them are special. The
// arguments go to the shell as they are: callers quote what needs it.
static result run_board(const std::string &arguments, const std::string &keys = "")
{
    const std::string command =
        "printf '" + keys + "' | " + shell_word(BOARD_PROGRAM) + " " + arguments + " 2>&1";
    std::FILE *pipe = popen(command.c_str(), "r");
    result r{0, ""};
    // An int, because a char could not tell EOF from a byte of the output.
    for (int c; (c = std::fgetc(pipe)) != EOF;)
        r.output += char(c);
    // A pipeline's status is that of its last command, here the board program. The output has been
    // read to its end before, so the program cannot be stuck on a full pipe.
    r.status = WEXITSTATUS(pclose(pipe));
    return r;
}

// The limit ends a run whose kernel would go on for ever. kernel has to stand before image, which
// is built from it; the space at the end lets options follow directly.
static const std::string kernel = shell_word(TINY_KERNEL), image = kernel + " --limit 100000000 ";

TEST(board_program, ends_as_the_kernel_ends)
{
    // A case needs both the exit status and the part somewhere in the output. With --reboots 2 and
    // three times r, the first two resets boot again, up to "boot 3", and the third ends the run
    // with 0.
    const struct {
        const char *options;
        int status;
        const char *part;
    } cases[] = {
        {"--expect 'key? ' --send r", 0, "boot 1\n"},
        {"--expect 'key? ' --send xr", 0, "key? x\nkey?"},
        {"--expect 'key? '", 0, "boot 1\nkey? "},
        {"--expect 'key? ' --send p", 1, "panic: as you wish"},
        {"--expect 'key? ' --send s", 3, "  spin\n  obey+0x"},
        {"--expect 'key? ' --send w", 1, "wild_store"},
        {"--expect 'key? ' --send e", 3, "  spin\n  exception+0x10\n  leaf+0x1c\n  trap_in_leaf\n"},
        {"--expect nonsense", 1, "never printed \"nonsense\""},
        {"--expect 'key? ' --send r --expect 'boot 2' --reboots 1", 0, "boot 2"},
        {"--reboots 2 --expect 'key? ' --send r --expect 'key? ' --send r "
         "--expect 'key? ' --send r",
         0, "boot 3"},
        {"--board rb433uah --expect 'key? '", 0, "boot 1"},
    };
    for (const auto &c : cases) {
        const result r = run_board(image + c.options);
        EXPECT_EQ(r.status, c.status) << c.options << "\n" << r.output;
        EXPECT_NE(r.output.find(c.part), std::string::npos) << c.options << "\n" << r.output;
    }
}

TEST(board_program, types_what_is_piped_into_it)
{
    // Without --send the letters come from standard input: a is echoed and followed by a new
    // prompt, then r ends the run.
    const result r = run_board(image, "ar");
    EXPECT_EQ(r.status, 0) << r.output;
    EXPECT_NE(r.output.find("key? a\nkey?"), std::string::npos) << r.output;
}

TEST(board_program, a_script_can_send_a_break)
{
    // The space and the apostrophe in the name test the quoting on the way through the shell.
    const std::string path = testing::TempDir() + "a user's break.script";
    // The space after "key?" belongs to the expected text. The temporary stream is closed at the
    // end of this statement, so the file is complete before the board starts.
    std::ofstream(path) << "# a break, then its answer\nexpect key? \nbreak\nexpect B\n";
    const result r = run_board(image + "--script " + shell_word(path));
    std::remove(path.c_str());
    EXPECT_EQ(r.status, 0) << r.output;
    EXPECT_NE(r.output.find("key? B"), std::string::npos) << r.output;
}

TEST(board_program, a_script_can_unplug_a_disk)
{
    const std::string path = testing::TempDir() + "unplug.script", disk = path + ".img";
    // The complaint has to be about disk 2, which only the last line names, so unplugging disk 1
    // twice must pass.
    std::ofstream(path) << "expect key? \nusb unplug 1\nusb unplug 1\nusb plug 1\nusb unplug 2\n";
    const result r =
        run_board(image + "--disk " + shell_word(disk) + ",size=1M --script " + shell_word(path));
    std::remove(path.c_str());
    std::remove(disk.c_str());
    EXPECT_EQ(r.status, 2);
    EXPECT_NE(r.output.find("there is no USB disk 2"), std::string::npos) << r.output;
}

TEST(board_program, without_a_standard_output_the_disk_does_not_take_its_place)
{
    const std::string disk = testing::TempDir() + "streams.img";
    // ">&-" starts the program with descriptor 1 closed. If the disk's file got that number, the
    // console's output would be written into the disk.
    const std::string command = shell_word(BOARD_PROGRAM) + " " + image + "--disk " +
                                shell_word(disk) + ",size=1M --expect 'key? ' >&-";
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::ifstream written(disk, std::ios::binary);
    const std::string contents(std::istreambuf_iterator<char>(written), {});
    std::remove(disk.c_str());
    // The new disk must still be 1048576 zero bytes. EXPECT_TRUE keeps a failure from printing
    // them all.
    EXPECT_TRUE(contents == std::string(1 << 20, '\0'));
}

TEST(host_terminal, a_slow_reader_gets_all_of_a_text_from_a_stream_that_does_not_wait)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Only the writing end refuses to wait. The text is far larger than a pipe usually holds, so
    // write_all meets EAGAIN and has to poll.
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    const std::string text(1 << 20, 'x');
    std::thread writer([&] {
        board::write_all(ends[1], text);
        // Without this the reading loop below would never see the end of the text.
        close(ends[1]);
    });
    std::string got;
    char piece[4096];
    for (ssize_t length; (length = read(ends[0], piece, sizeof(piece))) > 0;)
        got.append(piece, length);
    writer.join();
    close(ends[0]);
    EXPECT_EQ(got, text);
}

/* What a command at a terminal of its own prints there, and whether it leaves lines as they were.
 */
static std::string at_a_terminal(const std::string &command, bool *lines)
{
    int terminal;
    const pid_t shell = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (shell == 0) {
        // stty reports on the terminal after the command is over. It prints "-icanon" when line
        // editing is off, so a space directly before the word means that it is on.
        execl("/bin/sh", "sh", "-c", (command + "; echo; stty -a").c_str(), nullptr);
        // Reached only if the shell cannot be started; the child must not go on running the tests.
        _exit(127);
    }
    EXPECT_EQ(write(terminal, "aaaaaaaa", 8), 8); /* each gets an answer */
    std::string text;
    char piece[256];
    // Once nobody has the other side open, read returns an error on Linux, which ends the loop
    // like an end of file.
    for (ssize_t length; (length = read(terminal, piece, sizeof(piece))) > 0;)
        text.append(piece, length);
    close(terminal);
    waitpid(shell, nullptr, 0);
    *lines = text.find(" icanon") != text.npos;
    return text;
}

TEST(board_program, a_pipe_behind_it_leaves_the_terminal_usable)
{
    const std::string board = shell_word(BOARD_PROGRAM) + " " + image;
    bool lines;
    // head leaves after one byte, so further output of the board meets a broken pipe. The answers
    // to the eight keys provide it.
    at_a_terminal(board + "2>/dev/null | head -c 1", &lines);
    EXPECT_TRUE(lines);
    // Here the board's output is a pipe, for which it drops carriage returns. The "\r\n" expected
    // below comes from the terminal, whose output settings have to stay as they were.
    const std::string text = at_a_terminal(board + "2>&1 | cat", &lines);
    EXPECT_TRUE(lines);
    EXPECT_NE(text.find("boot 1\r\nkey? "), text.npos) << text;
}

/* It watches all memory that the kernel has. */
TEST(board_program, a_debugger_that_vanishes_leaves_the_kernel_running)
{
    // Two packets of GDB's remote protocol: watch writes to 0x10000000 bytes from 0x80000000, then
    // continue. The digits behind each # are the sum of the characters modulo 256, so "c" has 63.
    // After them the input ends, and with it the debugger.
    const result r =
        run_board(image + "--gdb stdio --expect 'key? '", "$Z2,80000000,10000000#ed$c#63");
    EXPECT_EQ(r.status, 0);
    EXPECT_NE(r.output.find("key? "), std::string::npos) << r.output;
}

TEST(board_program, counts_instructions_and_calls_by_function)
{
    const result r = run_board(image + "--profile --trace --expect 'key? ' --send zr");
    EXPECT_EQ(r.status, 0);
    /* "boot ", two prompts. */
    EXPECT_TRUE(std::regex_search(r.output, std::regex("% +[0-9]+ +3  print\n"))) << r.output;
    // 0x62 is the b that "boot " begins with.
    EXPECT_TRUE(std::regex_search(r.output, std::regex("  print_character\\(0x62, "))) << r.output;
    /* `obey` ends with a jump to it; a branch leads there. */
    EXPECT_TRUE(std::regex_search(r.output, std::regex("  print_character\\(0x7a, "))) << r.output;
}

TEST(board_program, profiles_from_a_point_of_the_dialogue_on)
{
    // --profile stands behind the first two steps, so "boot " and the first prompt are printed
    // before the counting begins.
    const result r =
        run_board(image + "--expect 'key? ' --send z --profile --expect 'key? ' --send r");
    EXPECT_EQ(r.status, 0);
    /* Only the second prompt. */
    EXPECT_TRUE(std::regex_search(r.output, std::regex("% +[0-9]+ +1  print\n"))) << r.output;
}

TEST(board_program, names_what_is_wrong_with_its_arguments)
{
    // No arguments, a missing file, a program that is no kernel, an empty file, a directory, then
    // mistakes beside a good kernel. Each has to give exactly one line.
    for (const std::string &arguments : std::initializer_list<std::string>{
             "", "/nowhere/kernel", shell_word(BOARD_PROGRAM), "/dev/null", "/",
             kernel + " --unknown", kernel + " --limit", kernel + " --disk /nowhere/disk",
             kernel + " --fault stall"}) {
        const result r = run_board(arguments);
        EXPECT_EQ(r.status, 2) << arguments;
        EXPECT_EQ(std::count(r.output.begin(), r.output.end(), '\n'), 1) << r.output;
    }
}
