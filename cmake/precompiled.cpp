// The only source of the targets that own the precompiled headers.
int main() {}
