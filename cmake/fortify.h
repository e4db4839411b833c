// Stands before every source file. Only the preprocessor knows whether this very file is optimised, and whether the
// toolchain or a parent project has chosen a level already.
#if defined(__OPTIMIZE__) && !defined(_FORTIFY_SOURCE)
#define _FORTIFY_SOURCE 2
#endif
