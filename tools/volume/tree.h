/* A folder of this computer, as it goes into a volume. */
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include <sys/stat.h>

namespace volume
{

struct file {
    std::string path; /* empty: it exists in the volume only */
    struct stat status{};
    std::uint32_t links = 0;
    std::string target;                                   /* of a symbolic link */
    std::map<std::string, std::shared_ptr<file>> entries; /* of a directory */
    std::uint32_t inode = 0;                              /* once it has one */
};

struct device_node {
    std::string path; /* from the root, such as dev/console */
    bool block;
    unsigned major, minor, mode;
};

struct tree {
    std::shared_ptr<file> root;
    std::vector<file *> files; /* each once, the root first, directories before their contents */
};

/* Hard links stay links. Folders are made where a device's path needs them. */
tree read_tree(const std::string &folder, const std::vector<device_node> &devices);

/* The parts of a file that hold data, in whole blocks; the last block always counts. */
struct extent {
    std::uint64_t begin, end;
};
std::vector<extent> data_of(int descriptor, std::uint64_t size, std::uint32_t block);

} // namespace volume
