/*
 * Loads a big-endian MIPS ELF program from a mapped file and turns addresses into function names.
 * Construction checks the header and collects the loadable segments, whose bytes are views into
 * the mapping and so last no longer than the image object. The symbol table waits until the first
 * lookup by address, when functions() reads, sorts and keeps it. Table records come through
 * record(), which checks their bounds, and fields wider than a byte pass through big() before use.
 * The inner steps throw without the path, which is put in front on the way out.
 */
#include "machine/image.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <elf.h>

namespace board
{

/* A big-endian number of an ELF record. */
template <class T>
static T big(T value)
{
    // The swap does not ask for the host's byte order, so the result is right on a little-endian
    // host.
    if constexpr (sizeof(T) == 2)
        return __builtin_bswap16(value);
    else if constexpr (sizeof(T) == 4)
        return __builtin_bswap32(value);
    else
        return value;
}

/* Record `index` of a table in the file; the image is not trusted to lie inside itself. */
template <class T>
static T record(std::span<const std::uint8_t> file, std::uint64_t offset, std::size_t index = 0)
{
    // Offsets from the file have 32 bits; adding in 64 bits keeps a huge one from wrapping around
    // to a place inside the file.
    const std::uint64_t start = offset + index * sizeof(T);
    if (start + sizeof(T) > file.size())
        throw std::runtime_error("the image is cut short");
    T result;
    // Copied, because an offset from the file need not be aligned for T.
    std::memcpy(&result, file.data() + start, sizeof(T));
    return result;
}

static std::string string_at(std::span<const std::uint8_t> file, std::uint64_t offset)
{
    std::string text;
    // A name without its final zero ends with the file, and an offset behind the end gives an
    // empty name.
    while (offset < file.size() && file[offset])
        text += char(file[offset++]);
    return text;
}

/* C++ names without their parameters and unnamed namespaces. */
static std::string readable(const std::string &name)
{
    if (!name.starts_with("_Z"))
        return name;
    int status;
    char *demangled = abi::__cxa_demangle(name.c_str(), nullptr, nullptr, &status);
    if (!demangled)
        return name;
    std::string text = demangled;
    std::free(demangled);
    // This has to go before the cut at the first parenthesis, as it contains one itself:
    // "board::(anonymous namespace)::f(int)" becomes "board::f(int)" and then "board::f".
    constexpr std::string_view unnamed = "(anonymous namespace)::";
    for (std::size_t at; (at = text.find(unnamed)) != text.npos;)
        text.erase(at, unnamed.size());
    return text.substr(0, text.find('('));
}

kernel_image::kernel_image(const std::string &path) : path_(path), file_(path)
{
    const auto file = file_.bytes();
    if (file.empty())
        throw std::runtime_error(path + ": cannot be read");

    // A file shorter than the header leaves zeroes in the rest, so the checks below can read every
    // field.
    Elf32_Ehdr header{};
    std::memcpy(&header, file.data(), std::min(file.size(), sizeof(header)));
    if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 ||
        header.e_ident[EI_CLASS] != ELFCLASS32 || header.e_ident[EI_DATA] != ELFDATA2MSB ||
        big(header.e_machine) != EM_MIPS || big(header.e_type) != ET_EXEC)
        throw std::runtime_error(path + ": not a program for big-endian MIPS processors");

    try {
        read_segments();
    } catch (const std::runtime_error &error) {
        throw std::runtime_error(path + ": " + error.what());
    }
}

void kernel_image::read_segments()
{
    const auto file = file_.bytes();
    const auto header = record<Elf32_Ehdr>(file, 0);
    for (unsigned i = 0; i < big(header.e_phnum); i++) {
        const auto program = record<Elf32_Phdr>(file, big(header.e_phoff), i);
        // Empty segments are skipped so that they do not count in the search for the lowest
        // address either.
        if (big(program.p_type) != PT_LOAD || program.p_memsz == 0)
            continue;

        segment s{.address = big(program.p_vaddr), .size = big(program.p_memsz), .bytes = {}};
        const std::uint32_t offset = big(program.p_offset), length = big(program.p_filesz);
        // The order matters: once the offset is known to lie in the file, the subtraction cannot
        // wrap. The file may fill less than the segment's memory, but not more.
        if (offset > file.size() || length > file.size() - offset || length > s.size)
            throw std::runtime_error("the image is cut short");
        s.bytes = file.subspan(offset, length);
        segments_.push_back(s);
    }

    // The segments may come in any order, so the lowest one must start at kernel_start. Without
    // segments the result is end(), which must be ruled out before it is dereferenced.
    const auto first = std::ranges::min_element(segments_, {}, &segment::address);
    if (first == segments_.end() || first->address != kernel_start)
        throw std::runtime_error("not a kernel, it does not start at 0x80020000");
}

const std::vector<symbol> &kernel_image::functions() const
{
    if (functions_.empty()) {
        try {
            read_functions();
        } catch (const std::runtime_error &error) {
            // An empty table means "not read yet"; a half-filled one would pass for complete at
            // the next call.
            functions_.clear();
            throw std::runtime_error(path_ + ": " + error.what());
        }
    }
    return functions_;
}

void kernel_image::read_functions() const
{
    const auto file = file_.bytes();
    const auto header = record<Elf32_Ehdr>(file, 0);
    const auto section = [&](unsigned i) {
        return record<Elf32_Shdr>(file, big(header.e_shoff), i);
    };

    for (unsigned i = 0; i < big(header.e_shnum); i++) {
        const Elf32_Shdr table = section(i);
        if (big(table.sh_type) != SHT_SYMTAB)
            continue;
        // The link of a symbol table is the index of the section with its names.
        const std::uint32_t names = big(section(big(table.sh_link)).sh_offset);
        for (unsigned k = 0; k < big(table.sh_size) / sizeof(Elf32_Sym); k++) {
            const auto entry = record<Elf32_Sym>(file, big(table.sh_offset), k);
            const unsigned type = ELF32_ST_TYPE(entry.st_info), home = big(entry.st_shndx);
            // Undefined and reserved indices have no section header, so they must be sorted out
            // before section(home) is called. Symbols without a type are kept if their section is
            // executable, as labels in assembly code often have none.
            if (home == SHN_UNDEF || home >= SHN_LORESERVE ||
                !(big(section(home).sh_flags) & SHF_EXECINSTR) ||
                (type != STT_FUNC && type != STT_NOTYPE))
                continue;
            functions_.push_back({big(entry.st_value), big(entry.st_size),
                                  readable(string_at(file, names + big(entry.st_name)))});
        }
    }

    /* Of several names for one address the one with a size is the function's. */
    std::ranges::stable_sort(functions_, [](const symbol &a, const symbol &b) {
        // The larger size comes first because unique() keeps the first of equal addresses: of
        // sizes 0 and 32 at one address, 32 stays.
        return a.address != b.address ? a.address < b.address : a.size > b.size;
    });
    const auto doubles = std::ranges::unique(functions_, {}, &symbol::address);
    functions_.erase(doubles.begin(), doubles.end());
    for (std::size_t i = 0; i < functions_.size(); i++) {
        symbol &function = functions_[i];
        // With the doubles gone, the next address is a higher one. A function at 0x80020000
        // without a size, followed by one at 0x80020010, gets 16 bytes; the last one reaches to
        // the end of the image.
        if (function.size == 0)
            function.size = (i + 1 < functions_.size() ? functions_[i + 1].address : image_end()) -
                            function.address;
    }
}

std::uint32_t kernel_image::image_end() const
{
    std::uint32_t end = 0;
    for (const segment &s : segments_)
        end = std::max(end, s.address + s.size);
    return end;
}

const symbol *kernel_image::function_at(std::uint32_t address) const
{
    // Finds the first function that starts behind the address, so the one before it is the
    // candidate. The call of functions() also fills functions_, which the next lines use directly.
    auto next = std::ranges::upper_bound(functions(), address, {}, &symbol::address);
    if (next == functions_.begin())
        return nullptr;
    const symbol &function = *--next;
    // The candidate starts at or below the address, so the difference does not wrap. An address in
    // a gap behind a function belongs to none.
    return address - function.address < function.size ? &function : nullptr;
}

std::string kernel_image::describe(std::uint32_t address) const
{
    char text[16];
    const symbol *function = function_at(address);
    if (!function) {
        std::snprintf(text, sizeof(text), "0x%08x", address);
        return text;
    }
    if (address == function->address)
        return function->name;
    std::snprintf(text, sizeof(text), "+0x%x", address - function->address);
    return function->name + text;
}

} // namespace board
