import { createRequire } from 'node:module';
import { closeOnExec } from './close-on-exec.ts';

/** The package's own binary, as its modules call it. */
interface PtyBinary {
  fork(
    file: string,
    args: readonly string[],
    environment: readonly string[],
    cwd: string,
    cols: number,
    rows: number,
    userId: number,
    groupId: number,
    isUtf8: boolean,
    helper: string,
    onExit: (exitCode: number, signal: number) => void,
  ): { readonly fd: number; readonly pid: number };
  resize(fd: number, cols: number, rows: number): void;
}

export interface PtyService extends Pick<PtyBinary, 'resize'> {
  fork(
    program: { readonly file: string; readonly args: readonly string[]; readonly cwd: string },
    environment: Readonly<Record<string, string>>,
    size: { readonly cols: number; readonly rows: number },
    onExit: (exitCode: number, signal: number) => void,
  ): { readonly fd: number; readonly pid: number };
}

const NO_CHANGE = -1;
let service: PtyService | null | undefined;

/**
 * The system's pseudo-terminals on Linux and macOS, or null when they can't be had here.
 *
 * The package's `spawn` would close a terminal 200 ms after its program's end, with all output that a
 * slow window has not taken yet. So the host reads the terminal's end itself.
 */
export function ptyService(): PtyService | null {
  if (service !== undefined) return service;
  try {
    service = loadPtyService();
  } catch (error) {
    console.warn('[pty] the system has no pseudo-terminals for this application:', error);
    service = null;
  }
  return service;
}

function loadPtyService(): PtyService {
  const load = createRequire(import.meta.url);
  const { requireBinary } = load('@lydell/node-pty/requireBinary.js') as { requireBinary(file: string): PtyBinary };
  const binary = requireBinary('pty.node');
  const helper =
    process.platform === 'darwin' ? load.resolve(`@lydell/node-pty-darwin-${process.arch}/spawn-helper`) : '';
  return {
    fork({ file, args, cwd }, environment, { cols, rows }, onExit) {
      const variables = Object.entries(environment).map(([name, value]) => `${name}=${value}`);
      const started = binary.fork(file, args, variables, cwd, cols, rows, NO_CHANGE, NO_CHANGE, true, helper, onExit);
      closeOnExec(started.fd);
      return started;
    },
    resize: (fd, cols, rows) => binary.resize(fd, cols, rows),
  };
}
