/*
 * XORs the 16-bit words of a disk label from its start through the last partition entry counted,
 * leaving later entries out.
 */
#include "lib/libkern/dkcksum.h"

std::uint16_t dkcksum_sized(const disklabel *label, std::size_t partitions)
{
    auto *word = reinterpret_cast<const std::uint16_t *>(label);
    auto *end = word + (offsetof(disklabel, d_partitions) + partitions * sizeof(partition)) / 2;
    std::uint16_t sum = 0;

    while (word < end)
        sum ^= *word++;
    return sum;
}

std::uint16_t dkcksum(const disklabel *label)
{
    return dkcksum_sized(label, label->d_npartitions);
}
