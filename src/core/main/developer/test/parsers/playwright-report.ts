/*
 * Turns Playwright's JSON report into a flat list of tests, with their attachments beside it. The
 * reader keeps the files of the scope, or all of them for a listing, and walks their nested
 * suites, carrying the titles down. Each spec gives one entry for each test under it, so the
 * entries of a spec share titles and location and differ by project. Errors that belong to no test
 * become a failure of the file.
 */
import path from 'node:path';
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { ArtifactCandidate, ReportedRun, ReportedTest, ReportMetadata } from './parse-task.ts';
import {
  type Fields,
  fieldsOf,
  fileFailure,
  locationAt,
  numberOf,
  plainText,
  projectPath,
  recordsOf,
  textOf,
} from './report-values.ts';

const STATUSES = new Map<unknown, TestStatus>([
  ['expected', 'passed'],
  ['flaky', 'passed'],
  ['unexpected', 'failed'],
  ['skipped', 'skipped'],
]);

const errorText = (error: Fields): string => textOf(error['stack']) || textOf(error['message']);

function outcomeOf(test: Fields): Omit<ReportedTest, 'titles' | 'location'> {
  // Retries come in order and the last one decides: duration, message and output are taken from it
  // alone.
  const last = recordsOf(test['results']).at(-1) ?? {};
  // An interrupted last attempt overrides the status of the test as a whole.
  const status = last['status'] === 'interrupted' ? 'errored' : (STATUSES.get(test['status']) ?? 'errored');
  const message = status === 'passed' ? '' : plainText(recordsOf(last['errors']).map(errorText).join('\n\n'));
  // `Expected: 3` directly followed by `Received: 4` gives 3 and 4. An expected value of several
  // lines does not match, and then only the message tells of it.
  const [, expected, actual] = /^Expected[^:\n]*: (.*)\nReceived[^:\n]*: +(.*)$/m.exec(message) ?? [];
  return {
    status,
    project: textOf(test['projectName']),
    durationMs: numberOf(last['duration']),
    message,
    output: [...recordsOf(last['stdout']), ...recordsOf(last['stderr'])].map(({ text }) => textOf(text)).join(''),
    assertion: expected === undefined || actual === undefined ? undefined : { expected, actual },
    flaky: test['status'] === 'flaky',
  };
}

export function readPlaywrightReport(text: string, task: ReportMetadata): ReportedRun {
  const report = fieldsOf(JSON.parse(text));
  if (!Array.isArray(report['suites'])) throw new Error('no suites');
  const base = textOf(fieldsOf(report['config'])['rootDir']) || task.moduleDir;
  const fileOf = ({ file }: Fields): string | null => projectPath(task.workspaceRoot, base, textOf(file));
  const tests: ReportedTest[] = [];
  const attachments: ArtifactCandidate[] = [];

  function visit(suite: Fields, above: readonly string[]): void {
    for (const spec of recordsOf(suite['specs'])) {
      const titles = [...above, textOf(spec['title'])];
      const location = locationAt(fileOf(spec), spec['line']);
      for (const test of recordsOf(spec['tests'])) {
        // A listing joins the titles into one, so `resultOf` makes no suites and the list stays
        // flat.
        tests.push({ ...outcomeOf(test), titles: task.listing ? [titles.join(' > ')] : titles, location });
        // Attachments are gathered from all the attempts, not just the last.
        for (const attached of recordsOf(test['results']).flatMap((result) => recordsOf(result['attachments']))) {
          const file = textOf(attached['path']);
          if (file !== '') attachments.push({ path: file, name: plainText(path.basename(file)) || 'attachment' });
        }
      }
    }
    // Empty titles are dropped, so an unnamed group adds no level. The file's own title never gets
    // in, because the walk starts with an empty list.
    for (const child of recordsOf(suite['suites'])) visit(child, [...above, textOf(child['title'])].filter(Boolean));
  }

  // The file filter also takes every other file whose path ends like the scope's.
  const files = recordsOf(report['suites']);
  const own = files.filter((file) => task.listing || fileOf(file) === task.scope.path);
  for (const file of own) visit(file, []);
  const errors = recordsOf(report['errors']).map(errorText);
  if (errors.length > 0) tests.push(fileFailure(task, errors.join('\n\n')));
  // If no test of the scope failed, the unexpected ones must come from the files left aside.
  const exitExplained = own.length < files.length && (numberOf(fieldsOf(report['stats'])['unexpected']) ?? 0) > 0;
  return { tests, attachments, exitExplained };
}
