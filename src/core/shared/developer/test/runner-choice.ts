/*
 * Picks the runner for a package's JavaScript tests by filtering a fixed order down to what is
 * declared, and tells from a file's text whether it mentions Playwright.
 */
import type { TestProjectFacts } from '#contracts/shared/developer/test/requests.ts';
import type { JavaScriptTestRunner, TestRunnerId } from '#contracts/shared/developer/test/runs.ts';

/** In the order of preference. */
export function declaredJavaScriptTestRunners(facts: TestProjectFacts): JavaScriptTestRunner[] {
  const declared = { vitest: facts.vitestDeclared, jest: facts.jestDeclared, playwright: facts.playwrightDeclared };
  return (['vitest', 'jest', 'playwright'] as const).filter((runner) => declared[runner]);
}

/** A selected runner that the package does not declare is ignored. */
export function selectJavaScriptTestRunner(
  input: TestProjectFacts & { readonly selected?: TestRunnerId | null },
): JavaScriptTestRunner | null {
  const declared = declaredJavaScriptTestRunners(input);
  // With Jest and Playwright declared and Vitest selected, the answer is `jest`; with none
  // declared it is null.
  return declared.find((runner) => runner === input.selected) ?? declared[0] ?? null;
}

export function namesPlaywright(source: string): boolean {
  return /['"]@playwright\/test['"]/.test(source);
}
