/*
 * Checks what discovery makes of small source texts held in tables. Each case goes through
 * discover, which takes the language from the path and throws unless the answer is ready. The
 * first table compares selectors and line ranges, the second moves the cursor, and the last test
 * looks at the choice of runner.
 */
import { expect, test } from 'vitest';
import { MAX_TEST_DISCOVERY_LINE_CHARS } from '../../../model/developer/test/limits.ts';
import { discoverTestScope, languageOf } from './test-discovery.ts';

function discover(path: string, source: string, cursorLine = 1) {
  const javascript = { vitestDeclared: true, jestDeclared: false, playwrightDeclared: true };
  const language = languageOf(path)!;
  const found = discoverTestScope({
    path,
    source,
    revision: 'editor:0',
    language,
    runner: null,
    cursorLine,
    javascript,
  });
  // Throwing narrows the answer to its ready form, so the cases can read its candidates directly.
  if (found.kind !== 'ready') throw new Error(found.reason);
  return found;
}

test.each([
  [
    'a.test.tsx',
    `describe('a', () => {\n it('b', () => {\n  /x/.test('abc'); <p>it's</p>\n  f('}'); // }\n });\n describe.skip("c", function () {\n  test.only('d', async () => {})\n })\n})\ntest.todo('e')`,
    ['a b 2-5', 'a c d 7-7', 'e 10-10'],
  ],
  [
    'test_a.py',
    'class TestA:\n    class TestB:\n        def test_c(\n            self,\n        ):\n            def test_inner(): pass\n\n    async def test_d(self):\n        s = """\nleft\n"""\nclass Other:\n    def test_no(self): pass\ndef test_e(): pass',
    ['test_a.py::TestA::TestB::test_c 3-6', 'test_a.py::TestA::test_d 8-11', 'test_a.py::test_e 14-14'],
  ],
  ['ATest.java', 'class A {\n  @Test\n  void adds() {\n    f();\n  }\n  void helper() {}\n}', ['adds 3-5']],
  [
    'ATest.kt',
    'class A {\n  @Test\n  fun `adds two numbers`() {\n  }\n  @Test fun größer() {\n  }\n}',
    ['adds two numbers 3-4', 'größer 5-6'],
  ],
  [
    'CTestTestfile.cmake',
    'add_test(good "true")\nadd_test([=[two words]=] "true")\nadd_test("quoted words" "true")',
    ['good 1-1', 'two words 2-2', 'quoted words 3-3'],
  ],
  ['ATest.php', 'class A {\n  function testAdds()\n  {\n  }\n  function helper() {}\n}', ['testAdds 2-4']],
])('the tests of %s', (path, source, expected) => {
  const { candidates } = discover(path, source);
  expect(candidates.map(({ selector, startLine, endLine }) => `${selector} ${startLine}-${endLine}`)).toEqual(expected);
});

test.each([
  ["it('a', () => {\n});", 2, 'a', null],
  ["it('a', () => {});\n", 2, null, 'not-found'],
  ["it('a', () => {});\nit('a', () => {});", 2, 'a (2)', null],
  ["it('a', () => {}); it('b', () => {});", 1, null, 'ambiguous'],
  [`it('a', () => {});\n${'x'.repeat(MAX_TEST_DISCOVERY_LINE_CHARS + 1)}`, 1, null, 'source-limited'],
])('a cursor narrows a run only to one unmistakable test (%#)', (source, line, selector, fallbackReason) => {
  expect(discover('a.test.js', source, line)).toMatchObject({ scope: { selector }, fallbackReason });
});

test('a file that imports Playwright is run by it', () => {
  expect(discover('a.spec.ts', "import { test } from '@playwright/test';")).toMatchObject({
    runner: 'playwright',
    selectableRunners: ['vitest', 'playwright'],
  });
});
