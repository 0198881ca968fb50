// Type-checks every runtime against its own configuration, all at once. With folders, only what lies there counts.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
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

const check = (project) =>
  new Promise((resolve) => {
    // One checker each: the projects run side by side, and every further checker works out the same types again.
    const switches = ['-p', project, '--pretty', 'false', '--checkers', '1'];
    const compiler = spawn(process.execPath, ['node_modules/typescript/bin/tsc', ...switches], { cwd: root });
    let output = '';
    compiler.stdout.on('data', (text) => (output += text));
    compiler.stderr.on('data', (text) => (output += text));
    compiler.on('close', (status) => resolve({ status, output }));
  });

const results = await Promise.all(projects.map(check));
const folders = process.argv.slice(2);
// A message goes on in indented lines.
const messages = [...new Set(results.flatMap(({ output }) => output.trim().split(/\n(?=\S)/)))].filter(Boolean);
const wanted = messages.filter((message) => folders.length === 0 || folders.some((one) => message.startsWith(one)));
if (wanted.length > 0) console.log(wanted.join('\n'));
const failed = folders.length === 0 ? results.some(({ status }) => status !== 0) : wanted.length > 0;
process.exitCode = failed ? 1 : 0;
