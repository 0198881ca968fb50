/*
 * Checks the structure request and reply without a worker: regions are found by the program
 * itself, then packed, checked and adopted as the window would do it. Further tables cover refused
 * selectors and replies, and the paths that embeds and images may lead to. The last test steps a
 * hand-set clock through the wait for a plugin that is being started.
 */
import { expect, test } from 'vitest';
import { MarkdownColdTransforms } from './cold-rules.ts';
import { documentRelativeCandidate, localImageCandidate, markdownTransclusionCandidates } from './document-paths.ts';
import type { MarkdownSelector } from './regions.ts';
import { adoptStructure, markdownStructureCost, packedMarkdownStructure } from './structure-messages.ts';
import { prepareMarkdownStructure } from './structure-program.ts';

/**
 * Runs the steps to their end in one go, where the pool would pause between them. An error in a
 * step comes out here.
 */
function finished<Value>(steps: Generator<unknown, Value>): Value {
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

const MATH = { spans: ['inline-math'] };
const FENCE = '```dot\na\n```';
/**
 * Each of the letters takes two bytes in UTF-8, so a single fence holds over 40,000 bytes and two
 * don't fit into one region.
 */
const LONG = `\`\`\`dot\n${'я'.repeat(20_000)}\n\`\`\``;

test.each<[string, MarkdownSelector, string, string[]]>([
  ['a trigger twice in a paragraph', { triggers: ['=='] }, '# T\n\na ==b\nc== d\n\nrest', ['a ==b\nc== d']],
  ['a trigger deep in a list', { triggers: ['[ ]'] }, 'p\n\n- a\n  - [ ] b\n', ['- a\n  - [ ] b']],
  ['neighbouring fences', { fences: ['dot'] }, `${FENCE}\n\n${FENCE}\ntext\n${FENCE}`, [`${FENCE}\n\n${FENCE}`, FENCE]],
  ['neighbours too long for one run', { fences: ['dot'] }, `${LONG}\n\n${LONG}`, [LONG, LONG]],
  ['a fence inside a longer one', { fences: ['dot'] }, `\`\`\`\`md\n${FENCE}\n\`\`\`\`\n`, []],
  ['a fence that is never closed', { fences: ['dot'] }, 'a\n~~~ DOT x\n```\nb', ['~~~ DOT x\n```\nb']],
  ['prices and escaped signs', MATH, 'From $5 to $6.\n\n\\$a$ b', []],
  ['a formula with an escaped sign', MATH, 'x\n\n$a\\$b$', ['$a\\$b$']],
])('regions of %s', async (_name, selector, source, expected) => {
  // The empty selector in front finds nothing, so the second one's regions come out right only if
  // the offsets are.
  const input = { source, blocks: true, selectors: [{}, selector] };
  const data = packedMarkdownStructure({ ok: true, data: await prepareMarkdownStructure(input) }, input);
  const { regions } = finished(adoptStructure(data, input));
  expect(regions.map((each) => each.map(({ from, to }) => source.slice(from, to)))).toEqual([[], expected]);
});

// In order: the offsets don't start at 0; the range ends at 9 in a source of 4; the second range
// starts at 1, before the first ends at 2; a single number is no pair.
test.each([
  [[0, 2], [1, 1], 'Invalid Markdown selector offsets'],
  [[0, 9], [0, 1], 'Invalid Markdown structure range'],
  [[0, 2, 1, 3], [0, 2], 'Invalid Markdown structure range'],
  [[0], [0, 1], 'Invalid Markdown structure reply'],
])('regions %j with offsets %j are not adopted', (regions, offsets, message) => {
  const input = { source: 'text', blocks: false, selectors: [{}] };
  const data = {
    blocks: new Int32Array(),
    regions: Int32Array.from(regions),
    offsets: Int32Array.from(offsets),
    fenceLanguages: [],
  };
  expect(() => finished(adoptStructure(packedMarkdownStructure({ ok: true, data }, input), input))).toThrow(message);
});

// No record, a trigger of one unit, a capital in a fence language, and a span kind that doesn't
// exist.
test.each([null, { triggers: ['x'] }, { fences: ['Dot'] }, { spans: ['bold'] }])(
  'the selector %j starts no worker',
  (selector) => {
    expect(() => markdownStructureCost({ source: '', blocks: false, selectors: [selector] })).toThrow(
      'Invalid Markdown selector',
    );
  },
);

// What follows the bar is dropped, a missing extension becomes `.md`, and the document's kind of
// separator is kept. A way up, a heading, an absolute path, another extension or an empty part
// gives no candidate.
test.each([
  ['/w/a.md', 'b | Bee', ['/w/b.md']],
  ['C:\\w\\a.md', 'sub/b.MARKDOWN', ['C:\\w\\sub\\b.MARKDOWN']],
  ...['../b', 'b#top', '/b', 'C:b', 'b.txt', 'v1.2', '', 'x//b'].map(
    (raw) => ['/w/a.md', raw, []] as [string, string, string[]],
  ),
])('in %s the embed "%s" means %j', (document, raw, expected) => {
  expect(markdownTransclusionCandidates(document, raw)).toEqual(expected);
});

test('an image may lie above its document, but not above the root or at an address', () => {
  // `%20` is decoded, while the lone percent sign in `100%.png` is no escape and stays. Three
  // steps up from `/w/d` lead past the root.
  const sources = ['../p%20q.png', '../../../p.png', 'https://example.org/p.png', '100%.png'];
  expect(sources.map((source) => localImageCandidate('/w/d/a.md', source))).toEqual([
    '/w/p q.png',
    undefined,
    undefined,
    '/w/d/100%.png',
  ]);
  expect(documentRelativeCandidate('/w/a.md', 'p.exe', ['png'])).toBeUndefined();
});

test('a rule’s plugin is started once, for a visible document; one that comes too late waits for an edit', () => {
  // `now` is the only clock the object sees, so the test moves the time by setting it.
  let [now, starts] = [0, 0];
  const cold = new MarkdownColdTransforms({ monotonic: () => now });
  const observe = (key: string, visible: boolean) => cold.observeUnregistered(key, visible, 'text', () => starts++);
  expect([observe('late', false), starts]).toEqual(['idle', 0]);
  // Seen twice, `late` is started once; `prompt` adds the second start.
  expect([observe('late', true), observe('late', true), observe('prompt', true), starts]).toEqual([
    'waiting',
    'waiting',
    'waiting',
    2,
  ]);
  now = 119_000;
  // 120,000 ms are allowed from the start at 0, so 1000 are left at 119,000.
  expect(cold.dispatch('prompt', 'text')).toEqual({ run: true, deadlineMs: 1000 });
  now = 120_000;
  // At the limit itself `late` has failed. It stays off for the text it failed on and may run
  // again once that has changed.
  expect([observe('late', true), cold.dispatch('late', 'text').run, cold.dispatch('late', 'edited').run]).toEqual([
    'failed',
    false,
    true,
  ]);
  // Nothing is remembered of a rule that has been allowed to run.
  expect(cold.size).toBe(0);
});
