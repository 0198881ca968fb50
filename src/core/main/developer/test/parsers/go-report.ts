/** The events of `go test -json`, as they come through a terminal: with the compiler's plain text among them. */
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { ReportedRun, ReportedTest, ReportMetadata } from './parse-task.ts';
import { candidateLocator, type Fields, fieldsOf, numberOf, plainText, textOf } from './report-values.ts';

interface GoTest {
  /** A test that began and never ended took the process with it. */
  status: TestStatus;
  seconds?: number | undefined;
  output: string;
}

const ENDS = new Map<unknown, TestStatus>([
  ['pass', 'passed'],
  ['fail', 'failed'],
  ['skip', 'skipped'],
]);
/**
 * Go prints these lines around a test's own output. With them left out, a test that wrote nothing
 * keeps an empty output, which the check on silent parents below relies on.
 */
const FRAMING = /^\s*(?:=== (?:RUN|PAUSE|CONT|NAME)|--- (?:PASS|FAIL|SKIP):)/;

/**
 * Null marks a line that is no event: plain text, JSON broken off midway, or an object without a
 * text `Action`.
 */
function eventOf(line: string): Fields | null {
  try {
    const event = line.startsWith('{') ? fieldsOf(JSON.parse(line)) : {};
    return typeof event['Action'] === 'string' ? event : null;
  } catch {
    return null;
  }
}

export function readGoReport(text: string, task: ReportMetadata): ReportedRun {
  const byName = new Map<string, GoTest>();
  let runnerText = '';
  let hasEnded = false;
  for (const line of plainText(text).split('\n')) {
    const event = eventOf(line);
    const name = textOf(event?.['Test']);
    // Splitting took the line feed from plain text, so it is put back; an event's `Output` is
    // taken as it stands.
    const output = event ? textOf(event['Output']) : `${line}\n`;
    const end = ENDS.get(event?.['Action']);
    if (name === '') {
      runnerText += output;
      hasEnded ||= end !== undefined;
      continue;
    }
    const test = byName.get(name) ?? { status: 'errored', output: '' };
    byName.set(name, test);
    if (!FRAMING.test(output)) test.output += output;
    if (end) Object.assign(test, { status: end, seconds: numberOf(event?.['Elapsed']) });
  }
  // With a nonzero exit code the closing package event may be absent, as after a crash. With 0 or
  // null nothing else tells of a failure, so a missing end must not pass for a full report.
  if (!hasEnded && !task.exitCode) throw new Error('the report is cut');

  const parents = new Set<string>();
  const parentsOfFailures = new Set<string>();
  for (const [name, { status }] of byName) {
    // For `TestA/b/c` the parents are `TestA` and `TestA/b`.
    for (const slash of name.matchAll(/\//g)) {
      parents.add(name.slice(0, slash.index));
      if (status === 'failed' || status === 'errored') parentsOfFailures.add(name.slice(0, slash.index));
    }
  }
  const locate = candidateLocator(task);
  const tests: ReportedTest[] = [];
  for (const [name, { status, seconds, output }] of byName) {
    const titles = name.split('/');
    const hasFailed = status === 'failed' || status === 'errored';
    if (parents.has(name)) {
      // It is the suite of its subtests, and a test besides only when it has a failure of its own to tell.
      if (!hasFailed || (parentsOfFailures.has(name) && output.trim() === '')) continue;
      // A failed `TestA` with output of its own becomes `TestA` > `TestA`, a test inside the suite
      // that its subtests share.
      titles.push(titles.at(-1) ?? '');
    }
    // A failed test that printed nothing gets the runner's text as its message. Go counts in
    // seconds, so 0.25 becomes 250 ms.
    tests.push({
      titles,
      status,
      location: locate(titles[0] ?? ''),
      durationMs: seconds === undefined ? undefined : seconds * 1000,
      ...(hasFailed ? { message: output.trim() ? output : runnerText } : { output }),
    });
  }
  return { tests, runnerText };
}
