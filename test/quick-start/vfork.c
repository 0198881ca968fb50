// Preloaded into Node, which starts programs by fork(): that copies the page tables of the whole process, although the
// child only prepares and runs the program. Here the child borrows the memory until then, as with vfork().
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <pthread.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static int is_node;
__attribute__((visibility("hidden"))) int (*copying_fork)(void);
static pthread_mutex_t starting = PTHREAD_MUTEX_INITIALIZER;
static char **own_environment;

__attribute__((constructor)) static void prepare(void) {
  char program[4096];
  ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
  if (length > 0) {
    program[length] = 0;
    is_node = strcmp(strrchr(program, '/'), "/node") == 0;
  }
  copying_fork = (int (*)(void))dlsym(RTLD_NEXT, "fork");
  // What this process starts is started as ever.
  unsetenv("LD_PRELOAD");
}

/** Answers whether the memory may be lent: the child sets the environment of its program in it. */
__attribute__((visibility("hidden"))) int lend(void) {
  if (!is_node) return 0;
  pthread_mutex_lock(&starting);
  own_environment = environ;
  return 1;
}

__attribute__((visibility("hidden"))) int take_back(int child) {
  environ = own_environment;
  pthread_mutex_unlock(&starting);
  if (child >= 0) return child;
  errno = -child;
  return -1;
}

// The child returns first and uses the stack below its caller, so the return address waits in a register.
__asm__(".text\n"
        ".globl fork\n"
        ".type fork, @function\n"
        "fork:\n"
        "  sub $8, %rsp\n"
        "  call lend\n"
        "  add $8, %rsp\n"
        "  test %eax, %eax\n"
        "  jz 2f\n"
        "  pop %rdx\n"
        "  mov $58, %eax\n" // vfork
        "  syscall\n"
        "  push %rdx\n"
        "  test %eax, %eax\n"
        "  jz 1f\n"
        "  mov %eax, %edi\n"
        "  sub $8, %rsp\n"
        "  call take_back\n"
        "  add $8, %rsp\n"
        "1: ret\n"
        "2: jmp *copying_fork(%rip)\n"
        ".size fork, .-fork\n");
