/*
 * Drives the view in a browser page with real keys and clicks, and checks the classifiers on plain
 * strings. The first two tests share `openView`, which mounts the view and gathers opened places
 * and notices in one list, `told`, in the order they happen. The searches and the language server
 * are small fakes whose answers depend on how often they are asked, so the tests can tell a kept
 * result from a new one.
 */
import { expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../../ui/kit/styles.ts';
import { range } from '../../code/testing.ts';
import type { ReferenceEntry, ReferenceSearch } from '../contract.ts';
import { classifyReference, isTestFilePath } from './classification.ts';
import { createHierarchySession, hierarchyNode } from './hierarchy-session.ts';
import { ReferencesView } from './references-view.ts';

function openView() {
  // `press` finds buttons by their English titles, and the expected texts are English too.
  setLanguage('en');
  const told: string[] = [];
  const view = new ReferencesView({
    displayPath: (path) => path.slice(3),
    notify: (message) => told.push(message),
    openLocation: (path, { start }) => void told.push(`${path}:${start.line}`),
  });
  Object.assign(view.el.style, { height: '480px', width: '300px' });
  document.body.append(view.header, view.el);
  onTestFinished(() => view.dispose());
  // Leaves out what is not visible, so the hidden panes and closed groups do not count in the
  // expectations.
  const all = (selector: string) =>
    [...view.el.querySelectorAll<HTMLElement>(selector)].filter((each) => each.checkVisibility());
  const texts = (selector: string) => all(selector).map(({ textContent }) => textContent);
  const press = (name: string) => view.header.querySelector<HTMLElement>(`[title="${name}"]`)!.click();
  return { view, told, all, texts, press };
}

function search(id: number, count: number, afterRefresh = count): ReferenceSearch {
  const entry = (line: number): ReferenceEntry => ({
    filePath: '/w/a.ts',
    range: range(line, 0, 1),
    lineText: 'x',
    kind: line === 0 ? 'write' : 'read',
  });
  const entries = Array.from({ length: count }, (_, line) => entry(line));
  return { id, symbol: `s${id}`, entries, truncated: false, rerun: async () => search(id, afterRefresh) };
}

test('of 10,000 references few are in the page; each search comes back as it was left', async () => {
  const { view, told, all, texts, press } = openView();
  const selected = () => texts('[aria-selected=true] > .reference-label');
  view.showReferences(search(1, 10_000, 1), () => true);
  await expect.poll(() => texts('.reference-counter')).toEqual(['10000 references in 1 file']);
  await userEvent.keyboard('{End}{ArrowUp}{Enter}');
  expect([told, all('.reference-row').length < 40]).toEqual([['/w/a.ts:9998'], true]);
  const [tree] = all('[role=tree]');
  tree!.scrollTop = 24_000;
  view.showReferences(search(2, 2), () => true);
  await expect.poll(() => texts('.reference-label')).toEqual(['Writes', 'a.ts', '1', 'Reads', 'a.ts', '2']);
  // The view's own select lists the searches by id; choosing 1 must bring back both the selected
  // row and the scroll position.
  await userEvent.selectOptions(all('select')[0]!, '1');
  await expect.poll(selected).toEqual(['9999']);
  expect(tree!.scrollTop).toBe(24_000);

  all('.v-chip[data-kind=read]')[0]!.click();
  await expect.poll(() => texts('.reference-group > .reference-label')).toEqual(['Reads']);
  press('Refresh');
  await expect.poll(() => texts('.v-chip:enabled')).toEqual(['Writes 1', 'Reads 0']);
  expect([selected(), tree!.scrollTop]).toEqual([[], 0]);
  press('Clear');
  expect(texts('.workbench-empty-message')).toEqual(['No search yet']);
});

test('a hierarchy asks for a level once, again after a failure, and no more once its file has changed', async () => {
  const { view, told, all, texts } = openView();
  const item = (name: string) => ({
    name,
    kind: 12,
    uri: 'file:///w/a.ts',
    range: range(0, 0, 1),
    selectionRange: range(0, 0, 1),
  });
  const asked: string[] = [];
  let text = 'a';
  const ports = {
    platform: 'linux',
    // Reads `text` at each call, so changing the variable later makes the document differ from the
    // one the session began with.
    document: () => ({ filePath: '/w/a.ts', languageId: 'x', text, workspaceFolders: [] }),
    unavailable: () => new Error('changed'),
    async request({ method }: { method: string }) {
      // `push` returns the new length, so the second request fails. The first answers with three
      // callers and those from the third on with none.
      if (asked.push(method) === 2) throw new Error('busy');
      return asked.length > 1
        ? []
        : ['f', 'g', 'h'].map((name) => ({ from: item(name), fromRanges: [range(5, 0, 1)] }));
    },
  };
  view.showHierarchy(createHierarchySession(ports, 'call', [hierarchyNode(item('f'), 'linux')!]), () => true);
  // The root `f` is also its own caller; that inner row gets the recursion mark in place of an
  // arrow.
  await expect.poll(() => texts('.reference-label')).toEqual(['f', 'f', 'g', 'h']);
  expect(texts('.reference-recursive > .reference-twistie')).toEqual(['↻']);
  await userEvent.keyboard('{Home}{ArrowDown}{ArrowDown}{ArrowRight}{ArrowRight}{Enter}');
  expect([texts('.reference-message'), told]).toEqual([
    ['No calls'],
    ['The language server could not answer: busy', '/w/a.ts:5'],
  ]);
  // Outgoing calls cost request 4. Going back to incoming costs none, and `g` is still selected.
  for (const direction of ['outgoing', 'incoming']) await userEvent.click(all(`[data-direction=${direction}]`)[0]!);
  expect([texts('[aria-selected=true] > .reference-label'), asked.length]).toEqual([['g'], 4]);
  text = 'b';
  // `h` has not been opened yet, so it would need a request; the changed text stops it before one
  // is sent.
  all('.reference-twistie').at(-1)!.click();
  await expect.poll(() => told.at(-1)).toContain('changed');
  expect(asked).toHaveLength(4);
});

test.each([
  ['x += 1', 'write'],
  ['a = ++x', 'write'],
  ['f(out x)', 'write'],
  ['layout x', 'read'],
  ['f(a, x = 1)', 'read'],
  ['x == 1', 'read'],
  ['x => 1', 'read'],
  ['import {\n  a,\n  x,', 'import'],
  ["import {\n  a,\n} from 'a'\nf(\n  x,", 'read'],
  ['from a import (\n  x,', 'import'],
])('in %j the name is a %s', (text, kind) => {
  const lines = text.split('\n');
  // The name judged is the first `x` of the last line; the lines before it are context. In `layout
  // x` it is at 7, and the `out` inside the longer word must not make it a write.
  const start = lines.at(-1)!.indexOf('x');
  const facts = { inTestFile: false, isDeclaration: false, lines, range: range(lines.length - 1, start, start + 1) };
  expect(classifyReference(facts)).toBe(kind);
});

test('tests are told by their name or their folder', () => {
  // The first three count as tests. `latest.ts` only ends like one, and a file called just `test`
  // is not one.
  const paths = ['a.test.ts', 'b/Tests\\c.go', 'test_a.py', 'latest.ts', 'test', '//'];
  expect(paths.filter(isTestFilePath)).toEqual(paths.slice(0, 3));
});
