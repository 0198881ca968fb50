/** A tab that draws much, and again and again. */
import { plugin, type Client } from '../client.ts';
import { component, createViews, editor, h, splitPane, type View } from '../view-builder.ts';

const DOT = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><circle cx="4" cy="4" r="4"/></svg>';
const ignore = (): void => {};

export const activate = plugin((client) => {
  const { call } = client;
  client.command('treadmill.open', () =>
    client.send({ type: 'tab-open', localId: 'mill', templateId: 'mill', title: 'Mill', params: {} }),
  );
  client.send({ type: 'tree-register', treeId: 'steps' });
  client.on('view-tree-children', ({ requestId }) => {
    call('view.treeChildren', requestId, [{ id: 'step', label: 'Step', hasChildren: false }]).catch(ignore);
  });

  createViews(client).define('tab', 'mill', (view) => {
    const applied = () => call('view.measure', view.viewId, view.ids['stage']);
    const button = (label: string, work: () => Promise<unknown> | void) => {
      const click = (): void =>
        void Promise.resolve(work()).then(
          () => view.fill('status', `${label} done`),
          (error: Error) => view.fill('status', error.message),
        );
      return h('button', { class: 'v-btn', 'aria-label': label, on: { click } }, label);
    };
    let isRunning = false;
    const rows = (count: number, round = 0) =>
      Array.from({ length: count }, (_, at) => h('div', { class: 'v-row', title: 'A row' }, `Row ${round + at}`));
    async function redraw(times: number): Promise<void> {
      const [root] = await call('workspace.roots');
      const stream = await call('textStream.create', { mode: 'log' });
      await call('textStream.append', stream, 'A line\n');
      for (let round = 0; round < times; round++) {
        view.fill('stage', ...(await everything(view, client, root, stream)));
        await applied();
      }
    }
    async function run(): Promise<void> {
      isRunning = true;
      // oxlint-disable-next-line no-unmodified-loop-condition
      for (let round = 0; isRunning; round++) {
        view.fill('stage', ...rows(500, round));
        await applied();
      }
    }
    view.draw(
      h(
        'div',
        { class: 'v-toolbar' },
        button('Few', () => redraw(3)),
        button('Many', () => redraw(50)),
        button('Rows', () => view.fill('stage', ...rows(5000))),
        button('Clear', () => view.fill('stage')),
        button('Run', run),
        button('Stop', () => void (isRunning = false)),
        h('span', { role: 'status', as: 'status', class: 'mill-status' }),
      ),
      h('div', { as: 'stage', class: 'mill-stage' }),
    );
  });
});

/** One of each thing that holds more than its nodes. */
async function everything(view: View, { call }: Client, root: unknown, stream: unknown) {
  const node = (...ops: { op: string; [member: string]: unknown }[]) => h('div', { ops, on: { resize: ignore } });
  const list = component('virtual-list', {
    total: 100,
    rowHeightPx: 24,
    overscan: 2,
    windowRows: 100,
    classes: { row: 'row', selected: 'chosen', focused: 'cursor', spacer: 'gap', empty: 'none' },
    labels: { empty: 'None' },
  });
  const log = component('text-log', {
    ref: stream,
    query: '',
    timestamps: false,
    follow: true,
    lineCap: 100,
    classes: { line: 'line', match: 'match', cut: 'cut', ansiPrefix: 'ansi-' },
    labels: { cut: 'Cut', empty: 'Empty' },
  });
  const diff = component('diff', {
    rows: [{ kind: 'add', newLine: 1, text: 'new', anchor: true }],
    classes: { row: 'row', lineNumber: 'number', text: 'text', anchor: 'anchor' },
    anchorTitle: 'Comment',
  });
  const items = [{ id: 'a', label: 'a', insertText: 'a' }];
  return [
    h('input', { ops: [component('suggestions', { inputRevision: 0, replaceFrom: 0, replaceTo: 0, items })] }),
    // No password input: a browser that is driven logs each one, and so keeps it.
    h('textarea', { ops: [{ op: 'secret', handle: 'key' }], on: { input: ignore } }),
    editor({ language: 'sql', value: 'select 1' }, { on: { input: ignore } }),
    node({ op: 'svg', svg: DOT }),
    node({ op: 'markdown', text: 'Some **words**' }),
    node({ op: 'resource-text', ref: await call('resource.snapshot', root, 'a.diff'), kind: 'diff' }),
    node(diff),
    node(log),
    splitPane(view, node(list), node({ op: 'tree', props: { treeId: 'steps' } })),
  ];
}
