# 32-bit x86 Linux, the platform that the system is made for. The kernel of a 64-bit machine may run no
# 32-bit programs, so tests and build tools run through the emulator.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_CROSSCOMPILING_EMULATOR qemu-i386)
# With x87 arithmetic a stored double would differ from the computed value.
set(CMAKE_CXX_FLAGS_INIT "-m32 -msse2 -mfpmath=sse")
