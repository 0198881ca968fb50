/*
 * Exercises the symbol views in a real page: Markdown headings, pinned rows, breadcrumbs, symbol
 * requests and the outline. The pure functions are fed with small trees and states, while the
 * other tests open a test editor whose host gives the prepared answers. Most expectations rest on
 * the shared `TEXT` and `TREE`, whose lines and offsets are easy to reckon. Views that update
 * later are polled through `texts`.
 */
import { markdown } from '@codemirror/lang-markdown';
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { LspAnswer } from '#contracts/shared/lsp/records.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import type { DocumentSymbolNode, SymbolTree } from '../../../model/symbols/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import { MAX_QUICK_PICK_ITEMS } from '../../../ui/quick-pick/limits.ts';
import { answered, openTestCode, range } from '../code/testing.ts';
import { filterBreadcrumbItems } from './breadcrumbs/breadcrumb-items.ts';
import { breadcrumbPath } from './breadcrumbs/breadcrumb-path.ts';
import { MIN_TREE_PX } from './limits.ts';
import { markdownHeadingSymbolSteps } from './markdown-headings.ts';
import { OutlineSection } from './outline/outline-section.ts';
import { stickyHeadersForViewport } from './sticky/sticky-headers.ts';

const SYMBOLS = 'textDocument/documentSymbol';

/**
 * `range` takes the line, the start and end columns, and then the end line, so a symbol runs from
 * line `from` to line `to` while its name stays on the first. Lines count from zero.
 */
function symbol(name: string, from: number, to: number, ...children: DocumentSymbolNode[]): DocumentSymbolNode {
  return { name, detail: '', kind: 6, range: range(from, 0, 1, to), selectionRange: range(from, 0, 1), children };
}

/**
 * Each line takes two characters, so line n, counted from zero, starts at offset 2n. The offsets
 * in the tests below follow from this.
 */
const TEXT = 'x\n'.repeat(30);
const TREE = [symbol('Tide', 0, 20, symbol('low', 2, 8), symbol('high', 10, 15)), symbol('Moon', 22, 25)];
const texts = (selector: string): string[] => [...document.querySelectorAll(selector)].map((each) => each.textContent);

describe('Markdown headings', () => {
  function headings(doc: string): SymbolTree {
    const state = EditorState.create({ doc, extensions: markdown() });
    // Parses to the end first, as the heading steps read the tree. The empty update afterwards
    // gives a state that has taken up the finished tree.
    ensureSyntaxTree(state, doc.length, 60_000);
    return finishSteps(markdownHeadingSymbolSteps(state.update().state));
  }

  // Closing marks are dropped when a space comes before them, so `C#` keeps its sign. The last
  // case checks that a long run of spaces is skipped and that 300 letters are cut to 200.
  test.each([
    ['## Section ##', 'Section'],
    ['# C#', 'C#'],
    ['# ##', '##'],
    ['#', ''],
    ['  Title #\nmore\n===', 'Title #'],
    [`#${' '.repeat(10_000)}${'a'.repeat(300)}`, 'a'.repeat(200)],
  ])('are named by their text (%#)', (doc, name) => expect(headings(doc)[0]?.name).toBe(name));

  test('nest by level, end before the next of their level, and lie in no quote', () => {
    expect(headings('# A\n### B\n## C\n> # quoted\n# D\nend')).toMatchObject([
      { name: 'A', range: range(0, 0, 10, 3), children: [{ range: range(1, 0, 5) }, { name: 'C', level: 2 }] },
      { name: 'D', range: range(4, 0, 3, 5) },
    ]);
  });
});

describe('sticky scroll', () => {
  const nested = Array.from({ length: 7 }).reduce<DocumentSymbolNode[]>(
    (inner, _, level) => [symbol(String(6 - level), 6 - level, 28, ...inner)],
    [],
  );
  test.each([
    ['nothing at a first line', 1, TREE, []],
    ['a class and its method', 4, TREE, ['Tide', 'Tide/low']],
    ['a scope whose last line is the first below the rows', 7, TREE, ['Tide', 'Tide/low']],
    ['none that ends behind the rows', 8, TREE, ['Tide']],
    ['one row for two names in a line', 4, [symbol('a', 1, 9, symbol('b', 1, 9))], ['a/b']],
    ['the five outermost', 12, nested, ['0', '0/1', '0/1/2', '0/1/2/3', '0/1/2/3/4']],
  ])('pins %s', (_name, line, symbols, paths) => {
    const headers = stickyHeadersForViewport(EditorState.create({ doc: TEXT }), line, symbols);
    expect(headers.map(({ path }) => path.join('/'))).toEqual(paths);
  });

  test('pins what folds in a file without a server, in its colours, and the wheel scrolls through it', async () => {
    // Without a language server there are no symbols, which leaves the foldable syntax as the
    // source of scopes.
    const { open } = await openTestCode({ settings: { languageServers: [] } });
    // The ninety calls make the method long enough for a scroll of 300 pixels to end inside it.
    const { view } = open('/w/a.ts', `class A {\n  run() {\n${'    go();\n'.repeat(90)}  }\n}\n`);
    view.scrollDOM.scrollTop = 300;
    // The leading digit is the line number from the row's gutter, joined to the code by
    // `textContent`.
    await expect.poll(() => texts('.cm-sticky-row')).toEqual(['1class A {', '2  run() {']);
    expect(texts('.cm-sticky-text > span')).toContain('class');
    const before = view.scrollDOM.scrollTop;
    document.querySelector('.cm-sticky-row')!.dispatchEvent(new WheelEvent('wheel', { deltaY: 40, bubbles: true }));
    expect(view.scrollDOM.scrollTop).toBe(before + 40);
  });
});

describe('breadcrumbs', () => {
  // The path starts at the innermost workspace folder that holds the file, whether or not the
  // folder is written with a closing slash. `/wide` merely begins like `/w` and is not inside it,
  // and a file on another drive starts from that drive.
  test.each([
    ['/w/src/a.ts', ['/w/'], 'linux', ['/w/src', '/w/src/a.ts']],
    ['/w/in/a.ts', ['/w', '/w/in'], 'linux', ['/w/in', '/w/in/a.ts']],
    ['/wide/a.ts', ['/w'], 'linux', ['/wide', '/wide/a.ts']],
    ['/a.ts', ['/'], 'linux', ['/a.ts']],
    ['D:\\x\\a.ts', ['C:\\w'], 'win32', ['D:\\', 'D:\\x', 'D:\\x\\a.ts']],
  ])('lead to %s', (file, folders, platform, paths) => {
    expect(breadcrumbPath(file, folders, pathComparison(platform)).map(({ path }) => path)).toEqual(paths);
  });

  test('filter by a part of the name, and select the current item as far as the list reaches', () => {
    const filter = (labels: string[], query: string) => {
      const item = (label: string) => ({
        label,
        current: label === 'me',
        icon: () => element('i'),
        choose: () => undefined,
      });
      const { visible, index } = finishSteps(filterBreadcrumbItems(labels.map(item), query, true));
      return [visible.length, visible[index]?.label];
    };
    // The query is trimmed and case is ignored. In `xAABAABAAC` the match starts inside a failed
    // attempt, at index 4, so a search that skipped past the failed part would miss it.
    expect(filter(['aab aac', 'xAABAABAAC', 'me'], ' aabaac ')).toEqual([1, 'xAABAABAAC']);
    expect(filter(['a', 'me'], ' ')).toEqual([2, 'me']);
    const many = Array.from({ length: MAX_QUICK_PICK_ITEMS + 5 }, (_, at) => String(at));
    // The current item lies beyond the limit, so the last item that is still listed gets selected.
    expect(filter([...many, 'me'], '')).toEqual([MAX_QUICK_PICK_ITEMS, String(MAX_QUICK_PICK_ITEMS - 1)]);
  });

  test('keep a choice good while problems arrive, and close the picker on Escape and on an edit', async () => {
    const { host, open, publish } = await openTestCode();
    host.answers[SYMBOLS] = () => answered(TREE);
    const { view } = open('/w/a.ts', TEXT);
    view.dispatch({ selection: { anchor: 6 } });
    await expect.poll(() => texts('.breadcrumb-label')).toEqual(['a.ts', 'Tide', 'low']);
    const crumb = (index: number) => document.querySelectorAll<HTMLElement>('.breadcrumbs button')[index]!;
    crumb(2).click();
    await expect.poll(() => texts('.breadcrumb-picker-row.active')).toEqual(['low']);
    const before = view.state;
    publish('/w/a.ts', [{ range: range(0, 0, 1), message: 'wrong' }]);
    // Waits until the problem has reached the editor as a new state. The text is unchanged by it,
    // so the open picker has to remain usable.
    await vi.waitUntil(() => view.state !== before);
    await userEvent.keyboard('{End}{Enter}');
    expect([view.state.selection.main.head, view.hasFocus]).toEqual([20, true]);

    crumb(0).click();
    await expect.poll(() => texts('.breadcrumb-picker')).toEqual(['Nothing found']);
    await userEvent.keyboard('{Escape}');
    expect(document.activeElement).toBe(crumb(0));
    crumb(1).click();
    view.dispatch({ changes: { from: 0, insert: 'y' } });
    // Checked without polling: the edit has to close the picker at once.
    expect(texts('.breadcrumb-picker')).toEqual([]);
  });
});

test('of two lists for one tab only the later comes, none after an edit, and the palette asks once', async () => {
  const { host, languageFeatures, open, symbols } = await openTestCode();
  host.answers[SYMBOLS] = () => answered(TREE);
  const { tabId, view } = open('/w/a.ts', TEXT);
  // Lets the request made on opening finish first, so that it does not mix with those below.
  await vi.waitUntil(() => symbols.symbols(tabId).length > 0);
  const list = async () => (await languageFeatures.documentSymbolProjection.flattened(tabId)).length;
  // The second call replaces the first, which comes back empty. The four are Tide, low, high and
  // Moon.
  expect(await Promise.all([list(), list()])).toEqual([0, 4]);
  const overtaken = list();
  // The edit arrives while the request is under way, so its answer would describe an older text
  // and is discarded.
  view.dispatch({ changes: { from: 0, insert: 'y' } });
  expect(await overtaken).toBe(0);
  host.requests.length = 0;
  await Promise.all([symbols.flatSymbols(tabId), symbols.flatSymbols(tabId)]);
  // Two callers at the same time share one request.
  expect(host.requests.filter(({ method }) => method === SYMBOLS)).toHaveLength(1);
});

describe('the outline', () => {
  async function start() {
    const code = await openTestCode();
    const panel = element('div');
    panel.style.cssText = 'display: flex; flex-direction: column; width: 250px; height: 500px';
    document.body.append(panel);
    const config = {
      current: { outlineCollapsed: false, outlineHeight: 240, outlineFollowCursor: true },
      update: vi.fn<(patch: object) => void>(),
    };
    const outline = new OutlineSection(panel, { clock: systemClock, diagnostics: code.hub.diagnostics, config });
    outline.connect(code.symbols);
    onTestFinished(() => (outline.dispose(), panel.remove()));
    const shows = (selector: string, expected: string[]) => expect.poll(() => texts(selector)).toEqual(expected);
    return { ...code, config, outline, shows };
  }

  test('says why it lists nothing', async () => {
    const { host, open, outline, shows } = await start();
    const answer = Promise.withResolvers<LspAnswer>();
    // The answer is held back, which keeps the outline in its reading state until the test
    // resolves it.
    host.answers[SYMBOLS] = () => answer.promise;
    open('/w/a.ts', TEXT);
    await shows('.outline-message', ['Reading the symbols…']);
    const serverId = 'typescript-language-server';
    host.progress({ serverId, packageId: 'typescript', state: 'downloading', bytes: 1, total: 4 });
    // One of four bytes makes 25%.
    await shows('.outline-message', [`Installing ${serverId}: 25%`]);
    host.progress({ serverId, packageId: 'typescript', state: 'ready' });
    answer.resolve(answered([]));
    await shows('.outline-message', ['This file has no symbols.']);
    open('/w/notes.txt', TEXT);
    await outline.whenReady();
    await shows('.outline-message', ['No language server tells the symbols of this file.']);
  });

  test('counts problems, is driven by keys, opens the way to the cursor, filters and sorts', async () => {
    const { host, open, outline, publish, shows } = await start();
    host.answers[SYMBOLS] = () => answered(TREE);
    const { view } = open('/w/a.ts', TEXT);
    const finding = (line: number, severity: 1 | 2 | 3) => ({
      range: range(line, 0, 1),
      message: `${severity}`,
      severity,
    });
    // Two problems lie in `low`, and the one without a severity counts as an error. The warning is
    // in `high`, and the finding of severity 3 in Moon is not counted.
    publish('/w/a.ts', [finding(4, 1), { range: range(3, 0, 1), message: 'm' }, finding(11, 2), finding(23, 3)]);
    // Name and badges run together: `Tide21` is Tide with 2 errors and 1 warning, summed from its
    // children.
    await shows('.outline-row', ['Tide21', 'low2', 'high1', 'Moon']);

    document.querySelector<HTMLElement>('.outline-tree')!.focus();
    await userEvent.keyboard('{Home}{ArrowLeft}');
    await shows('.outline-name', ['Tide', 'Moon']);
    await userEvent.keyboard('{ArrowDown} ');
    expect([view.state.selection.main.head, view.hasFocus]).toEqual([44, false]);
    view.dispatch({ selection: { anchor: 22 } });
    await shows('.outline-row[aria-selected=true] .outline-name', ['high']);
    const name = document.querySelector('.outline-name');
    view.dispatch({ selection: { anchor: 6 } });
    await shows('.outline-row[aria-selected=true] .outline-name', ['low']);
    // Following the cursor must keep the drawn elements, so the first name is still the same node.
    expect(document.querySelector('.outline-name')).toBe(name);

    await userEvent.keyboard('IG');
    // Typing on the rows filters without regard to case, and Tide stays as the parent of the
    // match.
    await shows('.outline-name', ['Tide', 'high']);
    await userEvent.keyboard('{Escape}');
    outline.showMenu(0, 0);
    await userEvent.click([...document.querySelectorAll('.ctx-menu [role=menuitem]')][1]!);
    // Sorting by name works within each parent: Moon comes before Tide, and `high` before `low`
    // beneath it.
    await shows('.outline-name', ['Moon', 'Tide', 'high', 'low']);
  });

  test('stores its height after a drag that moved and was not cancelled', async () => {
    const { config } = await start();
    const drag = (distance: number, ending: string): void => {
      document.querySelector('.outline-sash')!.dispatchEvent(new PointerEvent('pointerdown', { clientY: 900 }));
      document.dispatchEvent(new PointerEvent('pointermove', { clientY: 900 - distance }));
      document.dispatchEvent(new PointerEvent(ending));
    };
    drag(0, 'pointerup');
    drag(30, 'pointercancel');
    drag(800, 'pointerup');
    // The drag without movement and the cancelled one store nothing. The last asks for more than
    // the panel's 500 pixels and is held back so that `MIN_TREE_PX` remains.
    expect(config.update.mock.calls).toEqual([[{ outlineHeight: 500 - MIN_TREE_PX }]]);
  });
});
