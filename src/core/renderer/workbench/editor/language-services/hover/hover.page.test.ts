/*
 * Tests the hover's parts without a running server: the paging of findings, the buttons that turn
 * pages and call the assistant, the sorting of markup into parts, and its rendering. The render
 * function is passed in by the tests, so they decide what HTML comes back or that rendering fails.
 * Expected page lengths are counted in UTF-16 units, as `page` does.
 */
import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { range } from '../../code/testing.ts';
import { LSP_MARKUP_LIMITS } from '../limits.ts';
import { diagnosticHover, FIRST_PAGE, page, type PageCursor } from './diagnostic-hover.ts';
import { renderLanguageDocumentation } from './documentation.ts';
import { completionDocumentation, normalizeLspMarkup } from './markup.ts';

const entry = (message: string, more: Partial<LspDiagnostic> = {}) => ({
  diagnostic: { range: range(0, 0, 1), message, ...more },
});

// A page holds 8192 units and 20 findings. The emoji takes two units and would be split at 8192,
// so it moves on whole. Twenty findings of one character with 19 separators of two make 58, and
// the last finding stands alone.
test.each([
  ['a long text', ['x'.repeat(10_000)], [8192, 1808]],
  ['a character at the edge', [`${'x'.repeat(8191)}😀`], [8191, 2]],
  ['no room for a separator', ['x'.repeat(8191), 'y'], [8191, 1]],
  ['many findings', Array.from({ length: 21 }, () => 'x'), [58, 1]],
])('%s is paged', (_, messages, lengths) => {
  const entries = messages.map((message) => entry(message));
  const found: number[] = [];
  for (let cursor: PageCursor | null = FIRST_PAGE; cursor;) {
    const shown = page(entries, cursor);
    found.push(shown.text.length);
    cursor = shown.next;
  }
  expect(found).toEqual(lengths);
});

test('a hover turns its pages and offers the assistant for the shown one, as long as it is current', () => {
  // With 21 findings the last one falls on page two. Its code 0 must still be printed, as only
  // undefined counts as no code.
  const entries = [...Array.from({ length: 20 }, () => entry('x')), entry('last', { source: 'ts', code: 0 })];
  setLanguage('en');
  const diagnosticAssistant = vi.fn();
  let isCurrent = true;
  const ports = { diagnosticAssistant, diagnosticAssistantAvailable: (fix: boolean) => !fix };
  const { details, actions } = diagnosticHover('/w/a.ts', entries, ports, () => isCurrent);
  const [previous, next] = details.querySelectorAll('button');
  next!.click();
  expect([details.textContent, actions.textContent, next!.disabled]).toEqual([
    'ts: last (0)PreviousPage 2Next',
    'Explain',
    true,
  ]);
  actions.querySelector('button')!.click();
  // From here the clicks must have no effect: the assistant keeps its single call and the hover
  // stays on page two.
  isCurrent = false;
  actions.querySelector('button')!.click();
  previous!.click();
  expect(diagnosticAssistant.mock.calls).toEqual([['/w/a.ts', entries[20]!.diagnostic, false]]);
  expect(details.textContent).toContain('Page 2');
});

// The empty string gives no part, while one wrong entry empties the whole result. Each `я` takes
// two bytes, so the long text just reaches the limit and the `a` after it passes it.
test.each([
  [
    ['a', '', { kind: 'plaintext', value: 'b' }, { language: 'c++', value: 'c' }],
    ['markdown', 'plaintext', 'code'],
  ],
  [['a', 1], []],
  [{ language: 'c" onload', value: 'c' }, []],
  ['a\0', []],
  [['я'.repeat(LSP_MARKUP_LIMITS.maximumBytes / 2), 'a'], []],
])('markup %# has the right parts', (value, kinds) => {
  expect(normalizeLspMarkup(value, 'markdown').map(({ kind }) => kind)).toEqual(kinds);
});

// The renderer hands its source back, so the expected text shows that the picture was replaced
// before rendering.
test('a picture within the documentation gives way to its name', async () => {
  const value = '![New](data:image/svg+xml;base64,PHN2Zz4=) *since 2015*';
  const shown = await renderLanguageDocumentation([{ kind: 'markdown', value }], async (source) => source);
  expect(shown.textContent).toBe('New *since 2015*');
});

test('documentation runs and loads nothing, and shows its source when it can’t be rendered', async () => {
  const parts = completionDocumentation({ detail: '<b>', documentation: { kind: 'markdown', value: '*a*' } });
  // The script must vanish, the link keep its text but lose its target, and the picture turn into
  // its alternative text. The `<b>` ahead of them is the completion's detail, shown as plain text.
  const hostile =
    '<script>1</script><a href="javascript:1">link</a><img src="data:image/png;," alt="picture" onerror="1">';
  const shown = await renderLanguageDocumentation(parts, async () => hostile);
  expect([shown.textContent, shown.querySelector('b, script, img, [href]')]).toEqual(['<b>linkpicture', null]);
  const source = await renderLanguageDocumentation(parts, () => Promise.reject(new Error('no worker')));
  expect(source.textContent).toBe('<b>*a*');
});
