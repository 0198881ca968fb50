import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { LanguageRunProjectFs } from './targets/project-fs.ts';

/** Files by their relative paths. What is no text is written as JSON; a text that begins with "#!" can be run. */
export type ProjectFiles = Readonly<Record<string, unknown>>;

/** A real folder that goes with the test, and the right to use nothing else. */
export function testProject(files: ProjectFiles = {}) {
  const root = temporaryFolder();
  const at = (relative: string): string => path.join(root, relative);
  const write = (more: ProjectFiles): void => {
    for (const [name, content] of Object.entries(more)) {
      const text = typeof content === 'string' ? content : JSON.stringify(content);
      mkdirSync(path.dirname(at(name)), { recursive: true });
      writeFileSync(at(name), text, { mode: text.startsWith('#!') ? 0o755 : 0o644 });
    }
  };
  const authorize = (target: string): string => {
    const real = realPathOrParent(target);
    if (!isInsideFsPath(real, root)) throw new Error(`${target} is not allowed`);
    return real;
  };
  write(files);
  return { root, at, write, authorize, view: new LanguageRunProjectFs(root, authorize) };
}
