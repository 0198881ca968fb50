/** JUnit's XML, in the dialects of pytest, Surefire, Gradle, PHPUnit and CTest; and .NET's TRX. */
import path from 'node:path';
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { ReportedRun, ReportedTest, ReportMetadata } from './parse-task.ts';
import { candidateLocator, fileFailure, locationAt, numberOf, plainText, projectPath } from './report-values.ts';
import { nodesNamed, parseReportXml, type XmlNode } from './xml-tree.ts';

const PYTEST_EXITS = { someFailed: 1, noneRan: 5 };
/** Of a project that measures at every run. An option would stop a pytest that lacks the plugin. */
const MISSED_THRESHOLD = /^(?:FAIL Required test coverage of|ERROR: Coverage failure:) /m;

const TRX_STATUSES = new Map<unknown, TestStatus>([
  ['Passed', 'passed'],
  ['Failed', 'failed'],
  ['NotExecuted', 'skipped'],
  ['Inconclusive', 'skipped'],
]);

function textsNamed(within: XmlNode, ...names: string[]): string {
  return names.flatMap((name) => nodesNamed(within, name).map(({ text }) => text)).join('\n');
}

/** XML has no escape character: pytest writes the colours of its messages, and of what tests print, with this in its place. */
function withoutColours(text: string): string {
  return text.replaceAll(/#x1B\[[\d;]*m/g, '');
}

function outcomeOf(test: XmlNode): Omit<ReportedTest, 'titles' | 'location'> {
  const child = (...names: string[]) => test.children.find(({ name }) => names.includes(name));
  const mark = child('failure') ?? child('error') ?? child('skipped');
  const summary = withoutColours(mark?.attributes['message'] ?? '');
  const details = withoutColours(mark?.text.trim() ?? '');
  const { status: ctestStatus, time } = test.attributes;
  let status: TestStatus = ctestStatus === 'disabled' ? 'skipped' : 'passed';
  if (mark) status = mark.name === 'failure' ? 'failed' : mark.name === 'error' ? 'errored' : 'skipped';
  // CTest writes a test whose program is missing as skipped.
  if (ctestStatus === 'notrun' && !summary.startsWith('SKIP_')) status = 'errored';
  return {
    status,
    durationMs: numberOf(Number(time) * 1000),
    message: details.split('\n', 1)[0]?.includes(summary) ? details : `${summary}\n\n${details}`,
    output: withoutColours(textsNamed(test, 'system-out', 'system-err')),
    flaky: child('flakyFailure', 'flakyError') !== undefined,
  };
}

/** pytest names a test's module by a path with dots, from a root of its own choice, and then its classes. */
function pytestClasses(classname: string, file: string): string[] {
  const module = file.replace(/\.py$/, '').split(/[/.]/);
  for (let start = 0; start < module.length; start += 1) {
    const prefix = `.${module.slice(start).join('.')}.`;
    const at = `.${classname}.`.indexOf(prefix);
    if (at >= 0)
      return `.${classname}.`
        .slice(at + prefix.length)
        .split('.')
        .filter(Boolean);
  }
  return [];
}

/** A file may hold helpers only, or leave itself out where a package is missing: a run of all files passes then. */
function isPytestExitExplained({ exitCode, scope, outputTail }: ReportMetadata): boolean {
  if (exitCode === PYTEST_EXITS.noneRan) return scope.kind === 'file';
  return exitCode === PYTEST_EXITS.someFailed && MISSED_THRESHOLD.test(plainText(outputTail));
}

export function readJUnitReports(texts: readonly string[], task: ReportMetadata): ReportedRun {
  const { scope, ref } = task;
  const locate = candidateLocator(task);
  const cases = texts.flatMap((text) => {
    const root = parseReportXml(text);
    if (!/^testsuites?$/.test(root.name)) throw new Error('no JUnit report');
    return nodesNamed(root, 'testcase');
  });
  const tests = cases.map((test): ReportedTest => {
    const { name = '', classname = '', file, line } = test.attributes;
    const outcome = outcomeOf(test);
    if (ref.runner === 'pytest') {
      if (classname === '' && outcome.status === 'errored') return fileFailure(task, outcome.message ?? '');
      const titles = [...pytestClasses(classname, scope.path), name];
      return {
        ...outcome,
        titles,
        location: locate([scope.path, ...titles].join('::').replace(/(::\w+)\[.*$/s, '$1')),
      };
    }
    // Surefire adds the run's own suffix to each class.
    const suite = classname.replace(`(vorn-${ref.runId})`, '');
    const location = file
      ? locationAt(projectPath(task.workspaceRoot, task.moduleDir, file), Number(line))
      : locate(name.replace(/\(.*$/s, ''));
    return { ...outcome, titles: suite === '' || suite === name ? [name] : [suite, name], location };
  });
  return { tests, exitExplained: ref.runner === 'pytest' && isPytestExitExplained(task) };
}

export function readTrxReports(texts: readonly string[], task: ReportMetadata): ReportedRun {
  const locate = candidateLocator(task);
  const tests = texts.flatMap((text) => {
    const root = parseReportXml(text);
    if (root.name !== 'TestRun') throw new Error('no TRX report');
    return nodesNamed(root, 'UnitTestResult').map((result): ReportedTest => {
      const { testName = '', outcome, duration = '' } = result.attributes;
      const seconds = duration.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
      const method = path.posix.extname(`_.${testName.replace(/\(.*$/s, '')}`).slice(1);
      return {
        titles: [testName],
        status: TRX_STATUSES.get(outcome) ?? 'errored',
        location: locate(method),
        durationMs: numberOf(seconds * 1000),
        message: textsNamed(result, 'Message', 'StackTrace'),
        output: textsNamed(result, 'StdOut', 'StdErr'),
      };
    });
  });
  return { tests };
}
