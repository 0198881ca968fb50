/*
 * Runs `renderMarkdownProgram` in the test's own thread, with the real parser, highlighter and
 * typesetter, and compares the markup before any sanitising. The cases cover single constructs,
 * fences left to plugins, segments, refused requests and the bounds on nesting and formulas.
 */
import { expect, it } from 'vitest';
import { renderMarkdownProgram } from './render-program.ts';

const render = async (source: string, claimed: readonly string[] = [], plain = false) =>
  (await renderMarkdownProgram({ source, plain, claimed })).join('');

it.each([
  ['raw HTML is text', '<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>\n'],
  [
    'remote images are buttons, whatever the case of their scheme',
    '![a "b"](HTTPS://x.test/i.png)',
    '<p><button type="button" class="remote-image" data-remote-src="HTTPS://x.test/i.png" title="HTTPS://x.test/i.png">a &quot;b&quot;</button></p>\n',
  ],
  ['an image without a description shows its address', '![](http://x.test/)', '>http://x.test/</button></p>\n'],
  [
    'images beside the document stay images',
    '![a](//x.test/i.png)',
    '<p><img src="//x.test/i.png" alt="a" data-md-image-source="//x.test/i.png"></p>\n',
  ],
  [
    'tasks, each with its text as the name of its box',
    '- [x] *all* `done`\n- [ ] open',
    '<li class="task-item"><label><input type="checkbox" disabled checked><em>all</em> <code>done</code></label></li>',
  ],
  ['an escaped task is text', '- \\[x] done', '<li>[x] done</li>'],
  ['sums of money are no formulas', 'from $5 to $10, or $5-$10', '<p>from $5 to $10, or $5-$10</p>\n'],
  ['single and double signs are no pair', '$$a $$b', '<p>$$a $$b</p>\n'],
  ['formulas', 'so $a<b$', 'class="katex"'],
  ['formulas of their own', '$$\na\n+ b\n$$\nafter', 'class="katex-display"'],
  ['an open formula leaves the rest alone', '$$\na\n\n# b', '<h1>b</h1>'],
  ['code is highlighted', '```js title\nlet a\n```', '<span class="tok-keyword">let</span>'],
  ['code of an unknown language is plain', '```nope\n<b>\n```', '<code class="language-nope">&lt;b&gt;\n</code>'],
])('%s', async (_, source, expected) => {
  // Only a part has to match, since the markup of formulas and highlighted code holds much more
  // than the piece that tells whether the rule took effect.
  expect(await render(source)).toContain(expected);
});

it('leaves the fences of a claimed language to its plugin', async () => {
  const source = '```Chart big\n<a>\n```';
  // `Chart` meets the claimed `chart` because both sides are put in lower case; the rest of the
  // info string is dropped, and the content is escaped.
  expect(await render(source, ['chart'])).toBe(
    '<div class="md-plugin-fence" data-fence-language="chart">&lt;a&gt;\n</div>\n',
  );
  // With `plain` set the claim is ignored, and the same fence is drawn as code.
  expect(await render(source, ['chart'], true)).toContain('<pre><code');
});

it('renders ranges on their own, with the links of the whole document', async () => {
  const source = '[a]\n\n[a]: http://x.test/';
  // Of the source, 0 to 3 is `[a]` and 1 to 2 is the bare `a`. The first becomes a link though its
  // definition lies outside the range.
  const segments = [
    { from: 0, to: 3 },
    { from: 1, to: 2 },
  ];
  expect(await renderMarkdownProgram({ source, plain: false, claimed: [], segments })).toEqual([
    '<p><a href="http://x.test/">a</a></p>\n',
    '<p>a</p>\n',
  ]);
  // An empty list asks for no parts; only an absent one means the whole source.
  expect(await renderMarkdownProgram({ source, plain: false, claimed: [], segments: [] })).toEqual([]);
});

// Malformed and oversized requests fail with one message. In the fourth, `to` is 2 in a source of
// length 1. The last is well formed but costs 16 for each code unit, 268,435,472 in all.
it.each([
  undefined,
  { source: 1, plain: false, claimed: [] },
  { source: 'a', plain: false, claimed: [1] },
  { source: 'a', plain: false, claimed: [], segments: [{ from: 0, to: 2 }] },
  { source: 'a', plain: false, claimed: [], segments: [{ from: 0.5, to: 1 }] },
  { source: 'a'.repeat(16_777_217), plain: false, claimed: [] },
])('refuses request %#', async (input) => {
  await expect(renderMarkdownProgram(input)).rejects.toThrow('Markdown preview exceeds its source limit');
});

it('draws marks within marks only as deep as people write them', async () => {
  const markup = await render(`${'*a **b '.repeat(900)}x${' c** d*'.repeat(900)}`);
  const beforeInnermost = markup.slice(0, markup.indexOf('x'));
  // Of the 1,800 marks opened before the `x`, 32 become elements. The next check finds as many
  // closing tags, so the markup stays balanced.
  expect(beforeInnermost.match(/<(?:em|strong)>/g)).toHaveLength(32);
  expect(markup.match(/<\/(?:em|strong)>/g)).toHaveLength(32);
});

it('shows a formula that would take too long as it is written', async () => {
  // The formula has 36,001 characters. `typeset` answers undefined for it, and the block rule
  // falls back to the trimmed source.
  expect(await render(`$$\n${'x + '.repeat(9_000)}x\n$$`)).toMatch(/^<pre><code>x \+ x/);
});
