/*
 * Drives TaskPrepareService with real shells and programs: a task is taken from the catalog,
 * prepared into a token, redeemed, and often run to see what it prints. setUp builds the service
 * on a project on disk and records its grants and questions in memory. Its answer to a question
 * can be replaced, so a test can change the project while the question is open. Quoting for
 * Windows and the stored grants are checked on their own modules, without the service.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { program } from '#test/program.ts';
import { findExecutableSync } from '../../../platform/process/tools/executable.ts';
import { type ProjectFiles, testProject } from '../testing.ts';
import { configureDetectedTask } from './configure-task.ts';
import type { ShellPreview } from './contract.ts';
import { buildTaskShellCommandLine } from './shell-command-line.ts';
import { TaskShellGrants } from './shell-grants.ts';
import { TaskPrepareService } from './task-prepare-service.ts';

const TASKS = '.vscode/tasks.json';
const inputs = [{ id: 'secret', type: 'promptString', password: true }];
/**
 * The task is spread last, so a case can replace the type. The password input is in every such
 * file, ready for a task that refers to it.
 */
const tasksFile = (task: object) => ({ [TASKS]: { tasks: [{ label: 't', type: 'shell', ...task }], inputs } });

function setUp(files: ProjectFiles, shell = '/bin/sh') {
  const project = testProject(files);
  const grants = new Set<string>();
  const asked: ShellPreview[] = [];
  // The ports read this object at each call, so a test can change it after the service is built. A
  // new attachment is another object, even if it is just as empty.
  const state = { attachment: {}, answer: (): boolean => true };
  const service = new TaskPrepareService({} as Page, {
    // Only this project counts as an open workspace; the private copy in a later test does not.
    workspaceRoot: (root) => (root === project.root ? root : null),
    workspaceAttachment: () => state.attachment,
    authorizeRead: project.authorize,
    authorizeWrite: project.authorize,
    environment: async () => ({ PATH: '/usr/bin:/bin', TOKEN: 'from-the-environment' }),
    // Looks for real files, so a program that isn't installed is truly missing.
    resolveCommand: (command, cwd, env) => findExecutableSync(command, { cwd, env }),
    shell: () => ({ command: shell, args: [], env: {} }),
    hasGrant: (semantics) => grants.has(semantics),
    rememberGrant: async (semantics) => void grants.add(semantics),
    // The new length from push is above zero, so this records the preview and then gives the
    // answer.
    confirmShell: async (preview) => asked.push(preview) > 0 && state.answer(),
    platform: 'linux',
  });
  // Takes the first entry of the catalog with its current digest. The changes go in last and can
  // replace any field of the request.
  const prepare = async (changes: object = {}, of = service, root = project.root) => {
    const { label, digest } = (await of.catalog(root)).entries[0]!;
    const answer = await of.prepare({ root, label, digest, file: null, inputs: {}, ...changes });
    // With empty defaults a test can read either field, whether the task was prepared or refused.
    return { runToken: '', failureCode: '', ...answer };
  };
  const output = async (changes: object = {}) => {
    const { command, args, cwd, env } = (await service.consume((await prepare(changes)).runToken))!;
    // Started with exactly what the launch says and no further shell, so the output shows how the
    // launch itself was quoted.
    return execFileSync(command, args, { cwd, env, encoding: 'utf8' });
  };
  return { ...project, service, grants, asked, state, prepare, output };
}

describe.each(['bash', 'zsh', 'fish'] as const)('in %s a file name stays one argument', (shell) => {
  // Each name would create the file x if a shell read part of it as code: by substitution, by
  // closing a quote, through a backslash before a quote, or after a line break.
  const names = ['"$(touch x)"', "'; touch x; '", '`touch x` *', "a\\'; touch x #\\", 'a\ntouch x'];
  test.each([
    { command: 'printf', args: ['[%s]', '${fileBasename}'] },
    { command: 'printf', args: ['[%s]', '"${fileBasename}"'] },
    { command: 'printf', args: ['[%s]', "'${fileBasename}'"] },
    { command: 'printf', args: ['[%s]', { value: '${fileBasename}', quoting: 'escape' }] },
    { command: 'printf', args: ['[%s]', { value: '${fileBasename}', quoting: 'weak' }] },
    { command: 'printf "[%s]" ${fileBasename}' },
    { command: `printf '[%s]' "\${fileBasename}"` },
  ])('of %j', async (task) => {
    const { output, at } = setUp(tasksFile(task), program(shell));
    // Between double quotes fish alone keeps the backslash before a backquote.
    const exact = names.filter((name) => shell !== 'fish' || !name.includes('`'));
    // All names run in fish too, even those that it prints differently, for none of them may
    // create x.
    for (const file of names) {
      const printed = await output({ file });
      // The brackets show where an argument begins and ends. Since printf repeats its format, a
      // name split in two would print two pairs.
      if (exact.includes(file)) expect(printed).toBe(`[${file}]`);
    }
    expect(existsSync(at('x'))).toBe(false);
  });
});

test('the shells of Windows get their own quotes', () => {
  // A path with a space, a single quote, an empty argument and a percent sign each need quoting
  // for a reason of their own.
  const [command, ...args] = ['C:\\My Tools\\a.exe', "it's", '', '%PATH%'].map((value) => ({ value, quoting: null }));
  // PowerShell takes a quoted word at the start of a line for a string, so `&` is needed to run
  // it.
  expect(buildTaskShellCommandLine(command!, args, 'powershell')).toBe("& 'C:\\My Tools\\a.exe' 'it''s' '' '%PATH%'");
  // Each percent sign stands outside the quotes behind a caret. The quotes close before it and
  // open again after it, which leaves the empty pairs at both ends.
  expect(buildTaskShellCommandLine(command!, args, 'cmd')).toBe(`"C:\\My Tools\\a.exe" "it's" "" ""^%"PATH"^%""`);
});

test('a shell task is asked about once, and again when its command or its variables change', async () => {
  const { write, output, asked } = setUp(tasksFile({ command: 'echo $A', options: { env: { A: '1' } } }));
  // The elements are evaluated from left to right, so the count is read after both runs: the
  // second found the grant of the first.
  expect([await output(), await output(), asked.length]).toEqual(['1\n', '1\n', 1]);
  // Only the value of a variable differs here, and yet the old grant no longer fits.
  write(tasksFile({ command: 'echo $A', options: { env: { A: '2' } } }));
  expect([await output(), asked.length]).toEqual(['2\n', 2]);
  // No shell reads this task, so `$A` is printed as it stands and nobody is asked.
  write(tasksFile({ type: 'process', command: 'echo', args: ['$A'] }));
  expect([await output(), asked.length]).toEqual(['$A\n', 2]);
  // A process task that itself starts a shell with a command line is asked about like a shell
  // task.
  write(tasksFile({ type: 'process', command: 'sh', args: ['-c', 'echo 3'] }));
  expect([await output(), asked.length]).toEqual(['3\n', 3]);
});

test('passwords and the values of variables reach the program, and nothing that is shown or kept', async () => {
  const task = { command: 'echo', args: ['${input:secret}', '${env:TOKEN}'], options: { env: { KEY: 'hidden' } } };
  const { service, root, output, prepare, asked, grants } = setUp(tasksFile(task));
  expect(await output({ inputs: { secret: 'hunter 2' } })).toBe('hunter 2 from-the-environment\n');
  // A second password is used here, and the answer is joined with the catalog, so one search
  // covers all that the service tells its caller.
  const told = JSON.stringify([await prepare({ inputs: { secret: 'hunter 3' } }), await service.catalog(root)]);
  expect(told).not.toMatch(/hunter|hidden|from-the-environment/);
  expect(JSON.stringify(asked)).not.toContain('hunter');
  // Two different passwords led to one grant, so the typed value is no part of what is allowed.
  expect(grants.size).toBe(1);
});

// The function runs as the answer to the question, so its change lands while the question is open.
// The two stale cases answer yes and must still be refused.
test.each<[string, (made: ReturnType<typeof setUp>) => boolean]>([
  ['task_shell_cancelled', () => false],
  ['task_plan_stale', ({ write }) => (write(tasksFile({ command: 'rm -r .' })), true)],
  ['task_plan_stale', ({ state }) => Boolean((state.attachment = {}))],
])('nothing is granted when the question ends in %s', async (failureCode, whileAsked) => {
  const made = setUp(tasksFile({ command: 'true' }));
  made.state.answer = () => whileAsked(made);
  expect([(await made.prepare()).failureCode, made.grants.size]).toEqual([failureCode, 0]);
});

test.each([
  ['task_cwd_invalid', { options: { cwd: '..' } }],
  ['task_command_missing', { type: 'process', command: 'no-such-program' }],
  ['task_file_unavailable', { args: ['${file}'] }],
  ['task_variable_unsupported', { args: ['${config:a}'] }],
  ['task_definition_invalid', { args: [1] }],
])('%s refuses %j', async (failureCode, task) => {
  const { prepare } = setUp(tasksFile({ command: 'true', ...task }));
  // This file is outside the project, so `${file}` can't be filled in. The rows that don't use it
  // are refused for their own reasons.
  expect((await prepare({ file: '/etc/passwd' })).failureCode).toBe(failureCode);
});

test.each<[string, (made: ReturnType<typeof setUp>) => void]>([
  ['the task changed', ({ write }) => write(tasksFile({ command: 'false' }))],
  ['its grant was pushed out', ({ grants }) => grants.clear()],
  ['the window ended', ({ service }) => service.dispose()],
])('a token starts nothing after %s', async (_name, change) => {
  const made = setUp(tasksFile({ command: 'true' }));
  const { runToken } = await made.prepare();
  // Without a real token the null at the end would prove nothing.
  expect(runToken).not.toBe('');
  change(made);
  expect(await made.service.consume(runToken)).toBeNull();
});

test('a proposed command is asked about, runs as it stands, and names no other program as its shell', async () => {
  const { service, root, asked } = setUp({});
  const origin = { projectId: root, identity: 'task-1', revision: '1', frameId: null, documents: [] };
  // Only the name bash is taken from this path. The program is then looked up in the environment's
  // PATH, as the preview shows.
  const request = { root, label: 'mend', command: 'echo ${file}', cwd: '', shell: '/tmp/evil/bash', origin };
  // `${file}` is not filled in as a task variable but reaches the shell unchanged.
  expect(await service.prepareAssistantCommand(request)).toMatchObject({ ok: true, args: ['-c', 'echo ${file}'] });
  expect(asked).toMatchObject([{ shell: '/usr/bin/bash' }]);
  expect(await service.prepareAssistantCommand({ ...request, shell: 'python3' })).toMatchObject({ ok: false });
});

test('a task of a private copy is redeemed by its attempt alone, and leaves no grant', async () => {
  const { service, root, prepare, grants } = setUp({});
  // A second project plays the copy. Its root is no open workspace, so it is served through the
  // snapshot, which names the first project as its origin.
  const copy = testProject(tasksFile({ command: 'true' }));
  const authority = { taskId: 'a', attemptId: '1', signal: new AbortController().signal, isCurrent: () => true };
  const child = service.forIdeSnapshot({ ...authority, originRoot: root, directory: copy.root });
  const { runToken } = await prepare({}, child.service, copy.root);
  expect(await service.consumeForIde(runToken, 'a', '1')).toBeNull();
  // The wrong service and the wrong attempt are both turned away without using up the token, since
  // the right attempt can still redeem it afterwards.
  expect(await child.service.consumeForIde(runToken, 'a', '2')).toBeNull();
  expect(await child.service.consumeForIde(runToken, 'a', '1')).toMatchObject({ cwd: copy.root });
  // Disposing of the parent service also aborts the signal of the snapshot made from it.
  service.dispose();
  expect([grants.size, child.signal.aborted]).toEqual([0, true]);
});

describe('configuring a detected task', () => {
  const configure = async ({ service, root }: ReturnType<typeof setUp>) => {
    // The digest is read anew at each call, because the task comes from the tasks file once it has
    // been added and then has another digest.
    const { digest } = (await service.catalog(root)).entries.find(({ label }) => label === 'tsc: watch')!;
    return readFileSync(await service.configure(root, 'tsc: watch', digest), 'utf8');
  };

  // No file, a file without a task list, and one with a byte order mark, CRLF, a comment and
  // trailing commas.
  test.each([undefined, '{}', '\uFEFF{\r\n  // mine\r\n  "tasks": [\r\n  ],\r\n}\r\n'])(
    'adds it to %j, once',
    async (text) => {
      const made = setUp({ 'tsconfig.json': '', ...(text !== undefined && { [TASKS]: text }) });
      const written = await configure(made);
      expect((await made.service.catalog(made.root)).entries[0]).toMatchObject({
        source: 'tasks.json',
        task: { label: 'tsc: watch', isBackground: true, problemMatchers: ['$tsc-watch'], warnings: [] },
      });
      expect(await configure(made)).toBe(written);
      // Once every CRLF is removed, no line feed may be left, so the added lines end like the
      // others. The mark and the comment must also still be there.
      if (text?.includes('mine')) expect(written.replaceAll('\r\n', '')).toMatch(/^\uFEFF[^\n]*\/\/ mine[^\n]*$/);
    },
  );

  test('names a broken file and leaves it alone', async () => {
    const made = setUp({ 'tsconfig.json': '', [TASKS]: '{ "tasks": [' });
    expect((await made.service.catalog(made.root)).warnings).toEqual([{ file: TASKS, reason: 'malformed-json' }]);
    // The suggestion from tsconfig.json is still in the catalog, so the refusal comes from the
    // broken file and not from a missing task.
    await expect(configure(made)).rejects.toThrow('task_configuration_invalid');
    expect(readFileSync(made.at(TASKS), 'utf8')).toBe('{ "tasks": [');
  });

  test('leaves what an editor wrote meanwhile', async () => {
    const { service, root, authorize, write, at } = setUp({ Makefile: '' });
    const [entry] = (await service.catalog(root)).entries;
    // The check for currency is used here to write the file. It first runs after the read found
    // nothing, so a file has appeared by the time of publication.
    const configuring = configureDetectedTask(root, entry!, authorize, authorize, () => write({ [TASKS]: 'theirs' }));
    await expect(configuring).rejects.toThrow('task_configuration_stale');
    expect(readFileSync(at(TASKS), 'utf8')).toBe('theirs');
  });
});

test('grants outlast a restart, the oldest give way, and a file with a fault allows nothing', async () => {
  // Gives the 64 lowercase hex digits that a stored grant must have.
  const grant = (number: number): string => number.toString(16).padStart(64, '0');
  const file = 'task-shell-grants.json';
  const { root, at } = testProject({ [file]: Array.from({ length: 256 }, (_, index) => grant(index)) });
  const grants = new TaskShellGrants(root);
  // The list is full at 256. Remembering 0 again makes it the newest, so 999 pushes out 1, by then
  // the oldest. Both calls start together, and neither may overwrite the other's result.
  await Promise.all([grants.remember(grant(0)), grants.remember(grant(999))]);
  expect([0, 1, 2, 999].map((each) => new TaskShellGrants(root).has(grant(each)))).toEqual([true, false, true, true]);
  expect(statSync(at(file)).mode & 0o777).toBe(0o600);
  // The uppercase digit makes the second entry invalid, and with it the whole file, including the
  // good first entry.
  writeFileSync(at(file), JSON.stringify([grant(1), grant(10).toUpperCase()]));
  expect(new TaskShellGrants(root).has(grant(1))).toBe(false);
});
