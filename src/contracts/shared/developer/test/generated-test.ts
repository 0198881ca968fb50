/** The test that an agent writes for lines that no test covers. */
import { type Check, guardOf, having, list, oneOf, record, text, wholeNumber } from '../../channels/checks.ts';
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

const { bytes, generatedBytes, tests } = IDE_TESTING_LIMITS;
const words = (max: number): Check<string> => text({ min: 1, max });

const generatedTest: Check<IdeGeneratedTest> = having(
  record({
    schema: oneOf('ide.generated-test@1'),
    id: words(128),
    revision: words(256),
    testPath: workspaceRelativePath,
    runner: testRunnerId,
    source: having(text({ max: generatedBytes }), (source) => utf8Length(source) <= generatedBytes, 'is too long'),
    selector: words(1024),
    target: record({
      path: workspaceRelativePath,
      uncoveredLines: having(
        list(wholeNumber({ min: 1 }), tests),
        (lines) => lines.length > 0 && new Set(lines).size === lines.length,
        'must be some distinct lines',
      ),
    }),
    style: record({ referencePath: workspaceRelativePath, fixtureNames: list(words(512), tests), naming: words(8192) }),
  }),
  (value) => utf8Length(JSON.stringify(value)) <= bytes,
  'is too large',
);

export const isIdeGeneratedTest = guardOf(generatedTest);
