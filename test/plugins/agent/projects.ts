/** The projects in which agents have their sessions, and what is in them at any time. */
import { globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { commitAll, git, makeFolder } from '../../driver/fixture.ts';

/** An automation, which runs in `planned`. */
export const DOCUMENT = `---
title: Daily report
schedule: every 1 minutes
agent: claude
model: default
workspaceMode: read-only
tools: [Read]
output: reports/daily.md
---
Write the report.
`;

/** Every file outside the repository's own folder, to the byte and with its mode. */
export function treeOf(folder: string): Record<string, string> {
  const names = globSync('**', { cwd: folder, exclude: ['.git'] });
  const files = names.toSorted().filter((name) => statSync(join(folder, name)).isFile());
  const contentOf = (name: string): string => {
    const path = join(folder, name);
    return `${(statSync(path).mode & 0o777).toString(8)} ${readFileSync(path, 'latin1')}`;
  };
  return Object.fromEntries(files.map((name) => [name, contentOf(name)]));
}

export const VALUES = Array.from({ length: 30 }, (_, index) => `export const value${index} = ${index};\n`).join('');
const REVIEWED = {
  'a.txt': `\uFEFF${Array.from({ length: 30 }, (_, index) => `line ${index}\r\n`).join('')}`,
  'gone.bin': 'gone\0',
  'old.ts': 'old\n',
  'one.txt': 'one\n',
  'run.sh': 'go\n',
  'tides.csv': 'Brest,4\nDover,6\nCalais,5\n',
  'tsconfig.json': '{ "compilerOptions": { "lib": ["es2022"], "types": [] } }\n',
  'values.ts': VALUES,
};

/** The projects that the application opens in turn. */
export function makeProjects() {
  const plain = makeFolder({ 'a.txt': 'one\n' });
  const reviewed = commitAll(makeFolder(REVIEWED));
  const planned = commitAll(makeFolder({ 'a.txt': 'one\n' }));
  const harbour = commitAll(makeFolder({ 'log.md': '# Harbour log\n' }));
  // Delivered commits are the person's.
  git(reviewed, 'config', 'user.name', 'Ann');
  git(reviewed, 'config', 'user.email', 'ann@example.org');
  return { plain, reviewed, planned, harbour };
}
