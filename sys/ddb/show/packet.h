/*
 * Packets for the debugger: what an mbuf is, and what the packet says. Damaged ones are shown, too.
 */
#pragma once

struct mbuf;

extern "C" {
/* Modifiers: c, the whole chain; d, its bytes; v, then also as an Ethernet frame. */
void m_print(const mbuf *, const char *modifier, void (*print)(const char *, ...));
/*
 * As a packet of a family: AF_INET, AF_INET6, AF_ARP, AF_ETHER; 0: just bytes. With the modifier c
 * only what is in the first mbuf.
 */
void m_examine(const mbuf *, int family, const char *modifier, void (*print)(const char *, ...));
}
