/*
 * Finds a project's test files and the runner for each, mainly by file names and by the facts of
 * the project around them. The folders are walked level by level from a queue, through an
 * authorizer, until the queue is empty or the entry limit is reached. Facts are looked up once per
 * folder and extension and shared by the files there. The order of the walk matters, because a
 * CTest list has to be found before the lists below it.
 */
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { DiscoveredTestFile, TestProjectFacts } from '#contracts/shared/developer/test/requests.ts';
import type { JavaScriptTestRunner, TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { JAVA_TEST, JAVASCRIPT_TEST, RUNNERS_BY_NAME } from '#core/shared/developer/test/file-names.ts';
import { namesPlaywright, selectJavaScriptTestRunner } from '#core/shared/developer/test/runner-choice.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { Authorize } from '../../filesystem/reads/read-control.ts';
import { authorizerOf, readTestDocument, testProjectFacts, walkAuthorizer } from './adapters/test-adapter-plan.ts';
import type { ProjectAccess } from './contract.ts';
import { MAX_DISCOVERED_TEST_FILES, MAX_DISCOVERY_ENTRIES } from './limits.ts';

const FOREIGN_FOLDER = /^(?:\..*|node_modules|vendor|__pycache__|site-packages|testdata|CMakeFiles|_deps)$/;
/** Holds copies of sources; of a build only CTest's own lists count. */
const OUTPUT_FOLDER = /(?:^|\/)(?:dist|out|build|target|obj|coverage)\//;

/**
 * The file itself is read only if the project declares Playwright but its facts choose another
 * answer; then the text decides. Callers that already have the facts pass them in to spare the
 * lookup.
 */
export async function discoverJavaScriptRunner(
  deps: ProjectAccess,
  root: string,
  file: string,
  authorize: Authorize,
  known?: TestProjectFacts,
): Promise<JavaScriptTestRunner | null> {
  const facts = known ?? (await testProjectFacts(deps, root, file));
  const runner = selectJavaScriptTestRunner(facts);
  if (!facts.playwrightDeclared || runner === 'playwright') return runner;
  // One file that is too large, or no text, must not hide all the others.
  const document = await readTestDocument(root, file, authorize).catch(() => null);
  return document && namesPlaywright(document.source) ? 'playwright' : runner;
}

/** The test files of a project, by their names. Follows no link. */
export async function discoverTestFiles(deps: ProjectAccess, root: string): Promise<DiscoveredTestFile[]> {
  const authorize = authorizerOf(deps, root);
  const walk = walkAuthorizer(root, authorize);
  const knownFacts = new Map<string, TestProjectFacts>();

  async function factsOf(file: string): Promise<TestProjectFacts> {
    // src/a.test.ts and src/b.test.ts share the key "src/.ts", so the second needs no lookup.
    const key = `${path.posix.dirname(file)}/${path.extname(file)}`;
    const facts = knownFacts.get(key) ?? (await testProjectFacts(deps, root, file));
    knownFacts.set(key, facts);
    return facts;
  }

  async function runnerOf(file: string): Promise<TestRunnerId | null> {
    // The leading slash lets patterns that expect a folder boundary match files in the root as
    // well.
    const name = `/${file}`;
    // With build/CTestTestfile.cmake already found, build/sub/CTestTestfile.cmake is left out, or
    // its tests would be listed twice.
    if (name.endsWith('/CTestTestfile.cmake')) return isInsideListedBuild(file) ? null : 'ctest';
    const named = RUNNERS_BY_NAME.find(([pattern]) => pattern.test(name))?.[1];
    if (named) return named;
    // Java tests count only below a source set such as src/test or src/integrationTest.
    if (JAVA_TEST.test(name)) return /\/src\/\w*test\//i.test(name) ? ((await factsOf(file)).javaRunner ?? null) : null;
    // Everything up to the last src or test folder is cut off first: build/src/a.test.ts stays a
    // candidate, while dist/a.test.js is taken for output.
    if (!JAVASCRIPT_TEST.test(name) || OUTPUT_FOLDER.test(file.replace(/^(?:.*\/)?(?:src|tests?)\//, ''))) return null;
    return await discoverJavaScriptRunner(deps, root, file, authorize, await factsOf(file));
  }

  const found: DiscoveredTestFile[] = [];
  // A build's top list runs those below it.
  const isInsideListedBuild = (file: string): boolean =>
    found.some((each) => each.runner === 'ctest' && file.startsWith(each.path.replace(/[^/]*$/, '')));
  // The loop below also visits what is pushed during it, so parents come before their children.
  const pending = [{ directory: root, prefix: '' }];
  let seen = 0;
  for (const { directory, prefix } of pending) {
    const entries = await listing(walk.authorize(directory), prefix === '');
    // This file marks a Python virtual environment, whose packages bring tests of their own. The
    // root is exempt.
    if (prefix !== '' && entries.some(({ name }) => name === 'pyvenv.cfg')) continue;
    for (const entry of entries) {
      const file = prefix + entry.name;
      // A link's entry is neither a directory nor a file, so it is passed over here and below.
      if (entry.isDirectory() && !FOREIGN_FOLDER.test(entry.name)) {
        pending.push({ directory: walk.entry(directory, entry.name, true), prefix: `${file}/` });
      }
      const runner = entry.isFile() && isWorkspaceRelativePath(file) ? await runnerOf(file) : null;
      if (runner && found.length < MAX_DISCOVERED_TEST_FILES) found.push({ path: file, runner });
    }
    // Counted after the folder is done, so a folder is never left half listed.
    seen += entries.length;
    if (seen >= MAX_DISCOVERY_ENTRIES) break;
  }
  return found.sort((left, right) => (left.path < right.path ? -1 : 1));
}

async function listing(directory: string, isRoot: boolean) {
  try {
    return await readdir(directory, { withFileTypes: true });
  } catch (error) {
    // A folder that vanishes or can't be read during the walk counts as empty, but a failing root
    // must reach the caller.
    if (!isRoot && ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(errorCode(error) ?? '')) return [];
    throw error;
  }
}
