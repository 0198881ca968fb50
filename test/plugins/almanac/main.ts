/** A tab with a text of its own, and a table that draws ".csv" files. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, editor, h, type View, type ViewNode } from '../view-builder.ts';

/**
 * What the file editor answers to a 'review' request, or null when there is none. Both texts are
 * compared line by line, and the revision and id go back with the decision.
 */
interface Review {
  readonly base: string;
  readonly proposed: string;
  readonly revision: number;
  readonly reviewId: string;
  readonly elementDecisions?: readonly { readonly id: string }[];
}

export const activate = plugin((client) => {
  const views = createViews(client);
  // Whichever command is run, the same tab opens, with the port that its view shows in the status.
  for (const id of client.init.commands) {
    client.command(id, () => {
      const tab = { localId: 'query', templateId: 'query', title: 'Query', params: { port: 'Brest' } };
      client.send({ type: 'tab-open', ...tab });
    });
  }

  views.define('tab', 'query', async (view) => {
    const { params, restore, documents } = view.mount.instance;
    // Each commit names the revision it builds on and returns the next, so this must always hold
    // the latest one.
    let { revision } = restore;
    let runs: number = restore.state?.runs ?? 0;
    const status = (): string => `${params.port}, runs: ${runs}`;
    // The count goes up before the commit, but the status is filled only after the commit has
    // succeeded.
    async function run(_data: unknown, { call }: Invocation): Promise<void> {
      ({ revision } = await call('view.commitRestore', view.viewId, revision, { runs: ++runs }));
      view.fill('status', status());
    }
    const stored = await client.call('editor.readOwnBuffer', documents.text);
    // Revision 0 marks a buffer that nobody has filled yet. Without the check a restored tab would
    // lose what was typed in it.
    if (stored.revision === 0) await client.call('editor.initializeOwnBuffer', documents.text, 0, { text: 'select ' });
    view.draw(
      h(
        'div',
        { class: 'v-toolbar' },
        h('button', { class: 'v-btn v-primary', on: { click: run } }, 'Run'),
        h('button', { class: 'v-btn', on: { click: (_, { call }) => call('view.closeTab', view.viewId) } }, 'Done'),
        h('span', { class: 'v-hint', role: 'status', as: 'status' }, status()),
      ),
      editor({ document: documents.text, placeholder: 'Query' }),
    );
  });

  const ask = (view: View, operation: object) => client.call('view.fileEditor', view.viewId, operation);

  /** For each row that an agent has changed, what the person can say to it. */
  function reviewed(view: View, { base, proposed, revision, reviewId, elementDecisions = [] }: Review): ViewNode[] {
    const before = base.split('\n');
    const after = proposed.split('\n');
    const changed = after.flatMap((text, line) => (text === before[line] ? [] : [{ id: `row-${line}`, line, text }]));
    const decide = (decision: string, { id, line, text }: (typeof changed)[number]): ViewNode => {
      // Measured on the proposed text, since that is what the edit replaces; the line break stays
      // outside.
      const range = { start: { line, character: 0 }, end: { line, character: text.length } };
      const edits = decision === 'reject' ? [{ range, text: before[line] }] : [];
      // Every changed row is listed, also those decided earlier, while the decisions name just the
      // clicked one.
      const elements = changed.map((each) => ({ id: each.id, kind: 'modified' }));
      const answer = { reviewId, revision, elements, decisions: [{ id, decision }], edits };
      const click = () => ask(view, { kind: 'decide', decision: answer });
      return h('button', { class: 'v-btn', on: { click } }, `${decision} ${text}`);
    };
    return changed
      .filter(({ id }) => !elementDecisions.some((known) => known.id === id))
      .flatMap((row) => [decide('accept', row), decide('reject', row)]);
  }

  // Reads text and review afresh each time, so after a change of any sort it is enough to call it
  // again.
  async function drawTable(view: View): Promise<void> {
    const { text, revision } = await ask(view, { kind: 'snapshot' });
    const review: Review | null = await ask(view, { kind: 'review' });
    const rows: string[][] = text
      .trimEnd()
      .split('\n')
      .map((line: string) => line.split(','));
    // An empty range: as an edit it inserts without replacing, as a problem it marks the start of
    // the line.
    const at = (line: number) => ({ start: { line, character: 0 }, end: { line, character: 0 } });
    // The edit carries the revision that was drawn, as the line number holds only for that text.
    const add = () => ask(view, { kind: 'apply', revision, edits: [{ range: at(rows.length), text: 'Dover,6\n' }] });
    view.draw(
      h(
        'div',
        { class: 'v-toolbar' },
        h('button', { class: 'v-btn', on: { click: add } }, 'Add row'),
        h('button', { class: 'v-btn', on: { click: () => ask(view, { kind: 'source' }) } }, 'Source'),
        ...(review ? reviewed(view, review) : []),
        h('span', { class: 'v-hint' }, `Table of ${view.mount.key.split('/').at(-1)}`),
      ),
      h('table', { class: 'v-table' }, ...rows.map((cells) => h('tr', {}, ...cells.map((cell) => h('td', {}, cell))))),
    );
    const bad = rows.flatMap((cells, line) =>
      cells.length === 2 ? [] : { range: at(line), message: 'Not two cells' },
    );
    await client.call('problems.publish', view.mount.key, bad);
  }

  views.define('file', 'table', async (view) => {
    // Asked for before the first drawing, so that changes made meanwhile are announced too.
    await ask(view, { kind: 'watch', enabled: true });
    await drawTable(view);
  });
  client.on('file-document-changed', ({ viewId }) => void drawTable(views.mounted.get(viewId)!));
  // Three outcomes of a save: "locked.csv" fails with a message, "silent.csv" gets a promise that
  // never settles, any other file gets undefined at once.
  client.on('file-save-request', ({ viewId }) => {
    const path: string = views.mounted.get(viewId)!.mount.key;
    if (path.endsWith('locked.csv')) throw new Error('The table is locked');
    return path.endsWith('silent.csv') ? new Promise(() => {}) : undefined;
  });
  client.on('file-path-changed', ({ viewId, path }) => {
    const view = views.mounted.get(viewId)!;
    // Changed before the drawing, which takes both the file name in the toolbar and the path of
    // the problems from it.
    view.mount.key = path;
    void drawTable(view);
  });
  client.send({ type: 'file-handler-register', handlerId: 'table' });
});
