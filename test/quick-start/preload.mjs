// Each program that Node starts costs it the copy of its page tables: on a virtual machine 20 to 80 ms of processor time.
// The tests start thousands, so on Linux their processes get a fork() that copies nothing.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const source = fileURLToPath(new URL('vfork.c', import.meta.url));
const cache = fileURLToPath(new URL('../../node_modules/.cache/quick-start', import.meta.url));

/** The variables for a Node process that starts programs; none where the library can't be built. Others ignore it. */
export function quickStart() {
  if (process.platform !== 'linux' || process.arch !== 'x64' || process.env.LD_PRELOAD) return {};
  const library = join(cache, `${createHash('sha256').update(readFileSync(source)).digest('hex').slice(0, 16)}.so`);
  if (!existsSync(library)) {
    const own = `${library}.${process.pid}`;
    try {
      mkdirSync(cache, { recursive: true });
      execFileSync('gcc', ['-O2', '-shared', '-fPIC', '-o', own, source, '-ldl'], { stdio: 'pipe' });
      renameSync(own, library);
    } catch {
      return {};
    }
  }
  return { LD_PRELOAD: library };
}
