import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';

// All of these take a path with "/" that begins with one.
export const JAVASCRIPT_TEST = /(?:[./](?:test|spec)|\/__tests__\/.*(?<!\.d))\.(?:[cm]?[jt]s|[jt]sx)$/;
export const JAVA_TEST = /\/(?:Test[^/]*|[^/]*Tests?)\.(?:java|kt)$/;
export const RUNNERS_BY_NAME: readonly (readonly [RegExp, TestRunnerId])[] = [
  [/_test\.go$/, 'go-test'],
  [/\/test_[^/]*\.py$|_test\.py$/, 'pytest'],
  [/Tests?\.[cf]s$/, 'dotnet-test'],
  [/Test\.php$/, 'phpunit'],
];

/** By the workspace-relative path alone: the project may still have no runner for it. */
export function isNamedLikeTests(path: string): boolean {
  const name = `/${path}`;
  return (
    name.endsWith('/CTestTestfile.cmake') ||
    JAVASCRIPT_TEST.test(name) ||
    JAVA_TEST.test(name) ||
    RUNNERS_BY_NAME.some(([pattern]) => pattern.test(name))
  );
}
