// How lwIP is compiled: its TCP alone, without threads, pools or timers. src/net/netstack/tcp/control_block.h
// explains how it is driven.
#pragma once

#define NO_SYS 1
#define SYS_LIGHTWEIGHT_PROT 0
#define LWIP_TIMERS 0
#define LWIP_SOCKET 0
#define LWIP_NETCONN 0
#define LWIP_STATS 0

// lwIP never sees a real address or an IP header, so it needs only one family and no checksums.
#define LWIP_IPV4 1
#define LWIP_IPV6 0
#define LWIP_ARP 0
#define LWIP_ICMP 0
#define LWIP_UDP 0
#define IP_REASSEMBLY 0
#define IP_FRAG 0
#define CHECKSUM_GEN_TCP 0
#define CHECKSUM_CHECK_TCP 0

#define MEM_LIBC_MALLOC 1
#define mem_clib_malloc netstack_allocate
#define mem_clib_free netstack_free
#define MEMP_MEM_MALLOC 1
#define MEM_ALIGNMENT 8
#define PBUF_LINK_HLEN 0
#define PBUF_POOL_FREE_OOSEQ 0
#define LWIP_NETIF_TX_SINGLE_PBUF 1  // each segment lies in one piece

#define TCP_MSS 1460  // the MTU lowers it for each connection
#define TCP_WND 65535  // only until the handshake ends; then the receiver decides
#define LWIP_WND_SCALE 1
#define TCP_RCV_SCALE 8
#define LWIP_TCP_SACK_OUT 1
#define TCP_SND_BUF (8 << 20)
#define TCP_SND_QUEUELEN 16000
#define TCP_TMR_INTERVAL 50  // milliseconds; a tick is twice as long
#define LWIP_HOOK_TCP_ISN(localIp, localPort, remoteIp, remotePort) netstack_random()
