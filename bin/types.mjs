// Type-checks every runtime against its own configuration, all at once. With folders, only what lies there counts.
// A runtime that passed is left out until one of its files changes.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, extname, join, resolve as resolvePath } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const notes = join(root, 'node_modules/.cache/types');
const projects = [
  'src/contracts',
  'src/core/shared',
  'src/core/main',
  'src/core/bridge',
  'src/core/renderer',
  'src/runtime',
  'src/runtime/tsconfig.page.json',
  'src/runtime/tsconfig.worker.json',
  'src/runtime/tsconfig.process.json',
  'src/shell',
  'src/shell/page',
  '.',
];

const readJson = (path) => JSON.parse(readFileSync(path, 'utf8'));
const changeTimes = new Map();
function changedAt(path) {
  if (!changeTimes.has(path)) {
    const found = statSync(path, { throwIfNoEntry: false });
    changeTimes.set(path, found ? Math.max(found.mtimeMs, found.ctimeMs) : Number.POSITIVE_INFINITY);
  }
  return changeTimes.get(path);
}

/** All that a configuration's patterns could match: a file that came or went counts as a change. */
const sources = ['src', 'test', 'bench', 'types'].flatMap((folder) =>
  existsSync(join(root, folder))
    ? readdirSync(join(root, folder), { recursive: true })
        .filter((name) => /^\.(ts|json)$/.test(extname(name)))
        .map((name) => join(root, folder, name))
    : [],
);
const shared = ['tsconfig.base.json', 'tsconfig.json', 'bin/types.mjs', 'node_modules/.package-lock.json'];

function filesOf(project) {
  const configuration = join(root, project, project.endsWith('.json') ? '' : 'tsconfig.json');
  const folder = project === 'src/shell/page' ? join(root, 'src/shell') : dirname(configuration);
  const record = resolvePath(dirname(configuration), readJson(configuration).compilerOptions.tsBuildInfoFile);
  return { record, near: sources.filter((path) => path.startsWith(join(folder, '/'))) };
}

/** Whether nothing that the project reads has changed since it passed. */
function isUnchanged(note, { record, near }) {
  try {
    const { since, count } = readJson(note);
    const read = readJson(record)
      .fileNames.filter((name) => name.startsWith('.') && !name.includes('node_modules/'))
      .map((name) => resolvePath(dirname(record), name));
    const all = [...read, ...near, ...shared.map((name) => join(root, name))];
    return count === near.length && all.every((path) => changedAt(path) < since);
  } catch {
    return false; // it never passed here
  }
}

async function check(project) {
  const files = filesOf(project);
  const note = `${files.record}.passed`;
  if (isUnchanged(note, files)) return { status: 0, output: '' };
  const since = Date.now();
  rmSync(note, { force: true });
  return new Promise((resolve) => {
    // One checker each: the projects run side by side, and every further checker works out the same types again.
    const switches = ['-p', project, '--pretty', 'false', '--checkers', '1'];
    const compiler = spawn(process.execPath, ['node_modules/typescript/bin/tsc', ...switches], { cwd: root });
    let output = '';
    compiler.stdout.on('data', (text) => (output += text));
    compiler.stderr.on('data', (text) => (output += text));
    compiler.on('close', (status) => {
      if (status === 0) writeFileSync(note, JSON.stringify({ since, count: files.near.length }));
      resolve({ status, output });
    });
  });
}

mkdirSync(notes, { recursive: true });
const results = await Promise.all(projects.map(check));
const folders = process.argv.slice(2);
// A message goes on in indented lines.
const messages = [...new Set(results.flatMap(({ output }) => output.trim().split(/\n(?=\S)/)))].filter(Boolean);
const wanted = messages.filter((message) => folders.length === 0 || folders.some((one) => message.startsWith(one)));
if (wanted.length > 0) console.log(wanted.join('\n'));
const failed = folders.length === 0 ? results.some(({ status }) => status !== 0) : wanted.length > 0;
process.exitCode = failed ? 1 : 0;
