import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { APPLICATION } from '#test/driver/fixture.ts';

/** Gives a project our own packages. The named ones are copied, since a runner must lie inside its project. */
export function installPackages(folder: string, ...copied: string[]): void {
  const ours = join(APPLICATION, 'node_modules');
  const names = readdirSync(ours)
    .filter((name) => !name.startsWith('.'))
    .flatMap((name) => (name.startsWith('@') ? readdirSync(join(ours, name)).map((each) => `${name}/${each}`) : name));
  for (const name of names) {
    const target = join(folder, 'node_modules', name);
    mkdirSync(dirname(target), { recursive: true });
    if (copied.includes(name)) cpSync(join(ours, name), target, { recursive: true, dereference: true });
    else symlinkSync(join(ours, name), target, 'junction');
  }
}

/** A virtual environment in the project that sees the system's packages. */
export function makeVenv(python: string, folder: string): void {
  execFileSync(python, ['-m', 'venv', '--without-pip', '--system-site-packages', join(folder, '.venv')]);
}
