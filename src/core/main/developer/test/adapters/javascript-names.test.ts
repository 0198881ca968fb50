/*
 * Holds the name patterns against a made-up source text: the pattern for each test found there
 * must take exactly one of the names that a run would report. SOURCE and RUN go together, so a
 * test added to one needs its entry at the same place in the other.
 */
import { expect, test } from 'vitest';
import { javascriptTests } from '#core/shared/developer/test/javascript-tests.ts';
import { chosenTest, exactNamePattern, isToldByName } from './javascript-names.ts';

/**
 * String.raw keeps the backslashes as a file would have them. Backticks come in through
 * substitutions, since they would end this template.
 */
const SOURCE = String.raw`
import { Cart, total as sum } from './cart';
describe("user's cart", () => {
  it("doesn't fail", () => {});
  it('is "cheap" \\ (a|b) [c]* $1.', () => {});
  it(${'`'}has ${'$'}{1 + 1} items${'`'}, () => {});
  it('buys', () => {});
  it('buys two', () => {});
});
describe(Cart, () => { it.concurrent('works', () => {}); });
describe.skip(sum, () => { it('works', () => {}); });
test.each([[1, 2], [3, 4]])('adds %i + %i', (a, b) => {});
test('adds nothing', () => {});
describe.concurrent.each${'`'}
  a       | b
  ${'$'}{'}'} | ${'$'}{2}
${'`'}('from $a', ({ a }) => { test.only('goes ' + a, () => <p>it's :) http://x</p>); });
test('ünï 🎉', () => {});
describe('a', () => { test('b', () => {}); });
test('a b', () => {});
test('', () => {});
// test('commented', () => {}); ${'`'}
const text = "test('quoted', () => {})", expression = /test('x')/;
test.skip(isSlow, 'no test');
const COSTS = 'costs';
test(COSTS, () => {});
test.extend({
  price: 1,
})('takes fixtures', ({ price }) => {});
`;
/** As a run names them, in the order of the text. */
const RUN = [
  ["user's cart", "doesn't fail"],
  ["user's cart", String.raw`is "cheap" \ (a|b) [c]* $1.`],
  ["user's cart", 'has 2 items'],
  ["user's cart", 'buys'],
  ["user's cart", 'buys two'],
  ['Cart', 'works'],
  ['total', 'works'],
  ['adds 1 + 2'],
  ['adds nothing'],
  ['from }', 'goes }'],
  ['ünï 🎉'],
  ['a', 'b'],
  ['a b'],
  [''],
  ['costs'],
  ['takes fixtures'],
];

test('each declared test has a pattern that takes only its own name', () => {
  const tests = javascriptTests(SOURCE);
  const taken = (selector: string, separator: string) => {
    const pattern = new RegExp(exactNamePattern(chosenTest(tests, selector), separator));
    return RUN.filter((titles) => pattern.test(titles.join(separator)));
  };
  expect(tests.map(({ selector }) => taken(selector, ' > '))).toEqual(RUN.map((titles) => [titles]));
  // Where a space joins the titles, the line has to tell two of them apart, and where only a run knows the title.
  const ambiguous = tests.filter(({ selector }) => !isToldByName(chosenTest(tests, selector), ' '));
  expect(ambiguous.map(({ selector, startLine }) => [selector, startLine])).toEqual([
    ["user's cart has ${1 + 1} items", 6],
    ['adds %i + %i', 12],
    ['from $a goes a', 17],
    ['a b', 19],
    ['a b (2)', 20],
  ]);
  // No test declares these selectors. They are rows that have to be traced back to a declaration
  // with unknown parts. The second finds nothing, because RUN holds no such row and the pattern
  // must not take its neighbour.
  expect(taken('adds 1 + 2', ' > ')).toEqual([['adds 1 + 2']]);
  expect(taken('adds 3 + 4', ' > ')).toEqual([]);
  expect(taken("user's cart has 2 items", ' > ')).toEqual([["user's cart", 'has 2 items']]);
});
