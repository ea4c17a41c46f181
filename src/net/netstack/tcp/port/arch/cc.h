// What lwIP needs of its platform. The functions are defined in src/net/netstack/tcp/control_block.cpp.
#pragma once

#include <endian.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

void* netstack_allocate(size_t size);
void netstack_free(void* memory);
uint32_t netstack_random(void);
__attribute__((noreturn)) void netstack_assertion_failed(const char* message);

#ifdef __cplusplus
}
#endif

#define LWIP_PLATFORM_ASSERT(message) netstack_assertion_failed(message)
#define LWIP_PLATFORM_DIAG(arguments)
#define LWIP_DONT_PROVIDE_BYTEORDER_FUNCTIONS
#define lwip_htons(value) htobe16(value)
#define lwip_htonl(value) htobe32(value)
