// The runtime is made of the folders' libraries alone; CMake wants one source for a shared library.
