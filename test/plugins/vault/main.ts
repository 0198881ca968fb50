/** A panel that saves a note, a setting and a token together, and imports a token from the project. A tab has a letter. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, editor, h } from '../view-builder.ts';

type Call = Invocation['call'];

export const activate = plugin((client) => {
  const views = createViews(client);
  client.command('vault.letter', () =>
    client.send({ type: 'tab-open', localId: 'letter', templateId: 'letter', title: 'Letter', params: {} }),
  );
  views.define('tab', 'letter', async (view) => {
    const document = view.mount.instance.documents.text;
    const { revision } = await client.call('editor.readOwnBuffer', document);
    if (revision === 0) await client.call('editor.initializeOwnBuffer', document, 0, { text: '' });
    view.draw(editor({ document, placeholder: 'Letter' }));
  });
  views.panel('vault', async (view) => {
    let note = '';
    const [root] = await client.call('workspace.roots');
    const begin = async (call: Call) => call('storage.txBegin', await call('storage.revision'));
    const expected = async (call: Call) => (await call('secrets.ref', 'token', { root })) ?? 'absent';

    async function show(call: Call, outcome: string): Promise<void> {
      const transaction = await begin(call);
      const stored = await call('storage.txRead', transaction, 'notes/today.txt');
      await call('storage.txAbort', transaction);
      const token = (await expected(call)) === 'absent' ? 'no token' : 'a token';
      view.fill('status', `${outcome}: ${stored ?? 'no note'}, ${await call('settings.get', 'saves')} saves, ${token}`);
    }

    async function save(call: Call): Promise<void> {
      const saves = await call('settings.get', 'saves');
      const change = { slotId: 'token', selector: { root }, expected: await expected(call), value: { draft: 'field' } };
      const transaction = await begin(call);
      try {
        await call('storage.txWrite', transaction, 'notes/today.txt', note);
        await call('storage.txSetSetting', transaction, 'saves', saves + 1);
        await call('storage.txSecretApply', transaction, change);
        await call('storage.txCommit', transaction);
      } finally {
        await call('storage.txAbort', transaction);
      }
    }

    const importing = (method: string) => async (call: Call) => {
      const [resource, was] = [await call('resource.snapshot', root, 'token.txt'), await expected(call)];
      const answer = await call(method, resource, 'token', { root }, was);
      if (method !== 'secrets.importDraft') return;
      await call('secrets.applyMany', [
        { slotId: 'token', selector: { root }, expected: was, value: { draft: answer.handle } },
      ]);
    };

    function button(label: string, work: (call: Call) => Promise<void>) {
      const click = async (_data: unknown, { call }: Invocation) =>
        show(
          call,
          await work(call).then(
            () => `${label} done`,
            (error: Error) => error.message,
          ),
        );
      return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['dialog'] }] } }, label);
    }

    view.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        h('input', { class: 'v-input', 'aria-label': 'Note', on: { input: ({ value }) => (note = value) } }),
        h('input', {
          class: 'v-input',
          'aria-label': 'Token',
          type: 'password',
          ops: [{ op: 'secret', handle: 'field' }],
        }),
        button('Save', save),
        button('Import', importing('secrets.importResource')),
        button('Import as a draft', importing('secrets.importDraft')),
        h('p', { class: 'v-hint', role: 'status', as: 'status' }),
      ),
    );
    await show(client.call, 'Found');
  });
});
