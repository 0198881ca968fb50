const F_SETFD = 2;
const FD_CLOEXEC = 1;

let setDescriptorFlags: ((fd: number, command: number, flags: number) => number) | null | undefined;

/**
 * Keeps a terminal's end from all programs that are started later. One that held it would keep the
 * terminal open when its window is long closed, and its shell would never be hung up.
 */
export function closeOnExec(fd: number): void {
  // Elsewhere programs inherit only what they are given.
  if (process.platform !== 'linux') return;
  if (setDescriptorFlags === undefined) setDescriptorFlags = loadDescriptorFlags();
  setDescriptorFlags?.(fd, F_SETFD, FD_CLOEXEC);
}

function loadDescriptorFlags(): typeof setDescriptorFlags {
  try {
    const { dlopen } = process.getBuiltinModule('node:ffi');
    const { functions } = dlopen(null, { fcntl: { arguments: ['int32', 'int32', 'int32'], return: 'int32' } });
    return functions.fcntl;
  } catch (error) {
    console.warn('[pty] programs will inherit the terminals of others:', error);
    return null;
  }
}
