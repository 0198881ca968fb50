import {
  type Check,
  finiteNumber,
  flag,
  guardOf,
  nullable,
  oneOf,
  optional,
  parsedLater,
  record,
  text,
  wholeNumber,
} from '../../channels/checks.ts';
import { type CoverageReport, coverageReportValidation } from './coverage-report.ts';
import {
  MAX_TEST_ARTIFACT_NAME_CHARS,
  MAX_TEST_ARTIFACTS,
  MAX_TEST_FRAME_CHARS,
  MAX_TEST_MESSAGE_CHARS,
  MAX_TEST_NAME_CHARS,
  MAX_TEST_NODE_ID_CHARS,
  MAX_TEST_NOTE_CHARS,
  MAX_TEST_OUTPUT_CHARS,
  MAX_TEST_RESULT_DEPTH,
  MAX_TEST_RESULT_NODES,
  MAX_TEST_STACK_FRAMES,
  TEST_WORKFLOW_CONTRACT_VERSION,
} from './limits.ts';
import { testArtifactId } from './playwright-options.ts';
import { TEST_RUN_OUTCOMES, TEST_STATUSES, type TestRunResult } from './results.ts';
import { testRunRef, testRunScope, testSourceLocation } from './runs.ts';
import { isReportList, reportItem, sealReportRecord, type StepwiseCheck } from './sealing.ts';

/** A member that the walk reads itself. */
const walked = parsedLater<unknown>();
const count = wholeNumber({ min: 0, max: MAX_TEST_RESULT_NODES });
const message = text({ max: MAX_TEST_MESSAGE_CHARS });

/** The checks of a result's records; when sealing, each record is sealed before it is read. */
function shapesFor(seal: boolean) {
  function sealed<T>(check: Check<T>, ...absent: string[]): Check<T> {
    if (!seal) return check;
    // A record that is read-only already can't take the hidden members, and has no need of them.
    return (value, field) =>
      sealReportRecord(value, Object.isFrozen(value) ? [] : absent) ? check(value, field) : `${field} can't be sealed`;
  }
  function items<T>(item: Check<T>, max: number): Check<T[]> {
    return (value, field) => {
      if (!isReportList(value, max, seal)) return `${field} must be a list of at most ${max}`;
      for (let index = 0; index < value.length; index += 1) {
        const fault = item(reportItem(value, index, seal), field);
        if (fault !== null) return fault;
      }
      return null;
    };
  }

  const location = sealed(testSourceLocation);
  const frame = record({ text: text({ max: MAX_TEST_FRAME_CHARS }), location: optional(location) });
  const artifact = record({
    id: testArtifactId,
    kind: oneOf('trace', 'image', 'text'),
    name: text({ min: 1, max: MAX_TEST_ARTIFACT_NAME_CHARS }),
  });
  const node = record({
    id: text({ min: 1, max: MAX_TEST_NODE_ID_CHARS }),
    kind: oneOf('suite', 'test'),
    name: text({ max: MAX_TEST_NAME_CHARS }),
    status: oneOf(...TEST_STATUSES),
    location: nullable(location),
    durationMs: nullable(finiteNumber({ min: 0 })),
    message: optional(message),
    output: optional(text({ max: MAX_TEST_OUTPUT_CHARS })),
    assertion: optional(sealed(record({ expected: message, actual: message }))),
    stack: optional(items(sealed(frame, 'location'), MAX_TEST_STACK_FRAMES)),
    flaky: optional(flag),
    children: walked,
  });
  const result = record({
    contractVersion: oneOf(TEST_WORKFLOW_CONTRACT_VERSION),
    ref: sealed(testRunRef),
    scope: sealed(testRunScope),
    outcome: oneOf(...TEST_RUN_OUTCOMES),
    exitCode: nullable(wholeNumber()),
    durationMs: finiteNumber({ min: 0 }),
    counts: sealed(record({ passed: count, failed: count, skipped: count, errored: count })),
    roots: walked,
    note: optional(text({ max: MAX_TEST_NOTE_CHARS })),
    artifacts: optional(items(sealed(artifact), MAX_TEST_ARTIFACTS)),
    coverage: optional(sealed(record({ report: walked, currentFiles: walked }))),
  });
  return {
    isNode: guardOf(sealed(node, 'message', 'output', 'assertion', 'stack', 'flaky')),
    isResult: guardOf(sealed(result, 'note', 'artifacts', 'coverage')),
  };
}

const SHAPES = { plain: shapesFor(false), sealing: shapesFor(true) };
const sealedResults = new WeakSet<object>();

function* nodesValidation(nodes: unknown, depth: number, ids: Set<string>, seal: boolean): StepwiseCheck {
  if (!isReportList(nodes, depth > MAX_TEST_RESULT_DEPTH ? 0 : MAX_TEST_RESULT_NODES, seal)) return false;
  const { isNode } = seal ? SHAPES.sealing : SHAPES.plain;
  for (let index = 0; index < nodes.length; index += 1) {
    const node = reportItem(nodes, index, seal);
    if (!isNode(node) || ids.has(node.id) || ids.add(node.id).size > MAX_TEST_RESULT_NODES) return false;
    yield;
    const isValid =
      node.kind === 'test'
        ? isReportList(node.children, 0, seal)
        : yield* nodesValidation(node.children, depth + 1, ids, seal);
    if (!isValid) return false;
  }
  return true;
}

function* coverageValidation(report: unknown, currentFiles: unknown, seal: boolean): StepwiseCheck {
  if (!(yield* coverageReportValidation(report, seal))) return false;
  const { length } = (report as CoverageReport).files;
  if (!isReportList(currentFiles, length, seal)) return false;
  let previous = -1;
  for (let index = 0; index < currentFiles.length; index += 1) {
    const file = reportItem(currentFiles, index, seal);
    if (typeof file !== 'number' || !Number.isInteger(file) || file <= previous || file >= length) return false;
    previous = file;
    yield;
  }
  return true;
}

/** Pauses after every node and every covered line. With `seal`, all that it has passed is read-only. */
export function* testRunResultValidation(value: unknown, seal = false): StepwiseCheck {
  const { isResult } = seal ? SHAPES.sealing : SHAPES.plain;
  if (!isResult(value) || !(yield* nodesValidation(value.roots, 1, new Set(), seal))) return false;
  const { coverage } = value;
  if (coverage && !(yield* coverageValidation(coverage.report, coverage.currentFiles, seal))) return false;
  if (seal) sealedResults.add(value);
  return true;
}

/** The value as a result, when a sealing walk has accepted it; else null. */
export function sealedTestRunResult(value: unknown): TestRunResult | null {
  return typeof value === 'object' && value !== null && sealedResults.has(value) ? (value as TestRunResult) : null;
}
