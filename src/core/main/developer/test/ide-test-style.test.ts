/*
 * Feeds rows of runner, generated source, reference and expected verdict to ideTestStyleMatches.
 * Each row claims the fixture shop, so rows differ in runner and text alone.
 */
import { expect, test } from 'vitest';
import { ideTestStyleMatches } from './ide-test-style.ts';

const JEST = `test('a', () => expect(shop).toBe(1));`;
const PYTEST = 'def test_a():\n  assert shop';
const GO = 'func TestA(t *testing.T) { t.Fatal(shop) }';

// Renaming shop to shopping fails the whole-word fixture check, while Errorf passes beside Fatal
// because one marker covers both.
test.for([
  ['jest', `import { test } from 'vitest'; ${JEST}`, JEST, true],
  ['vitest', `import { test } from 'vitest'; ${JEST}`, JEST, false],
  ['jest', JEST, JEST.replaceAll("'", '`'), false],
  ['jest', JEST.replace('shop', 'shopping'), JEST, false],
  ['pytest', 'def test_b():\n  pytest.raises(shop)', PYTEST, true],
  ['pytest', PYTEST.replace('test_a', 'test_'), PYTEST, false],
  ['go-test', GO.replace('Fatal', 'Errorf'), GO, true],
  ['go-test', GO.replace('testing.T', 'suite'), GO, false],
  ['playwright', JEST, JEST, false],
] as const)('%s: %s beside %s', ([runner, source, reference, matches]) => {
  const style = { referencePath: 'a', fixtureNames: ['shop'], naming: 'plain' };
  expect(ideTestStyleMatches({ runner, source, style }, reference)).toBe(matches);
});
