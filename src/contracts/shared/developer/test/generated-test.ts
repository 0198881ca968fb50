/** The test that an agent writes for lines that no test covers, and what the host found when it ran that test. */
import { validateAgentActionGraph } from '../../ai-tasks/graph.ts';
import {
  type Check,
  flag,
  guardOf,
  having,
  list,
  nullable,
  oneOf,
  record,
  text,
  wholeNumber,
} from '../../channels/checks.ts';
import { utf8Length } from '../../json/utf8.ts';
import { workspaceRelativePath } from '../workspace-relative-path.ts';
import { IDE_TESTING_LIMITS } from './limits.ts';
import { testRunnerId, type TestRunnerId } from './runs.ts';

export interface IdeGeneratedTest {
  readonly schema: 'ide.generated-test@1';
  readonly id: string;
  /** Of the subject that it was written for. */
  readonly revision: string;
  readonly testPath: string;
  readonly runner: TestRunnerId;
  readonly source: string;
  readonly selector: string;
  readonly target: { readonly path: string; readonly uncoveredLines: readonly number[] };
  readonly style: { readonly referencePath: string; readonly fixtureNames: readonly string[]; readonly naming: string };
}

const { bytes, generatedBytes, mutations, tests } = IDE_TESTING_LIMITS;
const words = (max: number): Check<string> => text({ min: 1, max });
/**
 * Limits characters and then UTF-8 bytes, since the two differ: 40,000 times "é" is below 65,536
 * characters but takes 80,000 bytes, and is refused.
 */
const testFile = having(text({ max: generatedBytes }), (source) => utf8Length(source) <= generatedBytes, 'is too long');
/**
 * An empty list passes, which evidence without newly covered lines needs; the target of a test
 * adds its own rule against it. A repeated line makes the set smaller than the list.
 */
const distinctLines = having(
  list(wholeNumber({ min: 1 }), tests),
  (lines) => new Set(lines).size === lines.length,
  'must be distinct lines',
);

/**
 * Each limit here holds for one member. Together they allow more than a record may take: 256
 * fixture names of 512 characters, at three bytes each, already come to 384 KiB.
 */
const generatedTest: Check<IdeGeneratedTest> = record({
  schema: oneOf('ide.generated-test@1'),
  id: words(128),
  revision: words(256),
  testPath: workspaceRelativePath,
  runner: testRunnerId,
  source: testFile,
  selector: words(1024),
  target: record({
    path: workspaceRelativePath,
    uncoveredLines: having(distinctLines, (lines) => lines.length > 0, 'must name a line'),
  }),
  style: record({ referencePath: workspaceRelativePath, fixtureNames: list(words(512), tests), naming: words(8192) }),
});

const hasTestForm = guardOf(generatedTest);

/**
 * The graph check gets the 256 KiB bound for the record as a whole and runs first; the members are
 * looked at only if it passes.
 */
export function isIdeGeneratedTest(value: unknown): value is IdeGeneratedTest {
  return validateAgentActionGraph(value, bytes) && hasTestForm(value);
}

export interface IdeGeneratedTestEvidence {
  readonly schema: 'ide.generated-test-evidence@1';
  readonly id: string;
  readonly accepted: boolean;
  readonly reason: string;
  readonly coveredLinesAdded: readonly number[];
  readonly mutationsCaught: number;
  readonly mutationsTotal: number;
  readonly revision: string;
  readonly testPath: string;
  /** The test file's text; null where it did not exist. */
  readonly before: string | null;
  /** Null for a test that was refused. */
  readonly after: string | null;
}

/**
 * The verdict must agree with the figures. An accepted test needs its new text, at least one added
 * line and at least one caught mutation: 1 of 4 caught will do, 0 of 4 will not. A refused one
 * must have a null `after`, though it may still report lines and mutations. In both cases `before`
 * may be null, and no more mutations can be caught than there were.
 */
const generatedTestEvidence: Check<IdeGeneratedTestEvidence> = having(
  record({
    schema: oneOf('ide.generated-test-evidence@1'),
    id: words(128),
    accepted: flag,
    reason: words(8192),
    coveredLinesAdded: distinctLines,
    mutationsCaught: wholeNumber({ min: 0, max: mutations }),
    mutationsTotal: wholeNumber({ min: 0, max: mutations }),
    revision: words(256),
    testPath: workspaceRelativePath,
    before: nullable(testFile),
    after: nullable(testFile),
  }),
  (value) =>
    value.mutationsCaught <= value.mutationsTotal &&
    (value.accepted
      ? value.after !== null && value.coveredLinesAdded.length > 0 && value.mutationsCaught > 0
      : value.after === null),
  'does not bear out its verdict',
);

const hasEvidenceForm = guardOf(generatedTestEvidence);

/**
 * Keeps the same order as the check of the test itself. The two file texts, at 64 KiB each, can
 * take up half of the bound.
 */
export function isIdeGeneratedTestEvidence(value: unknown): value is IdeGeneratedTestEvidence {
  return validateAgentActionGraph(value, bytes) && hasEvidenceForm(value);
}
