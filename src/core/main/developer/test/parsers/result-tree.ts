/** Makes the result's bounded tree of the tests that a reader found. */
import { hash } from 'node:crypto';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  MAX_TEST_FRAME_CHARS,
  MAX_TEST_MESSAGE_CHARS,
  MAX_TEST_NAME_CHARS,
  MAX_TEST_OUTPUT_CHARS,
  MAX_TEST_RESULT_DEPTH,
  MAX_TEST_RESULT_NODES,
  MAX_TEST_STACK_FRAMES,
  TEST_WORKFLOW_CONTRACT_VERSION,
} from '#contracts/shared/developer/test/limits.ts';
import type {
  TestResultNode,
  TestRunResult,
  TestStackFrame,
  TestStatus,
} from '#contracts/shared/developer/test/results.ts';
import type { ReportedRun, ReportedTest, ReportMetadata } from './parse-task.ts';
import { fileFailure, locationAt, plainText, projectPath } from './report-values.ts';

/**
 * Lifts the read-only marks, since status and children change while the tree is built.
 */
interface Suite extends TestResultNode {
  status: TestStatus;
  readonly children: TestResultNode[];
}

/** A suite has the gravest status of its tests. */
const GRAVITY: Readonly<Record<TestStatus, number>> = { skipped: 0, passed: 1, errored: 2, failed: 3 };

/** Each finds a path and a line. */
const FRAME_FORMS = [
  /^at (?:[^(]* \(|async )?(.+?):(\d+):\d+\)?$/,
  /^at .* in (.+):line (\d+)$/,
  /^File "(.+)", line (\d+)/,
  /^((?:[A-Za-z]:)?[^:]+\.(?:py|go|php)):(\d+)(?:[: ]|$)/,
];

/**
 * Control characters go first, so that a cut can't leave half an escape sequence.
 */
const cut = (text: string, max: number): string => plainText(text).trimEnd().slice(0, max);

/**
 * Null means that the line is no frame. A line that starts with `at ` is one even when no path can
 * be read from it, and then has text alone.
 */
function frameOf(text: string, { workspaceRoot, moduleDir, scope, ref }: ReportMetadata): TestStackFrame | null {
  const match = FRAME_FORMS.values()
    .map((form) => form.exec(text))
    .find(Boolean);
  if (!match) return text.startsWith('at ') ? { text } : null;
  let [, file = ''] = match;
  // A malformed file URL makes the conversion throw; the frame then stays without a location.
  try {
    if (file.startsWith('file://')) file = fileURLToPath(file);
  } catch {
    return { text };
  }
  // A failed Go test names its file without a folder; the compiler begins at the module.
  const base = ref.runner === 'go-test' && !file.includes('/') ? path.posix.dirname(scope.path) : moduleDir;
  // `node:internal/x` and `<anonymous>` are no files. Two characters are asked for before the
  // colon, so that a drive such as `C:` still counts as a path.
  const isFile = !/^(?:\w{2,}:|<)/.test(file);
  const location = isFile ? locationAt(projectPath(workspaceRoot, base, file), Number(match[2])) : null;
  return { text, ...(location && { location }) };
}

function failureOf(text: string, task: ReportMetadata): Pick<TestResultNode, 'message' | 'stack'> {
  const stack: TestStackFrame[] = [];
  const lines: string[] = [];
  for (const line of cut(text, MAX_TEST_OUTPUT_CHARS).split('\n')) {
    const trimmed = line.trim().slice(0, MAX_TEST_FRAME_CHARS);
    // Once the stack is full, further frames are no longer recognised and stay in the message,
    // within its limit.
    const frame = stack.length < MAX_TEST_STACK_FRAMES ? frameOf(trimmed, task) : null;
    if (frame) stack.push(frame);
    // Only `at ` lines leave the message. A Go line such as `x_test.go:12: got 1` is both a frame
    // and the failure's text, so it goes to both.
    if (!frame || !trimmed.startsWith('at ')) lines.push(line);
  }
  const message = lines.join('\n').trim().slice(0, MAX_TEST_MESSAGE_CHARS);
  return { ...(message && { message }), ...(stack.length > 0 && { stack }) };
}

function nodeOf(id: string, name: string, test: ReportedTest, task: ReportMetadata): TestResultNode {
  const { status, location, assertion, project, message } = test;
  const output = cut(test.output ?? '', MAX_TEST_OUTPUT_CHARS);
  // Empty texts are left out of the node rather than stored as empty fields.
  return {
    id,
    kind: 'test',
    name: cut(project ? `[${project}] ${name}` : name, MAX_TEST_NAME_CHARS),
    status,
    location,
    durationMs: test.durationMs ?? null,
    ...(message && failureOf(message, task)),
    ...(output && { output }),
    ...(assertion && {
      assertion: {
        expected: cut(assertion.expected, MAX_TEST_MESSAGE_CHARS),
        actual: cut(assertion.actual, MAX_TEST_MESSAGE_CHARS),
      },
    }),
    ...(test.flaky && { flaky: true }),
    children: [],
  };
}

/**
 * Adds a failure when the runner exited with a nonzero code that no test accounts for. Otherwise
 * the tree would show nothing but passed and skipped tests for a run that failed.
 */
function withUnexplainedExit(
  { tests, runnerText, exitExplained }: ReportedRun,
  task: ReportMetadata,
): readonly ReportedTest[] {
  const { exitCode, ref, outputTail } = task;
  if (!exitCode || exitExplained || tests.some(({ status }) => status === 'failed' || status === 'errored'))
    return tests;
  // The end of the output is kept, and only half the limit's worth: `failureOf` later cuts the
  // message from its start, so a longer text would lose its last lines.
  const text = plainText(runnerText || outputTail)
    .trim()
    .slice(-MAX_TEST_MESSAGE_CHARS / 2);
  return [...tests, fileFailure(task, `${ref.runner} exited with code ${exitCode}\n\n${text}`)];
}

/**
 * Sorts the flat list into suites by title. Each test walks down its titles, creating the suites
 * that are missing and raising the status of those it passes, and is then hung under the last one.
 */
export function resultOf(run: ReportedRun, task: ReportMetadata): TestRunResult {
  const roots: TestResultNode[] = [];
  const counts = { passed: 0, failed: 0, skipped: 0, errored: 0 };
  const suites = new Map<string, Suite>();
  const occurrences = new Map<string, number>();
  const tests = withUnexplainedExit(run, task);

  for (const test of tests) {
    // A listing spans many files, so each test brings its own path; otherwise all belong to the
    // scope's file.
    const file = task.listing ? test.location?.path : task.scope.path;
    // The last level is the test's. With a limit of 4, the titles a to f give the suites a, b and
    // c and a test named `d > e > f`.
    const depth = Math.min(test.titles.length, MAX_TEST_RESULT_DEPTH) - 1;
    let siblings = roots;
    for (const [level, title] of test.titles.slice(0, depth).entries()) {
      // The key holds the whole title path, so suites of the same name under different parents
      // stay apart. The id is its hash, which stays the same from run to run.
      const key = JSON.stringify([file, test.titles.slice(0, level + 1)]);
      let suite = suites.get(key);
      if (!suite) {
        const name = cut(title, MAX_TEST_NAME_CHARS);
        suite = {
          id: hash('sha256', key),
          kind: 'suite',
          name,
          status: 'skipped',
          location: null,
          durationMs: null,
          children: [],
        };
        suites.set(key, suite);
        siblings.push(suite);
      }
      if (GRAVITY[test.status] > GRAVITY[suite.status]) suite.status = test.status;
      siblings = suite.children;
    }
    const key = JSON.stringify([file, test.titles, test.project ?? '']);
    // Tests with equal file, titles and project are told apart by a running number, 0 for the
    // first, so their ids depend on the report's order.
    const occurrence = occurrences.get(key) ?? 0;
    occurrences.set(key, occurrence + 1);
    siblings.push(nodeOf(hash('sha256', key + occurrence), test.titles.slice(depth).join(' > '), test, task));
    counts[test.status] += 1;
    // Suites count as nodes too. A run over the limit is refused whole, not shortened, and
    // `parseTestReport` then answers `{ ok: false }`.
    if (tests.length + suites.size > MAX_TEST_RESULT_NODES) throw new Error('too many tests');
  }
  const { ref, scope, exitCode, durationMs } = task;
  // The outcome is `completed` even when tests failed; failures show in the counts and the tree.
  return {
    contractVersion: TEST_WORKFLOW_CONTRACT_VERSION,
    ref,
    scope,
    outcome: 'completed',
    exitCode,
    durationMs,
    counts,
    roots,
  };
}
