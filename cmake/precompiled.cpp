// The source that the owners of the precompiled headers need.
int main() {}
