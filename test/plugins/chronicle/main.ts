/** Shows what git says of the project: its commits, files and changes, and all its patches as a log. */
import { plugin, type Client } from '../client.ts';
import { component, createViews, h, splitPane, type View } from '../view-builder.ts';

type Git = (...args: string[]) => Promise<string>;

const status = () => h('p', { class: 'v-hint', role: 'status', as: 'status' }, 'Nothing chosen');
/**
 * Dropping the final newline first avoids an empty last entry. An empty text still gives one empty
 * string.
 */
const linesOf = (text: string): string[] => text.trimEnd().split('\n');

export const activate = plugin((client) => {
  // An exit code other than 0 rejects with what git wrote to stderr, so callers may take the text
  // they get as complete output.
  const git: Git = async (...args) => {
    const { code, stdout, stderr } = await client.call('git.run', args, null);
    if (code !== 0) throw new Error(`git ended with ${code}: ${stderr}`);
    return stdout;
  };
  const views = createViews(client);
  // Sends one level of the tree. For `src/`, the paths `src/a.ts` and `src/lib/b.ts` give the rows
  // `a.ts` and `lib/`.
  async function answerChildren(requestId: string, folder: string): Promise<void> {
    const paths = linesOf(await git('ls-files')).filter((path) => path.startsWith(folder));
    // The slash stays on a folder's name: it marks the row as having children, and makes its id
    // the prefix that the next request comes back with. The set merges the files of one folder
    // into one row.
    const names = new Set(paths.map((path) => /^[^/]+\/?/.exec(path.slice(folder.length))![0]));
    const rows = [...names].map((name) => ({ id: folder + name, label: name, hasChildren: name.endsWith('/') }));
    await client.call('view.treeChildren', requestId, rows);
  }
  client.send({ type: 'tree-register', treeId: 'tracked' });
  // The root has no `nodeId`, and the empty prefix matches every path.
  client.on('view-tree-children', ({ requestId, nodeId }) => void answerChildren(requestId, nodeId ?? ''));
  views.panel('commits', (view) => drawCommits(view, git));
  views.panel('patches', (view) => drawPatches(view, client, git));
});

/** Each lane waits for one commit. */
function laneRows(commits: readonly string[][]) {
  // Holds, by lane, the id of the commit expected there; undefined marks a free lane. This relies
  // on children coming before their parents, which `--topo-order` ensures.
  const waiting: (string | undefined)[] = [];
  const lanesWhere = (test: (id: string) => boolean) => waiting.flatMap((id, lane) => (id && test(id) ? lane : []));
  return commits.map(([id, parentIds = '', subject = '']) => {
    const parents = parentIds.split(' ').filter(Boolean);
    // The first lane that waits for this commit is its own, and others waiting for it join there.
    // A commit that no lane waits for, such as the newest, takes lane 0.
    const [lane = 0, ...mergedFrom] = lanesWhere((each) => each === id);
    const beforeLanes = lanesWhere(() => true).filter((each) => !mergedFrom.includes(each));
    // Cleared before `afterLanes` is taken and before the parents move in, so `afterLanes` holds
    // only the lanes that pass this commit by.
    for (const ended of [lane, ...mergedFrom]) waiting[ended] = undefined;
    const afterLanes = lanesWhere(() => true);
    // The first parent stays in the commit's lane and a second takes the next. A merge of `a` and
    // `b` in lane 0 leaves `[a, b]` waiting. If both have the parent `c`, the list becomes `[c,
    // c]`, and `c` is drawn in lane 0 with `mergedFrom` `[1]`.
    const parentLanes = parents.map((parent, at) => ((waiting[lane + at] = parent), lane + at));
    const lanes = { laneCount: 2, lane, beforeLanes, afterLanes, parentLanes, mergedFrom };
    const marker = parents.length > 1 ? 'merge' : 'normal';
    const graph = component('lane-graph', { ...lanes, marker, accessibility: { decorative: true } });
    return h('div', { style: 'display: flex; align-items: center; gap: 4px' }, h('span', { ops: [graph] }), subject);
  });
}

/** The first hunk of a patch. */
function diffRows(patch: string) {
  const [head = '', ...lines] = linesOf(patch.slice(patch.indexOf('@@')));
  // The header `@@ -3,7 +4,8 @@` gives 3 and 4. Without a header, as for an empty diff, both start
  // at 1.
  let [oldLine = 1, newLine = 1] = [...head.matchAll(/[-+](\d+)/g)].map(([, line]) => Number(line));
  // An added line advances only the new number, a removed one only the old, and a context line
  // both. From 3 and 4, a context line followed by a removal and an addition gives 3/4, then old
  // 4, then new 5.
  const rows = lines.map((line) => {
    const text = line.slice(1);
    if (line.startsWith('+')) return { kind: 'add', newLine: newLine++, text, anchor: true };
    if (line.startsWith('-')) return { kind: 'del', oldLine: oldLine++, text };
    return { kind: 'ctx', oldLine: oldLine++, newLine: newLine++, text };
  });
  return [{ kind: 'hunk', text: head }, ...rows];
}

async function drawCommits(view: View, git: Git): Promise<void> {
  const say = (text: string): void => view.fill('status', text);
  // Tabs part the id, the parents and the subject, because the parents are themselves parted by
  // spaces.
  const commits = linesOf(await git('log', '--topo-order', '--format=%h%x09%p%x09%s')).map((line) => line.split('\t'));
  const rows = diffRows(await git('diff'));
  const classes = { row: 'commit', selected: 'chosen', focused: 'cursor', spacer: 'gap', empty: 'none' };
  const geometry = { total: commits.length, rowHeightPx: 24, overscan: 10, windowRows: 100 };
  const list = (more = {}) => component('virtual-list', { ...geometry, classes, labels: { empty: 'None' }, ...more });
  // The list is drawn with its total alone, and its rows come from here, a range at a time. The
  // revision goes back with the page it belongs to, and a range past the end is cut short by
  // `slice`.
  function onRange({ listRevision: revision, listFirst: first = 0, listCount = 0 }: Record<string, number>): void {
    const page = commits.slice(first, first + listCount).map(([id, , label]) => ({ id, label, detail: id }));
    view.change('list', list({ page: { revision, first, rows: page } }));
  }
  // Stages the changes to tracked files. The client passes the returned object on in its
  // acknowledgement because it has `inlineDiffOutcome`; a git failure is acknowledged as not ok.
  async function accept(): Promise<object> {
    await git('add', '--update');
    return { inlineDiffOutcome: 'applied' };
  }
  const diffClasses = { row: 'row', lineNumber: 'number', text: 'text', anchor: 'anchor' };
  view.draw(
    h('div', { style: 'padding: 4px 8px' }, ...laneRows(commits.slice(0, 4)), status()),
    h('div', {
      as: 'list',
      'aria-label': 'Commits',
      ops: [list()],
      on: { 'list-range': onRange, 'list-select': ({ rowId }) => say(`Chose ${rowId}`) },
    }),
    splitPane(
      view,
      h('div', {
        'aria-label': 'Files',
        ops: [{ op: 'tree', props: { treeId: 'tracked' } }],
        on: { 'tree-select': ({ treeRow }) => say(`Chose ${treeRow}`) },
      }),
      h(
        'div',
        {},
        h('div', {
          as: 'diff',
          ops: [component('diff', { rows, classes: diffClasses, anchorTitle: 'Comment' })],
          on: { 'diff-anchor': ({ diffRow }) => say(`Row ${diffRow}`) },
        }),
        h('div', { as: 'review', on: { click: accept } }),
      ),
    ),
  );
  // Takes the first row of a kind, or an empty text if the diff has none.
  const textOf = (kind: string) => rows.find((row) => row.kind === kind)?.text ?? '';
  const revision = { documentId: 'work', documentRevision: '1', artifactDigest: 'change' };
  const review = {
    revision,
    current: { ...revision },
    hunks: [{ id: 'first', before: textOf('del'), after: textOf('add') }],
    labels: { accept: 'Accept', discard: 'Discard', stale: 'The text has changed' },
  };
  // Comes after the draw, which makes the empty element that this fills.
  view.change('review', component('inline-diff-review', review));
}

async function drawPatches(view: View, { call }: Client, git: Git): Promise<void> {
  // One stream serves the panel: a new query only changes how the log shows it, while `run`
  // appends the whole output once more.
  const ref = await call('textStream.create', { mode: 'log' });
  const classes = { line: 'line', match: 'match', cut: 'cut', ansiPrefix: 'ansi-' };
  const labels = { cut: 'Older lines were dropped', empty: 'No output yet' };
  const log = (query: string) =>
    component('text-log', { ref, query, timestamps: false, follow: true, lineCap: 100_000, classes, labels });
  // Git leaves colours out when it doesn't write to a terminal, so they are forced here for the
  // log's `ansi-` classes.
  const run = async () => call('textStream.append', ref, await git('-c', 'color.ui=always', 'log', '-p'));
  const onCounts = ({ logMatches, logLines }: Record<string, number>): void =>
    view.fill('status', `${logMatches} of ${logLines}`);
  const onQuery = ({ value }: { value: string }): void => view.change('log', log(value));
  view.draw(
    h(
      'div',
      { class: 'v-toolbar', style: 'padding: 4px 8px' },
      h('input', { class: 'v-input', 'aria-label': 'Find', on: { input: onQuery } }),
      h('button', { class: 'v-btn', on: { click: run } }, 'Again'),
    ),
    h('div', { style: 'padding: 0 8px' }, status()),
    h('div', { as: 'log', 'aria-label': 'Patches', ops: [log('')], on: { 'text-log': onCounts } }),
  );
  await run();
}
