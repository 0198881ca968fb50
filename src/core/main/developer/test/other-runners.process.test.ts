/*
 * Runs pytest, Go, CTest and PHPUnit on small projects, runs Go on a snapshot and imports coverage
 * reports. Most tests start a host with files, select a toolchain and compare results by test
 * name, location and counts. The Go snapshot test builds its own test service on the same host and
 * goes through createIdeTestSnapshotRunner. Line numbers in the checks refer to the sources
 * embedded here, so the two must change together.
 */
import { cpSync, existsSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { TEST_TOKEN_FIELD } from '#contracts/shared/debug/records.ts';
import { program } from '../../../../../test/program.ts';
import { composeTests } from '../../bootstrap/developer/compose-tests.ts';
import { createDeveloperWorkflowIpcComposition } from '../../bootstrap/developer/compose-developer-workflow.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createIdeTestSnapshotRunner } from './ide/snapshots.ts';
import { startTestingHost } from './testing/test-host.ts';
import { makeVenv } from './testing.ts';

describe('pytest', { timeout: 120_000 }, () => {
  const FILE = 'tests/test_a.py';
  async function startPytest() {
    for (const name of ['pytest', 'pytestCov', 'debugpy'] as const) program(name);
    // The settings of the project interfere on purpose: pytest.ini forces colours and coverage,
    // and .coveragerc demands 100 percent. The results must be the same as without them.
    const project = await startTestingHost({
      'calc.py': 'def add(a, b):\n    return a + b\n\ndef never():\n    return 0\n',
      [FILE]: `import pytest
from calc import add

class TestOuter:
    class TestInner:
        def test_c(self):
            total = add(1, 2)
            assert total == 3

@pytest.mark.parametrize('n', [1, 2])
def test_p(n):
    assert {'n': n} == {'n': 1}
`,
      'pytest.ini': '[pytest]\naddopts = --color=yes --cov=.\n',
      '-bad_test.py': 'import nothing_here\n',
      'test_optional.py': 'import pytest\npytest.importorskip("nothing_here")\ndef test_x(): pass\n',
      'test_helpers.py': 'def helper(): pass\n',
      '.coveragerc': '[report]\nfail_under = 100\n',
    });
    makeVenv(program('systemPython'), project.realFolder);
    // A virtual environment in the folder is not enough; until Python is selected, prepare finds
    // no runtime.
    await expect(project.prepare('pytest', FILE)).rejects.toThrow('test_runtime_missing');
    await project.select('python');
    return project;
  }

  test('runs classes and parameters with coverage; a bad import and an unknown test are errors', async () => {
    const { api, folder, at, run } = await startPytest();
    expect((await api.devTestDiscover(folder)).map(({ path }) => path)).toEqual([
      '-bad_test.py',
      'test_helpers.py',
      'test_optional.py',
      FILE,
    ]);
    const candidates = [
      { line: 6, selector: `${FILE}::TestOuter::TestInner::test_c` },
      { line: 11, selector: `${FILE}::test_p` },
    ];
    const one = await run('pytest', FILE, candidates[0]!.selector, { coverage: true });
    expect(one.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
    const all = await run('pytest', FILE, null, { coverage: true, candidates });
    // test_c passes and test_p runs twice: n = 1 passes and n = 2 fails.
    expect(all.counts).toEqual({ passed: 2, failed: 1, skipped: 0, errored: 0 });
    expect(all.tests['TestOuter > TestInner > test_c']?.location?.line).toBe(6);
    expect(all.tests['test_p[2]']).toMatchObject({
      location: { line: 11 },
      stack: [{ location: { path: FILE, line: 12 } }],
    });
    expect(all.tests['test_p[2]']?.message).toContain("  {'n': 2} != {'n': 1}\n");
    // The XML report of pytest writes an escape character in this form.
    expect(all.tests['test_p[2]']?.message).not.toContain('#x1B');
    expect(all.coverage?.report.files.find(({ path }) => path === 'calc.py')?.lines).toContainEqual({
      line: 5,
      hits: 0,
    });
    // The data file of the coverage tool must not be left in the project.
    expect(existsSync(at('.coverage'))).toBe(false);
    const plain = await run('pytest', FILE, candidates[0]!.selector);
    expect(plain.counts).toEqual(one.counts);
    const none = { passed: 0, failed: 0, skipped: 0, errored: 0 };
    // importorskip leaves the module before its test is defined, so the module itself counts as
    // the one skipped entry.
    expect((await run('pytest', 'test_optional.py')).counts).toEqual({ ...none, skipped: 1 });
    // A file without tests gives four zeros and no error, although pytest ends with a code other
    // than 0.
    expect((await run('pytest', 'test_helpers.py')).counts).toEqual(none);
    expect((await run('pytest', '-bad_test.py')).tests['-bad_test.py']?.message).toContain('nothing_here');
    // The selector names no existing test, so the message stands under the file.
    expect((await run('pytest', FILE, `${FILE}::test_gone`)).tests['test_a.py']?.message).toContain('not found');
  });

  test('the coverage question runs no file of the project', async () => {
    const { api, folder, at } = await startPytest();
    // Each of these modules would create the file ran when imported from the project. The names
    // are ones that a Python probe could load.
    for (const name of ['pytest_cov', 'importlib', 'sitecustomize'])
      writeFileSync(at(`${name}.py`), `open(${JSON.stringify(at('ran'))}, 'w')`);
    expect(await api.devTestCoverageFacts(folder, FILE, 'pytest')).toEqual({ available: true });
    expect(existsSync(at('ran'))).toBe(false);
  });

  test('debugs one test', async () => {
    const { debug } = await startPytest();
    const { stop, result } = await debug('pytest', FILE, `${FILE}::TestOuter::TestInner::test_c`, 8);
    expect(stop).toMatchObject({ line: 8, values: { total: '3' } });
    expect(result).toMatchObject({ exitCode: 0, counts: { passed: 1, errored: 0 } });
  });
});

describe('Go', { timeout: 180_000 }, () => {
  const FILE = 'svc/calc/calc_test.go';
  async function startGo() {
    program('go');
    // The module lies in svc and not at the root. TestAB in the neighbouring file fails and its
    // name begins with TestA, so it shows up if selection by name or file is too wide.
    const project = await startTestingHost({
      'svc/go.mod': '// The service.\nmodule example.com/svc\n\ngo 1.19\n',
      'svc/calc/calc.go': 'package calc\n\nfunc Add(a, b int) int {\n\treturn a + b\n}\n',
      [FILE]: `package calc
import "testing"
func TestA(t *testing.T) {
	t.Run("a b", func(t *testing.T) { t.Errorf("got %d", Add(1, 1)) })
	t.Run("fine", func(t *testing.T) {})
}
func TestПривет(t *testing.T) {}
func FuzzAdd(f *testing.F) {
	f.Add(1)
	f.Fuzz(func(t *testing.T, a int) { Add(a, a) })
}
func ExampleAdd() {
	println(Add(1, 1))
	// Output: 2
}
func ExampleAdd_unchecked() {}
`,
      'svc/calc/bench_test.go': 'package calc\nimport "testing"\nfunc BenchmarkAdd(b *testing.B) { Add(1, 1) }\n',
      'svc/calc/other_test.go': 'package calc\nimport "testing"\nfunc TestAB(t *testing.T) { t.Fatal() }\n',
      'svc/bad/bad_test.go': 'package bad\nimport "testing"\nfunc TestBad(t *testing.T) { missing() }\n',
    });
    await project.select('go');
    return project;
  }

  test('runs the tests of one file in a module below the root; a build failure is an error; nothing debugs it', async () => {
    const { run, prepare, start, launch, finish } = await startGo();
    const all = await run('go-test', FILE, null, { coverage: true });
    // Go turns the space in a subtest name into an underscore and runs the seed of a fuzz test as
    // seed#0. ExampleAdd_unchecked has no output comment, so it is compiled but not run.
    expect(Object.keys(all.tests)).toEqual([
      'TestA > a_b',
      'TestA > fine',
      'TestПривет',
      'FuzzAdd > seed#0',
      'ExampleAdd',
    ]);
    // The builtin println writes to standard error, so the example prints nothing where 2 is
    // wanted.
    expect(all.tests['ExampleAdd']).toMatchObject({ status: 'failed', message: expect.stringContaining('want:') });
    // The file holds a benchmark and no test, which gives a completed run with no entries.
    expect(await run('go-test', 'svc/calc/bench_test.go')).toMatchObject({ outcome: 'completed', roots: [] });
    expect(all.tests['TestA > a_b']).toMatchObject({
      status: 'failed',
      location: { line: 3 },
      stack: [{ location: { path: FILE, line: 4 } }],
    });
    // Go names files by module path, which has to be turned back into a path below svc.
    expect(all.coverage?.report.files.map(({ path }) => path)).toEqual(['svc/calc/calc.go']);
    expect((await run('go-test', 'svc/bad/bad_test.go')).tests['bad_test.go']?.message).toContain('undefined: missing');

    const token = await prepare('go-test', FILE, 'TestПривет');
    // Go tests cannot be debugged here. The refusal must not use up the token, because the next
    // step launches the same one.
    await expect(start({ [TEST_TOKEN_FIELD]: token })).rejects.toThrow('No managed debug adapter supports the go-test');
    expect((await finish(token, await (await launch(token)).exit())).counts).toMatchObject({ passed: 1, failed: 0 });
  });

  test('a snapshot runs with the toolchain of its origin, and leaves a receipt', async () => {
    const { host, page, folder, realFolder, reportFolders } = await startGo();
    // The second composition shares the host but registers no channels on it.
    const silent = { ...host, channels: { handle() {}, on() {} } };
    const snapshot = temporaryFolder();
    cpSync(realFolder, snapshot, { recursive: true });
    await host.contexts.run(page, async () => {
      const tests = composeTests(silent, createDeveloperWorkflowIpcComposition(silent)).testsFor(page);
      const context = {
        originRoot: folder,
        taskId: 't',
        attemptId: 'a',
        signal: new AbortController().signal,
        isCurrent: () => true,
      };
      const request = {
        scope: { kind: 'file', path: FILE, selector: null },
        runner: 'go-test',
        revision: 'r',
        coverage: false,
      } as const;
      const runOn = createIdeTestSnapshotRunner(tests);
      const { ref, counts } = await runOn(snapshot, request, context);
      // The passes are the subtest fine, TestПривет and the fuzz seed. The failures are a_b and
      // ExampleAdd.
      expect(counts).toMatchObject({ passed: 3, failed: 2 });
      // The context carries no verification, so the receipt holds null.
      expect(tests.ideRunReceipts.read(ref.runId)).toMatchObject({
        taskId: 't',
        snapshotRoot: snapshot,
        exitCode: 1,
        counts,
        verification: null,
      });
      // The authority no longer holds, so the workspace is not found and prepare fails before a
      // process starts.
      await expect(runOn(snapshot, request, { ...context, isCurrent: () => false })).rejects.toThrow(
        'ide_test_prepare_test_workspace_unavailable',
      );
      await tests.dispose();
    });
    expect(reportFolders()).toEqual([]);
  });
});

test('CTest runs a build’s list, where a missing program is an error', { timeout: 60_000 }, async () => {
  program('cmake');
  const { api, folder, run } = await startTestingHost({
    'build/CTestTestfile.cmake':
      'add_test(good "true")\nadd_test(bad "false")\nadd_test(gone "/no/such")\nadd_test([=[good (too)]=] "true")\n',
    'build/sub/CTestTestfile.cmake': '',
  });
  // The list in the folder sub is not offered as a file of its own.
  expect(await api.devTestDiscover(folder)).toEqual([{ path: 'build/CTestTestfile.cmake', runner: 'ctest' }]);
  // Both good tests pass and bad fails. The program of gone does not exist, which is an error and
  // not a failure.
  expect((await run('ctest', 'build/CTestTestfile.cmake')).counts).toEqual({
    passed: 2,
    failed: 1,
    skipped: 0,
    errored: 1,
  });
  // Each name must select exactly one test: good is the start of the other name, and the
  // parentheses have to be taken literally.
  for (const name of ['good', 'good (too)'])
    expect(Object.keys((await run('ctest', 'build/CTestTestfile.cmake', name)).tests)).toEqual([name]);
});

test('PHPUnit runs a file and one method', { timeout: 60_000 }, async () => {
  program('phpunit');
  const { select, run } = await startTestingHost({
    'tests/SumTest.php': `<?php
class SumTest extends PHPUnit\\Framework\\TestCase {
  function testGood() { $this->assertSame(1, 1); }
  function testGoodNot() { $this->assertSame(1, 2); }
}`,
  });
  await select('php');
  const { tests } = await run('phpunit', 'tests/SumTest.php');
  expect(tests['SumTest > testGoodNot']).toMatchObject({
    status: 'failed',
    location: { path: 'tests/SumTest.php', line: 4 },
  });
  // testGood is also the start of testGoodNot, which would fail, so zero failures show that the
  // whole name was matched.
  expect((await run('phpunit', 'tests/SumTest.php', 'testGood')).counts).toMatchObject({ passed: 1, failed: 0 });
});

test(
  'an imported report marks the files of its own package, and a bad one does not hinder the next',
  { timeout: 60_000 },
  async () => {
    // The report lists m.js under two spellings and also a file outside the project. The other
    // report stops before its end_of_record.
    const { api, folder, at } = await startTestingHost({
      'a/package.json': '{}',
      'a/m.js': '',
      'a/edited.js': '',
      'a/coverage/lcov.info': ['m.js', 'edited.js', '/etc/passwd', './m.js']
        .map((file) => `SF:${file}\nDA:2,1\nDA:1,0\nend_of_record\n`)
        .join(''),
      'cut.info': 'SF:m.js\nDA:1,1\n',
    });
    writeFileSync(at('binary.info'), Buffer.of(0xff));
    symlinkSync('/etc/passwd', at('link.info'));
    // The file is now newer than the report, so its coverage no longer counts as current.
    utimesSync(at('a/edited.js'), new Date(), new Date(Date.now() + 60_000));
    // One source path uses a backslash and must still match a/m.js.
    const imported = (path: string) =>
      api.devCoverageImport({ workspaceRoot: folder, path, format: 'lcov', sourcePaths: ['a\\m.js', 'a/edited.js'] });
    expect(await imported('cut.info')).toMatchObject({ message: 'The report could not be parsed' });
    expect(await imported('binary.info')).toMatchObject({ message: 'The report is not valid UTF-8' });
    // The link lies in the project but leads out of it, so it is refused before its content is
    // parsed.
    expect(await imported('link.info')).toMatchObject({ failureCode: 'coverage_not_authorized' });
    expect(await imported('none.info')).toMatchObject({ failureCode: 'coverage_report_unreadable' });
    // Both start together: the second is turned away as busy, and the first finishes undisturbed.
    const [first, second] = await Promise.all([imported('a/coverage/lcov.info'), imported('a/coverage/lcov.info')]);
    expect(second).toMatchObject({ failureCode: 'coverage_import_busy' });
    expect(first).toMatchObject({
      currentFiles: [0],
      report: {
        files: [
          {
            path: 'a/m.js',
            lines: [
              { line: 1, hits: 0 },
              { line: 2, hits: 2 },
            ],
          },
          { path: 'a/edited.js' },
        ],
      },
    });
  },
);
