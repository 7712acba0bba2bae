#include "testserver/program.hpp"

int main(int count, char** arguments) {
    return testserver::runProgram({arguments + 1, arguments + count});
}
