// Runs a piece of a test in a process of its own: the services settle most of their state once and for all.
#pragma once
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

struct Outcome {
    int code;
    std::string out, err;
};

struct Setting { const char *name, *value; };

inline std::string content(FILE* file)
{
    std::string text;
    rewind(file);
    for (int c; (c = getc(file)) != EOF;) text += char(c);
    fclose(file);
    return text;
}

template <class Body> Outcome fresh(std::initializer_list<Setting> environment, Body body)
{
    FILE *out = tmpfile(), *err = tmpfile();
    fflush(nullptr);
    const pid_t child = fork();
    if (!child) {
        dup2(fileno(out), 1);
        dup2(fileno(err), 2);
        for (const char* name : {"ZQR_DEBUG_CPU_TYPE", "ZQR_CBWR", "ZQR_ENABLE_INSTRUCTIONS", "ZQR_VERBOSE", "NLSPATH"})
            unsetenv(name);
        for (auto [name, value] : environment) setenv(name, value, 1);
        body();
        exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, content(out), content(err)};
}

// Prints answers in the order of their calls.
inline void show(std::initializer_list<long long> answers)
{
    for (long long a : answers) printf("%lld ", a);
}
