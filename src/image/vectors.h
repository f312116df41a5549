#pragma once

/// Compiles a function twice: for every processor, and for those that handle eight numbers at once. The
/// loader chooses. Both give the same results, since no sum is reordered.
#if defined(__x86_64__) && defined(__OPTIMIZE__) && !defined(__SANITIZE_ADDRESS__)                           \
    && !defined(__SANITIZE_THREAD__)
#define FOR_WIDE_PROCESSORS __attribute__((target_clones("avx2", "default")))
#else
#define FOR_WIDE_PROCESSORS
#endif
