/*
 * Runs table-driven checks of diagnose() and of the quoting and sanitizing helpers behind its
 * proposals. A row supplies a command, an exit code and sample output as plain strings, so no
 * command is executed; the hint is compared by its key, a variable and, in the first table, the
 * proposed command. The rows share no state, as the input is built afresh for each. The port table
 * is the longest, since a port may come from the output or from the command line.
 */
import { expect, it } from 'vitest';
import { quoteTerminalArgument, sanitizeTerminalCommandProposal, shellDialect } from '../proposals.ts';
import { diagnose } from './diagnose.ts';

// An undefined proposal is a result too: a script's missing cmake, port 70000 and a branch called
// -f are explained without one. Code 130 stands for Ctrl+C and gives no hint at all, although the
// output says ENOENT.
it.each([
  ['gti log', 127, 'zsh: command not found: gti', 'notFoundDidYouMean', 'git', 'git log'],
  ['gti', 127, 'fish: Unknown command: gti', 'notFoundDidYouMean', 'git', 'git'],
  ['./b.sh', 127, './b.sh: line 2: cmake: command not found', 'notFound', 'cmake', undefined],
  [
    'node a',
    1,
    'listen EADDRINUSE: address already in use :::3000\n  at x (node:net:1:21)',
    'portInUseWho',
    '3000',
    'lsof -i :3000',
  ],
  ['node a', 1, 'EADDRINUSE :70000', 'portInUse', undefined, undefined],
  ['git push', 128, 'git push --set-upstream origin -f', 'noUpstream', '-f', undefined],
  ['npm t', 254, 'npm error code ENOENT\npackage.json', 'npmNoPackageJson', undefined, undefined],
  ['gcc a.c', 1, 'a.c: No such file or directory\ncompilation terminated.', 'missingFile', undefined, undefined],
  ['node a', 1, "ENOENT: no such file or directory, open 'x y'", 'missingFileNamed', 'x y', undefined],
  ['node a', 130, 'ENOENT', undefined, undefined, undefined],
])('explains %s (%i): %s', (command, exitCode, output, key, name, proposed) => {
  // `known` yields the single name git, which is what gti is corrected to. `at(-1)` reads the last
  // variable, so a rule must put `suggestion` after `command` in `vars`.
  const hint = diagnose({ command, exitCode, output, platform: 'linux', shell: 'bash', known: ['git status'] });
  expect([hint?.key, Object.values(hint?.vars ?? {}).at(-1), hint?.proposal?.command]).toEqual([key, name, proposed]);
});

/**
 * Both numbers are decoys: 456 stands on a line above the message and 98 is an error number, so
 * the port has to come from the command.
 */
const PYTHON =
  '  File "/usr/lib/python3.11/socketserver.py", line 456, in __init__\nOSError: [Errno 98] Address already in use';
/**
 * The 555 stands in an indented stack frame, which is cut away before numbers are sought.
 */
const JAVA = `java.net.BindException: Address already in use
\tat java.base/sun.nio.ch.Net.bind(Net.java:555)`;

// The output beats the command: gunicorn was asked for 8001 but reports 8000, and 8000 is
// expected. Of a command line the last program counts, so 2026 from mkdir and 2027 from tee are
// passed over, and so is the number behind --workers.
it.each([
  ['python3 -m http.server 8123', PYTHON, '8123'],
  ['python3 -m http.server', PYTHON, undefined],
  ['python3 app.py --workers 16', PYTHON, undefined],
  ['PORT=3000 python3 app.py', PYTHON, '3000'],
  ['python3 app.py --listen 3000', PYTHON, '3000'],
  ['gunicorn app --workers 16 -b localhost:8001', "Connection in use: ('127.0.0.1', 8000)", '8000'],
  [
    'uvicorn a:b',
    "[Errno 98] error while attempting to bind on address ('127.0.0.1', 8002): address already in use",
    '8002',
  ],
  ['flask run', 'Address already in use\nPort 5000 is in use by another program.', '5000'],
  ['java -jar a.jar --server.port=8081', JAVA, '8081'],
  ['java -jar a.jar', 'Web server failed to start. Port 8080 was already in use.', '8080'],
  ['cargo run -- -p 9000', 'Error: Os { code: 98, kind: AddrInUse, message: "Address already in use" }', '9000'],
  ['cargo run', 'Error: Address already in use (os error 98)', undefined],
  ['go run .', '2026/12/29 10:11:12 listen tcp :8083: bind: address already in use\nexit status 1', '8083'],
  ['ruby a.rb', 'Address already in use - bind(2) for "127.0.0.1" port 4567 (Errno::EADDRINUSE)', '4567'],
  ['php -S localhost:8000', 'Failed to listen on localhost:8000 (reason: Address already in use)', '8000'],
  ['nginx', 'bind() to 0.0.0.0:8084 failed (98: Address already in use)', '8084'],
  ['nc -l 8085', 'nc: Address already in use', '8085'],
  ['npx vite', 'Error: Port 5173 is already in use', '5173'],
  ['python3 manage.py runserver 8086', 'Error: That port is already in use.', '8086'],
  ['perl a.pl', 'bind: Address already in use at a.pl line 12.', undefined],
  ['./a', 'a.c:123: bind: Address already in use', undefined],
  ['mkdir -p 2026 && python3 -m http.server "8087" | tee 2027', PYTHON, '8087'],
  ['mkdir -p 2026; python3 app.py', PYTHON, undefined],
  ['python3 -m http.server 8088; # not 8089', PYTHON, '8088'],
])('finds the port that is in use: %s', (command, output, port) => {
  const hint = diagnose({ command, exitCode: 1, output, platform: 'linux', shell: 'bash', known: [] });
  expect([hint?.key, hint?.vars?.['port']]).toEqual([port ? 'portInUseWho' : 'portInUse', port]);
});

// Undefined means that no quoting is offered: for cmd with a quote, for fish with a trailing
// backslash, for nu even with a plain word. PowerShell also takes the curly quote as a quote, so
// both are doubled.
it.each([
  ['bash', "a'b", `'a'"'"'b'`],
  ['pwsh.exe', "a'’b", "'a''’’b'"],
  ['cmd', "a'b", undefined],
  ['fish', 'a\\', undefined],
  ['nu', 'a', undefined],
])('quotes for %s: %s', (shell, value, text) => {
  expect(quoteTerminalArgument(value, shellDialect(shell))?.text).toBe(text);
});

it('believes nothing that a provider says of its command, and takes one line only', () => {
  const claimed = { version: 1, command: 'rm -r x', effect: 'inspect', risk: 'safe', quoting: 'posix-single-v1' };
  expect(sanitizeTerminalCommandProposal(claimed, 'provider')).toMatchObject({ effect: 'unknown', risk: 'careful' });
  // A line break would start a second command in a shell, hence the refusal of the whole proposal
  // rather than a cut to its first line.
  expect(sanitizeTerminalCommandProposal({ ...claimed, command: 'a\nb' }, 'provider')).toBeUndefined();
});
