/** What the text of one file says about its tests. Runs nothing, and never throws for a text. */
import { MAX_TEST_NAME_CHARS, MAX_TEST_SELECTOR_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { TestProjectFacts } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunnerId, TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { TestCandidate } from '#core/shared/developer/test/candidates.ts';
import { goCandidates } from '#core/shared/developer/test/go-candidates.ts';
import { javascriptTests } from '#core/shared/developer/test/javascript-tests.ts';
import {
  declaredJavaScriptTestRunners,
  namesPlaywright,
  selectJavaScriptTestRunner,
} from '#core/shared/developer/test/runner-choice.ts';
import {
  MAX_TEST_DISCOVERY_CANDIDATES,
  MAX_TEST_DISCOVERY_LINE_CHARS,
  MAX_TEST_DISCOVERY_LINES,
  MAX_TEST_DISCOVERY_SOURCE_BYTES,
} from '../../../model/developer/test/limits.ts';
import { extendedCandidates, pythonCandidates } from './line-candidates.ts';

/**
 * The first pattern that matches decides. Go files count only with the _test.go ending, so
 * a_test.go gives go and a.go gives null. The cmake and go patterns heed case, the others don't.
 */
const LANGUAGES = [
  ['java', /\.(?:java|kt)$/i],
  ['dotnet', /\.(?:cs|fs|csproj|fsproj|sln)$/i],
  ['php', /\.php$/i],
  ['cmake', /CTestTestfile\.cmake$/],
  ['python', /\.py$/i],
  ['go', /_test\.go$/],
  ['javascript', /\.(?:jsx?|[cm]js)$/i],
  ['typescript', /\.(?:tsx?|[cm]ts)$/i],
] as const;
/**
 * Languages that leave no choice of runner. Java, JavaScript and TypeScript are missing because
 * selectedRunner decides those from its input.
 */
const ONLY_RUNNERS = {
  python: 'pytest',
  go: 'go-test',
  dotnet: 'dotnet-test',
  php: 'phpunit',
  cmake: 'ctest',
} as const;

/**
 * Derived from the table, so a new row there widens this union too.
 */
export type TestLanguage = (typeof LANGUAGES)[number][0];

export interface TestDiscoveryInput {
  readonly path: string;
  readonly source: string;
  readonly revision: string;
  readonly language: TestLanguage;
  /** Decides between Maven and Gradle. */
  readonly runner: TestRunnerId | null;
  /** Null asks for the file only, which is then not scanned. */
  readonly cursorLine: number | null;
  /**
   * Left out, it counts as a project that declares neither Vitest nor Jest. A selected runner goes
   * before what the source imports.
   */
  readonly javascript?: TestProjectFacts & { readonly selected?: TestRunnerId | null };
}

export type TestScopeDiscovery =
  | {
      readonly kind: 'unavailable';
      readonly reason: 'invalid-document' | 'unsupported-file' | 'runner-unavailable';
      readonly selectableRunners: readonly [];
    }
  | {
      readonly kind: 'ready';
      readonly runner: TestRunnerId;
      readonly selectableRunners: readonly TestRunnerId[];
      readonly scope: TestRunScope;
      /**
       * With file, no cursor was given; with node, one test was found. With file-fallback a cursor
       * was given but the whole file is meant, and only then is fallbackReason not null.
       */
      readonly cursorResolution: 'file' | 'file-fallback' | 'node';
      readonly fallbackReason: 'source-limited' | 'not-found' | 'ambiguous' | null;
      /**
       * Also empty when the text was not scanned or was refused, so an empty list alone doesn't
       * say that the file has no tests.
       */
      readonly candidates: readonly TestCandidate[];
    };

export function languageOf(path: string): TestLanguage | null {
  return LANGUAGES.find(([, pattern]) => pattern.test(path))?.[0] ?? null;
}

/**
 * Settles document, language and runner before any scan, since each of them can make the answer
 * unavailable. After that every answer is ready: it starts from the scope of the whole file and is
 * narrowed to one test only if the cursor allows it.
 */
export function discoverTestScope(input: TestDiscoveryInput): TestScopeDiscovery {
  const { path, cursorLine } = input;
  if (!validInput(input)) return { kind: 'unavailable', reason: 'invalid-document', selectableRunners: [] };
  if (!supportedFile(input)) return { kind: 'unavailable', reason: 'unsupported-file', selectableRunners: [] };
  const chosen = selectedRunner(input);
  if (!chosen) return { kind: 'unavailable', reason: 'runner-unavailable', selectableRunners: [] };
  const file = {
    kind: 'ready',
    runner: chosen.runner,
    selectableRunners: chosen.choices,
    scope: fileScope(path),
    cursorResolution: 'file-fallback',
    fallbackReason: null,
    candidates: [],
  } as const;
  if (cursorLine === null) return { ...file, cursorResolution: 'file' };
  const candidates = boundedCandidates(input);
  // Only null means refused. An empty list is truthy and goes on to end as not-found.
  if (!candidates) return { ...file, fallbackReason: 'source-limited' };
  const containing = candidates.filter(({ startLine, endLine }) => startLine <= cursorLine && cursorLine <= endLine);
  const scope = exactScope(path, containing, candidates);
  if (scope) return { ...file, scope, cursorResolution: 'node', candidates };
  // Ambiguous also covers a single containing test whose selector another test of the file shares.
  return { ...file, fallbackReason: containing.length === 0 ? 'not-found' : 'ambiguous', candidates };
}

export function fileScope(path: string): TestRunScope {
  return Object.freeze({ kind: 'file', path, selector: null });
}

/** The scope of the one test that is meant, unless its selector would take another of the file along. */
export function exactScope(
  path: string,
  [meant, ...others]: readonly TestCandidate[],
  all: readonly TestCandidate[],
): TestRunScope | null {
  // Compares by identity, so the meant test must be an element of all itself; a copy would count
  // as a second test with the same selector. An empty list gives null as well.
  if (!meant || others.length > 0 || all.some((each) => each !== meant && each.selector === meant.selector))
    return null;
  return Object.freeze({ kind: 'node', path, selector: meant.selector });
}

function validInput({ path, revision, cursorLine }: TestDiscoveryInput): boolean {
  // Lines count from 1, so 0, fractions and NaN are refused, while null passes as a request for
  // the file.
  const isLine = cursorLine === null || (Number.isSafeInteger(cursorLine) && cursorLine >= 1);
  return isWorkspaceRelativePath(path) && revision !== '' && isLine;
}

function supportedFile({ path, language }: TestDiscoveryInput): boolean {
  // JavaScript and TypeScript count as one family, so a .js path may come with the language
  // typescript. A path of no known language gives null, which equals no language.
  const family = (name: TestLanguage | null) => (name === 'typescript' ? 'javascript' : name);
  return family(languageOf(path)) === family(language);
}

function selectedRunner(input: TestDiscoveryInput): { runner: TestRunnerId; choices: readonly TestRunnerId[] } | null {
  const { language, source, javascript: facts = { vitestDeclared: false, jestDeclared: false } } = input;
  if (language !== 'javascript' && language !== 'typescript') {
    // Anything but junit-maven, null included, means Gradle for a Java or Kotlin file.
    const java = input.runner === 'junit-maven' ? 'junit-maven' : 'junit-gradle';
    const runner = language === 'java' ? java : ONLY_RUNNERS[language];
    return { runner, choices: [runner] };
  }
  // An explicit selection wins. Next comes Playwright, if the project declares it and the source
  // names it; otherwise null leaves the choice to selectJavaScriptTestRunner.
  const selected = facts.selected ?? (facts.playwrightDeclared && namesPlaywright(source) ? 'playwright' : null);
  const runner = selectJavaScriptTestRunner({ ...facts, selected });
  // A null runner is passed on and becomes runner-unavailable in discoverTestScope.
  return runner && { runner, choices: declaredJavaScriptTestRunners(facts) };
}

/** Null over any limit: a list is refused whole, never cut. */
function boundedCandidates(input: TestDiscoveryInput): readonly TestCandidate[] | null {
  const { source } = input;
  // UTF-8 needs at least one byte for each unit of length, so the cheap comparison can refuse a
  // huge text before its bytes are counted. The second is still needed: ö has length 1 but takes 2
  // bytes.
  if (source.length > MAX_TEST_DISCOVERY_SOURCE_BYTES || utf8Length(source) > MAX_TEST_DISCOVERY_SOURCE_BYTES)
    return null;
  // The pair \r\n is tried first, so it ends one line and not two. A text that ends in a line
  // break has an empty last line, which counts towards the limit.
  const lines = source.split(/\r\n?|\n/);
  if (lines.length > MAX_TEST_DISCOVERY_LINES || lines.some(({ length }) => length > MAX_TEST_DISCOVERY_LINE_CHARS))
    return null;
  const candidates = scan(input, lines);
  const fits = ({ name, selector }: TestCandidate): boolean =>
    name.length <= MAX_TEST_NAME_CHARS && selector.length <= MAX_TEST_SELECTOR_CHARS;
  if (candidates.length > MAX_TEST_DISCOVERY_CANDIDATES || !candidates.every(fits)) return null;
  // Freezing returns the same objects, so the identity that exactScope compares is kept.
  return Object.freeze(candidates.map((candidate) => Object.freeze(candidate)));
}

/**
 * The JavaScript scan takes the whole source, the others take its lines. Python also needs the
 * path, with which its selectors begin, as in test_a.py::test_e. Java, .NET, PHP and CMake share
 * the last call.
 */
function scan({ language, path, source }: TestDiscoveryInput, lines: readonly string[]): TestCandidate[] {
  if (language === 'python') return pythonCandidates(path, lines);
  if (language === 'go') return goCandidates(lines);
  if (language === 'javascript' || language === 'typescript') return javascriptTests(source);
  return extendedCandidates(language, lines);
}
