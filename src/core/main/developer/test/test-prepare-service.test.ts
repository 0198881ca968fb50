/*
 * Drives TestPrepareService through its whole life without starting a test runner. startService
 * builds a service over temporary folders with faked ports, and the tests change its world object
 * to move the clock, reopen the folder or alter a tool's answer. A test prepares a token, redeems
 * it, tells the exit itself and writes the report file that a runner would have left. Completing
 * the token then parses that file in a real worker thread, so limits, broken input and cleanup are
 * tested end to end.
 */
import { mkdirSync, readdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MAX_TEST_REPORT_BYTES } from '#contracts/shared/developer/test/limits.ts';
import type { TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { bundled } from '#test/bundled.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { MAX_PREPARED_TESTS, PREPARED_TEST_TTL_MS } from './limits.ts';
import { TestPrepareService } from './test-prepare-service.ts';

const EXITED = { exitCode: 0, durationMs: 5, outcome: 'exited' } as const;
/**
 * Without its last 12 characters, which are exactly "</testsuite>", this becomes the cut report
 * further down.
 */
const PASSED = '<testsuite><testcase classname="test_a" name="test_x"/></testsuite>';

/** A service whose runners never start: the test writes their reports. */
function startService() {
  // Two folders, so that a listing of reports shows only what the service has made there.
  const root = temporaryFolder();
  const reports = temporaryFolder();
  writeFiles(root, { 'test_a.py': '', 'pom.xml': '', mvnw: '', 'ATest.java': '', 'a.csproj': '', 'ATests.cs': '' });
  // The ports read this object at every call, so a test can change it midway. The clock stands a
  // second behind real time, which makes files written during a test newer than the service's now.
  const world = { now: Date.now() - 1000, attachment: {}, answer: { code: 0, stdout: '9.1.1\n', stderr: '' } };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const worker = () => new Worker(bundled(new URL('parsers/test-report-parser.worker.ts', import.meta.url)));
  const service = new TestPrepareService({
    workspaceRoot: (requested) => requested,
    workspaceAttachment: () => world.attachment,
    authorizeWithin: (target) => target,
    exec: async () => world.answer,
    toolchains: async () => ({
      generation: 1,
      bindingRef: (language) => ({ workspaceId: 'w', generation: 1, language, bindingId: 'b' }),
    }),
    resolveBinding: async () => ({ executablePath: '/tool' }),
    environment: async () => ({}),
    reportRoot: () => reports,
    createReportWorker: worker,
    createCoverageWorker: worker,
    now: () => world.now,
  });
  // The mock of console.warn goes only after the disposal, whether that succeeds or fails, so
  // warnings from the cleanup stay quiet too.
  onTestFinished(() => service.dispose().finally(() => warn.mockRestore()));
  // rest comes last in the request and can replace the runner or the revision. A refusal is thrown
  // with its failure code, so tests can match it with rejects.toThrow.
  async function prepare(path = 'test_a.py', rest: Partial<TestPrepareRequest> = {}) {
    const scope = { kind: 'file', path, selector: null } as const;
    const answer = await service.prepare({
      workspaceRoot: root,
      runGeneration: 1,
      revision: 'editor:1',
      runner: 'pytest',
      scope,
      candidates: [],
      ...rest,
    });
    if (!answer.ok) throw new Error(answer.failureCode);
    return answer.testToken;
  }
  // Leaves a test redeemed and its process ended, but not yet reported. For pytest the last
  // argument is the report path itself, so a test writes there before it completes the token.
  async function ended(...asked: Parameters<typeof prepare>) {
    const token = await prepare(...asked);
    const { args, observer } = (await service.consume(token))!;
    observer.onExit(0);
    return { token, args, last: args.at(-1)! };
  }
  return { root, reports, world, service, prepare, ended };
}

test('a full table gives up its oldest idle test, never a running one; idle tokens expire', async () => {
  const { service, world, reports, prepare, ended } = startService();
  const [expired, oldest] = [await prepare(), await ended()];
  // Moves the clock by exactly the lifetime, at which point a token already counts as expired.
  world.now += PREPARED_TEST_TTL_MS;
  expect(await service.consume(expired)).toBeNull();
  const idle = await prepare();
  // Fills the table with redeemed tests. With a limit of 4, oldest and three more make 4, so the
  // last of them needs the place of idle. After that nothing idle is left to give up, and the next
  // prepare is refused.
  for (let count = 1; count < MAX_PREPARED_TESTS; count += 1) await ended();
  expect(await service.consume(idle)).toBeNull();
  await expect(prepare()).rejects.toThrow('test_capacity_reached');
  expect(readdirSync(reports)).toHaveLength(MAX_PREPARED_TESTS);
  // The oldest run is past the lifetime by now and still gets its result: expiry concerns
  // redemption only.
  writeFileSync(oldest.last, PASSED);
  expect((await service.complete(oldest.token, EXITED)).counts.passed).toBe(1);
});

test('a report needs a redeemed token, keeps the exit code of the process, and is made once', async () => {
  const { service, prepare, ended } = startService();
  await expect(prepare('test_a.py', { revision: 'disk:00' })).rejects.toThrow('test_document_stale');
  const idle = await prepare();
  await expect(service.complete(idle, EXITED)).rejects.toThrow('was not consumed');
  // A failed start may be reported without a redemption, and it uses the token up.
  expect((await service.complete(idle, { ...EXITED, outcome: 'start-failed' })).outcome).toBe('start-failed');
  expect(await service.consume(idle)).toBeNull();
  const { token, last } = await ended();
  writeFileSync(last, PASSED);
  // The observer heard exit code 0 while the completion claims 9, and the 0 counts.
  const result = await service.complete(token, { ...EXITED, exitCode: 9 });
  expect(result).toMatchObject({ outcome: 'completed', exitCode: 0 });
  // The same object comes back, so the later word "cancelled" changes nothing.
  expect(await service.complete(token, { ...EXITED, outcome: 'cancelled' })).toBe(result);
});

test('a closed folder loses its reports and its tokens, also when it is opened again', async () => {
  const { service, world, reports, prepare, ended } = startService();
  const [idle, run] = [await prepare(), await ended()];
  writeFileSync(run.last, PASSED);
  // A new object for the same path stands for a folder closed and opened again, because
  // attachments are compared by identity.
  world.attachment = {};
  expect(await service.consume(idle)).toBeNull();
  // An empty list keeps no root, so the folders of both tests are removed. The redeemed token can
  // still be completed, but its written report is gone.
  await service.retain([]);
  expect(readdirSync(reports)).toEqual([]);
  expect((await service.complete(run.token, EXITED)).outcome).toBe('parse-limited');
});

test.each([
  ['/tool timed out after 120000 ms', 'timed out'],
  ['spawn /tool ENOENT', 'ENOENT'],
  ['Process terminated by SIGSEGV', 'parse-limited'],
])('a tool’s run that ends with "%s" is no result of the tests, unless they ended it', async (fault, expected) => {
  const { service, root, world, prepare } = startService();
  const token = await prepare();
  // The replace drops the warning line only in front of "spawn", so that fault stands alone. The
  // other two follow "a warning" on a second line.
  world.answer = { code: -1, stdout: '', stderr: `a warning\n${fault}`.replace(/.*\n(?=spawn)/, '') };
  const run = service.runForIde(token, root, 'editor:1', new AbortController().signal);
  // Both ways of ending become one string, the outcome or the error's text, so one check serves
  // rejected and resolved runs.
  expect(await run.then(({ outcome }) => outcome, String)).toContain(expected);
  await expect(service.complete(token, EXITED)).rejects.toThrow('unknown');
});

// Each case writes one bad report. The oversized one is a good report that truncateSync lengthens
// with zero bytes up to MAX_TEST_REPORT_BYTES, and the link points to a good report outside the
// report folder.
test.for<[string, (file: string, root: string) => void]>([
  ['missing', () => {}],
  ['empty', (file) => writeFileSync(file, '')],
  ['cut', (file) => writeFileSync(file, PASSED.slice(0, -12))],
  ['of another kind', (file) => writeFileSync(file, '<html/>')],
  ['oversized', (file) => (writeFileSync(file, PASSED), truncateSync(file, MAX_TEST_REPORT_BYTES))],
  [
    'with an entity',
    (file) =>
      writeFileSync(file, `<!DOCTYPE t [<!ENTITY x SYSTEM "file:///etc/passwd">]>${PASSED.replace('test_x', '&x;')}`),
  ],
  ['a link', (file, root) => (writeFileSync(join(root, 'r.xml'), PASSED), symlinkSync(join(root, 'r.xml'), file))],
])('a report that is %s is not parsed, and the next one is', async ([, write]) => {
  const { service, root, ended } = startService();
  // Both are ready before either is completed, and then they are completed together. The good one
  // has to pass, which shows that a failed parse gives the parser slot back.
  const [bad, good] = [await ended(), await ended()];
  write(bad.last, root);
  writeFileSync(good.last, PASSED);
  const results = await Promise.all([bad, good].map(({ token }) => service.complete(token, EXITED)));
  expect(results.map(({ outcome }) => outcome)).toEqual(['parse-limited', 'completed']);
});

test('of Maven’s reports only those of this run count, and none from before it', async () => {
  const { service, root, ended } = startService();
  const folder = join(root, 'target/surefire-reports');
  mkdirSync(folder, { recursive: true });
  // Lies in the same folder but lacks the suffix of the run. Were it read, a passed test_x would
  // turn up beside the failed test.
  writeFileSync(join(folder, 'TEST-Old.xml'), PASSED);
  async function run(age: Date) {
    const { token, last } = await ended('ATest.java', { runner: 'junit-maven' });
    // The last argument has the form name=value, and its value marks the file names and class
    // names of this run.
    const suffix = last.split('=')[1]!;
    const file = join(folder, `TEST-ATest-${suffix}.xml`);
    writeFileSync(
      file,
      `<testsuite><testcase classname="ATest(${suffix})" name="adds"><failure message="no"/></testcase></testsuite>`,
    );
    // The age is set by hand: the current time belongs to the run, while Date(0) is 1970 and thus
    // long before its start.
    utimesSync(file, age, age);
    return await service.complete(token, EXITED);
  }
  // The suffix is gone again from the class name: "ATest(…)" is shown as "ATest".
  expect((await run(new Date())).roots).toMatchObject([
    { name: 'ATest', children: [{ name: 'adds', status: 'failed' }] },
  ]);
  expect((await run(new Date(0))).outcome).toBe('parse-limited');
});

test('.NET leaves TRX files in the report directory', async () => {
  const { service, root, ended } = startService();
  const { token, args } = await ended('ATests.cs', { runner: 'dotnet-test' });
  const error = `<Message>no</Message><StackTrace>at ATests.Adds() in ${root}/ATests.cs:line 7</StackTrace>`;
  // Any file name ending in .trx will do, as the whole results directory is searched. The text
  // starts with a byte order mark, which must not stop the parser.
  writeFiles(args[args.indexOf('--results-directory') + 1]!, {
    'a.trx': `\uFEFF<TestRun><Results><UnitTestResult testName="ATests.Adds" outcome="Failed" duration="00:01:01.5"><Output><ErrorInfo>${error}</ErrorInfo></Output></UnitTestResult></Results></TestRun>`,
  });
  // 00:01:01.5 is 61.5 seconds, hence 61 500 ms. The full path in the stack comes back relative to
  // the root.
  expect((await service.complete(token, EXITED)).roots).toMatchObject([
    { status: 'failed', durationMs: 61_500, message: 'no', stack: [{ location: { path: 'ATests.cs', line: 7 } }] },
  ]);
});
