/** Three panels that between them show every widget of the window. */
import { plugin, type Client } from '../client.ts';
import { component, createViews, editor, h, splitPane, type View } from '../view-builder.ts';

const COMMITS = 50_000;
const status = () => h('p', { class: 'v-hint', role: 'status', as: 'status' }, 'Nothing chosen');

export const activate = plugin((client) => {
  const views = createViews(client);
  client.send({ type: 'tree-register', treeId: 'files' });
  client.on('view-tree-children', ({ requestId, nodeId }) => void answerChildren(client, requestId, nodeId));
  client.on('editor-complete', ({ pos }) => ({ from: pos, options: [{ label: 'fathoms' }] }));
  views.panel('history', drawHistory);
  views.panel('changes', drawChanges);
  views.panel('output', (view) => drawOutput(view, client));
});

async function answerChildren({ call }: Client, requestId: string, folder: string | null): Promise<void> {
  const [root] = await call('workspace.roots');
  const entries: { name: string; path: string; type: string }[] = await call('fs.readDirIn', root, folder ?? '');
  const rows = entries.map(({ name, path, type }) => ({ id: path, label: name, hasChildren: type === 'directory' }));
  await call('view.treeChildren', requestId, rows);
}

function drawHistory(view: View): void {
  const classes = { row: 'commit', selected: 'chosen', focused: 'cursor', spacer: 'gap', empty: 'none' };
  const geometry = { total: COMMITS, rowHeightPx: 24, overscan: 10, windowRows: 100 };
  const list = (more = {}) => component('virtual-list', { ...geometry, classes, labels: { empty: 'None' }, ...more });
  function onRange({ listRevision: revision, listFirst: first, listCount: length }: Record<string, number>): void {
    const numbers = Array.from({ length: length! }, (_, offset) => first! + offset + 1);
    const rows = numbers.map((number) => ({ id: `c${number}`, label: `Commit ${number}`, detail: 'Ann' }));
    view.change('list', list({ page: { revision, first, rows } }));
  }
  function laneRow(label: string, lane: number, beforeLanes: number[], parentLanes: number[], more: object) {
    const lanes = { laneCount: 2, lane, beforeLanes, parentLanes, afterLanes: [], mergedFrom: [], marker: 'normal' };
    const graph = component('lane-graph', { ...lanes, accessibility: { decorative: true }, ...more });
    return h('div', { style: 'display: flex; align-items: center; gap: 4px' }, h('span', { ops: [graph] }), label);
  }
  const say = (text: string): void => view.fill('status', text);
  view.draw(
    h(
      'div',
      { style: 'padding: 4px 8px' },
      laneRow('Merge the keel', 0, [], [0, 1], { marker: 'merge' }),
      laneRow('Lay the keel', 1, [0, 1], [1], { afterLanes: [0] }),
      laneRow('Draw the lines', 0, [0], [], { mergedFrom: [1] }),
      status(),
    ),
    splitPane(
      view,
      h('div', {
        as: 'list',
        'aria-label': 'Commits',
        ops: [list()],
        on: { 'list-range': onRange, 'list-select': ({ rowId }) => say(`Chose ${rowId}`) },
      }),
      h('div', {
        'aria-label': 'Files',
        ops: [{ op: 'tree', props: { treeId: 'files' } }],
        on: { 'tree-select': ({ treeRow }) => say(`Chose ${treeRow}`) },
      }),
    ),
  );
}

function drawChanges(view: View): void {
  const say = (text: string): void => view.fill('status', text);
  const rows = [
    { kind: 'hunk', text: '@@ -9,2 +9,2 @@' },
    { kind: 'ctx', oldLine: 9, newLine: 9, text: 'const beam = 4;' },
    { kind: 'del', oldLine: 10, text: 'const draught = 2;' },
    { kind: 'add', newLine: 10, text: 'const draught = 3;', anchor: true },
  ];
  const classes = { row: 'row', lineNumber: 'number', text: 'text', anchor: 'anchor' };
  const diff = component('diff', { rows, classes, anchorTitle: 'Comment' });
  function suggest({ value, inputRevision }: { value: string; inputRevision: number }): void {
    const names = ['Ann', 'Anders', 'Bo'].filter((name) => name.startsWith(value));
    const items = names.map((name) => ({ id: name, label: name, detail: 'crew', insertText: name }));
    const set = { inputRevision, replaceFrom: 0, replaceTo: value.length, items };
    view.change('reviewer', component('suggestions', items.length > 0 ? set : null));
  }
  const field = { class: 'v-input', 'aria-label': 'Reviewer', placeholder: 'Reviewer', as: 'reviewer' };
  view.draw(
    h(
      'div',
      { class: 'v-panel v-form' },
      h('input', { ...field, on: { input: suggest, suggestion: ({ suggestionId }) => say(`Asked ${suggestionId}`) } }),
      status(),
      h('div', { ops: [diff], on: { 'diff-anchor': ({ diffRow }) => say(`Row ${diffRow}`) } }),
      editor({ value: 'depth = 2', placeholder: 'Source', completion: true }, { as: 'source' }),
      h('div', { as: 'review', on: { click: () => ({ inlineDiffOutcome: 'applied' }) } }),
    ),
  );
  const revision = { documentId: 'hull', documentRevision: '1', artifactDigest: 'proposal' };
  const review = {
    revision,
    current: { ...revision },
    hunks: [{ id: 'depth', before: 'depth = 2', after: 'depth = 3' }],
    labels: { accept: 'Accept', discard: 'Discard', stale: 'The text has changed' },
    placement: { kind: 'editor', nodeId: view.ids['source'] },
  };
  view.change('review', component('inline-diff-review', review));
}

async function drawOutput(view: View, { call }: Client): Promise<void> {
  const [root] = await call('workspace.roots');
  const ref = await call('textStream.create', { mode: 'log' });
  const output: string = await call('fs.readTextIn', root, 'build.log');
  const classes = { line: 'line', match: 'match', cut: 'cut', ansiPrefix: 'ansi-' };
  const labels = { cut: 'Older lines were dropped', empty: 'No output yet' };
  const log = (query: string) =>
    component('text-log', { ref, query, timestamps: false, follow: true, lineCap: 100_000, classes, labels });
  async function flood(megabytes: number): Promise<void> {
    // As much as one read of a full pipe gives.
    const piece = output.repeat(Math.floor((64 * 1024) / output.length));
    for (let bytes = 0; bytes < megabytes * 1024 * 1024; bytes += piece.length)
      await call('textStream.append', ref, piece);
    await call('textStream.append', ref, 'Launched\n');
  }
  function floodButton(label: string, megabytes: number) {
    const click = () => void flood(megabytes).catch((error: Error) => view.fill('status', error.message));
    return h('button', { class: 'v-btn', on: { click } }, label);
  }
  const resource = async (path: string, kind: string) => ({
    ops: [{ op: 'resource-text', ref: await call('resource.snapshot', root, path), kind }],
  });
  const onCounts = ({ logMatches, logLines }: Record<string, number>): void =>
    view.fill('status', `${logMatches} of ${logLines}`);
  view.draw(
    h(
      'div',
      { class: 'v-toolbar', style: 'padding: 4px 8px' },
      h('input', {
        class: 'v-input',
        'aria-label': 'Find',
        on: { input: ({ value }) => view.change('log', log(value)) },
      }),
      floodButton('Flood', 20),
      // A little more than the log keeps.
      floodButton('Spill', 8),
    ),
    h('div', { style: 'padding: 0 8px' }, status()),
    splitPane(
      view,
      h('div', { as: 'log', 'aria-label': 'Build', ops: [log('')], on: { 'text-log': onCounts } }),
      h('div', await resource('hull.diff', 'diff')),
    ),
    h('div', { style: 'padding: 0 8px', ...(await resource('notes.md', 'markdown')) }),
  );
  await call('textStream.append', ref, output);
}
