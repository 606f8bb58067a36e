#include "Measuring.h"

#include <cstdio>

int main(int argc, char** argv)
{
    try {
        measure(argc, argv);
        return 0;
    } catch (const std::exception& error) {
        std::puts(error.what());
        return 1;
    }
}
