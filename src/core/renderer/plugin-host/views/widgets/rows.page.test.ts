/*
 * Checks lists, trees and the plugin's answers to the host in a real browser page. The tests play
 * the plugin themselves: they mount operations, collect the events or messages that ask for data,
 * and answer them by hand, so they decide when an answer is late, stale, wrong or absent. Keys and
 * clicks go through the browser, and the checks read the resulting text, focus and events.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { child } from '../host/testing.ts';
import { neededRange, viewportRange } from './list/ranges.ts';
import { component, createWidgetHost, listen, texts } from './testing.ts';

const classes = { row: 'v-row', selected: 'on', focused: 'at', spacer: 'gap', empty: 'none' };
const base = { total: 10_000, rowHeightPx: 20, overscan: 5, windowRows: 40, classes, labels: { empty: 'None' } };

// With 20px rows, a height of 200 shows 11 rows, one of them cut. At 400 the first is row 20, and
// five more on either side give 15 and 21. At a height of 720 there are 37 in sight, which leaves
// three of the 40 to spare, one of them above. At 1000 nothing is spare. A position of 1900 counts
// as 1800, the lowest for 100 rows: row 90 less five, and on to the end.
test.each([
  [1900, 200, { first: 85, count: 15 }],
  [400, 200, { first: 15, count: 21 }],
  [400, 720, { first: 19, count: 40 }],
  [400, 1000, { first: 20, count: 40 }],
])('a list at %i, %i high, asks for %j', (scrollTop, height, range) => {
  const spec = { ...base, total: 100 };
  expect(neededRange(spec, viewportRange(spec, scrollTop, height))).toEqual(range);
});

async function openList(more: object = {}) {
  const draw = (changes: object = {}) => component(1, 'virtual-list', { ...base, ...more, ...changes });
  const view = await createWidgetHost().mount(
    ...child(1, 'div'),
    { op: 'attr', id: 1, name: 'class', value: 'v-list' },
    draw(),
    ...listen(1, 'list-range', 'list-select', 'keydown'),
  );
  // Answers one range event with the rows it asked for, by default the latest. An earlier index
  // sends a page with an outdated revision.
  function answer(index = -1): Promise<void> {
    const { listRevision: revision, listFirst: first = 0, listCount = 0 } = view.events('list-range').at(index)!.data;
    const rows = Array.from({ length: listCount }, (_, at) => ({ id: `r${first + at}`, label: `Row ${first + at}` }));
    return view.apply(draw({ page: { revision, first, rows } }));
  }
  return { view, draw, answer, list: view.surface.element(1) };
}

test('a list goes to its last row by keys, draws only the newest page, and drops one past its end', async () => {
  const { view, draw, answer, list } = await openList();
  await answer();
  // 10,000 rows of 20px, though only a page of them is drawn.
  expect(list.scrollHeight).toBe(200_000);
  list.focus();
  // The page of the last row hasn't come yet, so Enter has no row to select. The answer to the
  // first event is then stale and must leave the old rows standing.
  await userEvent.keyboard('{End}{Enter}');
  await answer(0);
  expect([texts(list, '[role=option]')[0], view.events('list-select')]).toEqual(['Row 0', []]);
  await answer();
  // ArrowDown on the last row, 9999, goes nowhere, so ArrowUp ends on 9998. The view listens for
  // keydown too, but gets none of the keys that the list uses.
  await userEvent.keyboard('{ArrowDown}{ArrowUp}{Enter}');
  expect([document.activeElement?.textContent, list.scrollHeight]).toEqual(['Row 9998', 200_000]);
  expect([view.events('list-select').map(({ data }) => data), view.events('keydown')]).toEqual([
    [{ rowId: 'r9998' }],
    [],
  ]);

  // The page held starts far past the new end of three rows, so nothing is drawn until a new one
  // is asked for and answered.
  await view.apply(draw({ total: 3 }));
  expect(texts(list, '[role=option]')).toEqual([]);
  await answer();
  expect(texts(list, '[role=option]')).toEqual(['Row 0', 'Row 1', 'Row 2']);
  await view.apply(draw({ total: 0 }));
  expect(list.textContent).toBe('None');
  // When the node becomes plain text, every attribute the list had set must be gone, leaving the
  // class the plugin gave it.
  await view.apply({ op: 'set-text', id: 1, text: 'plain' });
  expect(list.getAttributeNames()).toEqual(['class']);
});

test('a list that shows more rows than a page holds asks once', async () => {
  const { view, answer } = await openList({ windowRows: 5 });
  // The second answer repeats the same page. As five rows never fill the sight, a list that asked
  // whenever rows were missing would ask without end.
  await answer();
  await answer();
  expect(view.events('list-range').length).toBe(1);
});

test('a tree asks for what is opened, and stays open when everything is read again', async () => {
  const { mount, send, messages, providers } = createWidgetHost();
  const source: Record<string, object[]> = {
    top: [
      { id: 'src', label: 'src', hasChildren: true },
      { id: 'a', label: 'a' },
      { id: 'a', label: 'twice' },
    ],
    src: [{ id: 'lib', label: 'lib', hasChildren: true }],
    lib: [{ id: 'b', label: 'b' }],
  };
  let answered = 0;
  // Answers the asks that have come since the last call and returns their node ids, where null
  // stands for the top. The timeout lets the tree draw the answers, and send the asks that follow
  // from them, before the test goes on.
  async function answer(): Promise<unknown[]> {
    const asks = messages('view-tree-children').slice(answered);
    answered += asks.length;
    for (const { requestId, nodeId } of asks)
      providers.trees.viewTreeChildrenResult(requestId, source[nodeId ?? 'top']!);
    await new Promise((resolve) => setTimeout(resolve));
    return asks.map(({ nodeId }) => nodeId);
  }
  const place = { op: 'tree', id: 1, props: { treeId: 'files', expanded: ['src', 'lib'] } } as const;
  const view = await mount(...child(1, 'div'), place, ...listen(1, 'tree-expand', 'tree-select'));
  const tree = view.surface.element(1);
  const cursor = () => document.getElementById(tree.getAttribute('aria-activedescendant')!)?.textContent;
  expect(tree.textContent).toBe('The plugin does not provide this tree.');
  send({ type: 'tree-register', treeId: 'files' });
  await view.apply(place);
  // The children of src are asked for only once the top rows have shown that it exists, hence two
  // rounds. In the rows after them the second row with the id a is left out.
  expect([tree.textContent, await answer(), await answer()]).toEqual(['Loading…', [null], ['src']]);
  expect(texts(tree, '[role=treeitem]')).toEqual(['▾src', '▸lib', 'a']);

  tree.focus();
  // Down to lib, then open, close and open again. The three changes are reported as true, false,
  // true, yet its children are asked for once, as the first ask is still unanswered.
  await userEvent.keyboard('{ArrowDown}{ArrowRight}{ArrowLeft}{ArrowRight}');
  expect([cursor(), await answer()]).toEqual(['…lib', ['lib']]);
  await userEvent.keyboard('{ArrowRight}{Enter}');
  expect(view.events().map(({ data }) => data.expanded ?? data.treeRow)).toEqual([true, false, true, 'b']);

  source['lib']!.push({ id: 'c', label: 'c' });
  // Null makes the whole tree read again. All open nodes are asked for in one round, and neither
  // the open state nor the cursor on b is lost.
  providers.trees.viewTreeInvalidate('files', null);
  expect(await answer()).toEqual([null, 'src', 'lib']);
  expect([texts(tree, '[role=treeitem]'), cursor()]).toEqual([['▾src', '▾lib', 'b', 'c', 'a'], 'b']);
  // A click moves the cursor but selects nothing: the one select counted is that of Enter on b.
  await userEvent.click(tree.lastElementChild!);
  expect([cursor(), view.events('tree-select').length]).toEqual(['a', 1]);

  await view.apply({ op: 'remove', id: 1 });
  providers.trees.viewTreeInvalidate('files', null);
  expect(await answer()).toEqual([]);
});

test('the answers of a plugin to trees, notebooks and completions are judged, and end with the host', async () => {
  const contributes = { notebooks: [{ type: 'book', extensions: ['.book'] }] };
  const { host, send, providers, violations, blocked } = createWidgetHost({}, { contributes });
  const { trees, notebooks } = providers;
  send({ type: 'tree-register', treeId: 't' });
  // Only book is among the contributions, so the second format is refused and reported, and a
  // later request for it gives null.
  for (const format of ['book', 'other']) send({ type: 'notebook-register', format });
  // Tree asks share one count across children and reveals, which is why the reveal is number 3.
  // Notebook reads, notebook writes and completions each count from 1.
  const asks = [
    trees.askTreeChildren('v', 't', null),
    trees.askTreeChildren('v', 't', 'a'),
    trees.askTreeReveal('v', 't', 'a'),
    trees.askTreeChildren('v', 'unknown', null),
    notebooks.deserializeNotebook('book', '/a.book', '{}'),
    notebooks.deserializeNotebook('book', '/a.book', '{}'),
    notebooks.deserializeNotebook('other', '/a.book', '{}'),
    notebooks.serializeNotebook('book', '/a.book', {}).catch(String),
    providers.completeEditor('v', 1, 'se', 2, true),
    providers.completeEditor('v', 1, 'sel', 3, true),
  ];
  // One row too many: the entire answer is refused, not cut to size.
  trees.viewTreeChildrenResult(
    'tree:1',
    Array.from({ length: 2001 }, () => ({ id: 'a', label: 'a' })),
  );
  trees.viewTreeChildrenResult('tree:2', null, 'offline');
  trees.viewTreeRevealResult('reveal:3', ['top', 'a']);
  notebooks.notebookDeserializeResult('nbdes:1', { cells: [] });
  notebooks.notebookDeserializeResult('nbdes:2', 'text');
  notebooks.notebookSerializeResult('nbser:1', null, 'broken');
  send({ type: 'editor-complete-result', requestId: 'complete:1', from: 0, options: [] });
  // The second completion was never answered. Without the end of the host its promise would stay
  // open and the wait below would hang.
  await host.dispose();
  // In the order of the asks. A refused read gives null, whereas a failed write rejects, here
  // turned into text by its catch.
  const answers = [
    null,
    null,
    ['top', 'a'],
    null,
    { cells: [] },
    null,
    null,
    'Error: broken',
    { from: 0, options: [] },
    null,
  ];
  expect(await Promise.all(asks)).toEqual(answers);
  expect([...violations, ...blocked]).toEqual([
    'sample registered an undeclared notebook format: other',
    'sample: a tree source returned 2001 rows in one answer',
    'sample: tree children refused: offline',
  ]);
});
