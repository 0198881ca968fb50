/** A panel whose buttons talk to two servers. Its status is JSON: how often a button was pressed, and the outcome. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

type Call = Invocation['call'];
// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * The body has no password in it. The scope `api` in server.ts places the slot `password` at
 * `/password` of this JSON, and the deeds bind a reference to it.
 */
const BIND = { method: 'POST', body: '{"user":"ada"}' } as const;

export const activate = plugin((client) => {
  // What each stream brought, in order and by its id: the text of a chunk, or the name of any
  // other event, such as `done`.
  const streams = new Map<string, string[]>();
  // The waiter of each stream in `hear`. There is room for one per id, and a second would take the
  // place of the first.
  const woken = new Map<string, () => void>();
  client.on('http-stream', ({ streamId, event, text }) => {
    // Events of an id without a list are dropped, so a deed has to set the list before it calls
    // `http.streamStart`.
    streams.get(streamId)?.push(event === 'chunk' ? text : event);
    woken.get(streamId)?.();
  });

  createViews(client).panel('courier', async (view) => {
    // Both origins come from settings whose defaults `bundleCourier` writes. Only the first is in
    // the declared scope `api`.
    const [server, other] = [await client.call('settings.get', 'server'), await client.call('settings.get', 'other')];
    const [root] = await client.call('workspace.roots');
    // Turns a rejection into its message, so that a failed deed has an outcome to show.
    const outcomeOf = (call: Promise<unknown>): Promise<unknown> => call.catch((error: Error) => error.message);
    // A refused `http.request` tells of it in the `error` of its answer, so nothing is caught
    // here.
    const errorOf = async (call: Call, url: string) => (await call('http.request', { url })).error;
    const token = async (call: Call) => call('secrets.ref', 'token', { root });
    let presses = 0;
    // The transfer made last, shared by the deeds that save and download. `Stop saving` needs
    // `Begin saving` to have been pressed before it.
    let transfer: unknown;

    async function hear(id: string, until: string): Promise<string[]> {
      const heard = streams.get(id)!;
      // Looks at the list before it waits, so an event that came earlier isn't missed, and looks
      // again after each one, as it may not be the one awaited. Nothing can slip in between,
      // because the resolver is set in the same turn as the check.
      while (!heard.includes(until)) await new Promise<void>((resolve) => woken.set(id, resolve));
      return heard;
    }

    // Passes the revision seen last to each watch, and ends with the first view that satisfies
    // `until`, which may be the snapshot itself.
    async function follow(call: Call, until: (view: Loose) => boolean): Promise<unknown> {
      let seen = await call('http.transfer.snapshot', transfer);
      while (!until(seen)) seen = await call('http.transfer.watch', transfer, seen.revision);
      return seen;
    }

    async function save(call: Call): Promise<void> {
      const target = await call('ui.pickSaveTarget', 'large.bin');
      ({ transfer } = await call('http.transfer.create', 'api', `${server}/large`, target));
      await call('http.transfer.start', transfer, 0);
    }

    const deeds: Readonly<Record<string, (call: Call) => Promise<unknown>>> = {
      async Request(call) {
        const answer = await call('http.request', { url: `${server}/plain`, method: 'POST', body: 'hello' }, 'one');
        // Not awaited yet: the server leaves `/never` open, and it is the cancel below, by the id
        // `two`, that has to end the request.
        const slow = outcomeOf(call('http.request', { url: `${server}/never` }, 'two'));
        await call('http.cancel', 'two');
        return { answer, cancelled: ((await slow) as Loose).error };
      },
      async Stream(call) {
        // Both streams begin with the same chunk. `short` then ends by itself, while `long` stays
        // open until it is cancelled.
        for (const id of ['short', 'long']) {
          streams.set(id, []);
          await call('http.streamStart', id, { url: `${server}/${id}` });
        }
        const heard = await hear('short', 'done');
        await hear('long', 'first');
        await call('http.streamCancel', 'long');
        return { heard, long: streams.get('long') };
      },
      // Returns with the stream still open and cancels it nowhere, so the server's `listeners`
      // tells whether it is still held.
      async Listen(call) {
        streams.set('kept', []);
        await call('http.streamStart', 'kept', { url: `${server}/long` });
        await hear('kept', 'first');
      },
      // Tries another port and a link-local address, each directly and through a redirect. The
      // redirects start at the declared origin, so their refusal has to come when they are
      // followed.
      Forbidden: async (call) => ({
        port: await errorOf(call, other),
        metadata: await errorOf(call, 'http://169.254.169.254/'),
        toPort: await errorOf(call, `${server}/redirect?to=${other}`),
        toMetadata: await errorOf(call, `${server}/redirect?to=http://169.254.169.254/`),
      }),
      // The scope `added` is declared without an origin. `Ask` hands over a URL with a path, while
      // `Give up` names the bare origin.
      Ask: (call) => call('http.grantOrigin', 'added', `${server}/any/path`),
      Use: async (call) => (await call('http.scopedRequest', 'added', `${server}/plain`)).status,
      'Give up': (call) => call('http.revokeOrigin', 'added', server),
      async Keep(call) {
        // Says what the plugin believes is stored, or `absent` for nothing, so that the host can
        // refuse the change if that is no longer so.
        const expected = (await token(call)) ?? 'absent';
        // `field` is the handle of the password input drawn below. The plugin passes that name and
        // not the typed text.
        const change = { slotId: 'token', selector: { root }, expected, value: { draft: 'field' } };
        await call('secrets.applyMany', [change]);
      },
      async 'Log in'(call) {
        const bindings = { password: { secret: await token(call) } };
        const options = { ...BIND, bindings, responseCaptureIds: ['session'] };
        const { body, captures, cookies } = await call('http.scopedRequest', 'api', `${server}/login`, options);
        // The login's answer was captured under `session`, and its reference is bound to the slot
        // of that name, which server.ts places in the authorization header as a bearer token.
        const captured = { session: { captured: captures[0].ref } };
        const { status } = await call('http.scopedRequest', 'api', `${server}/me`, { bindings: captured });
        return { body, cookies, status };
      },
      // The server sends the body back with the password in it, so the outcome shows what becomes
      // of a secret in an answer.
      async Echo(call) {
        const options = { ...BIND, bindings: { password: { secret: await token(call) } } };
        return outcomeOf(call('http.scopedRequest', 'api', `${server}/echo`, options));
      },
      // Uses what is typed in the field without keeping it first. The marker in the header stands
      // where the text belongs, and only `/name` is asked for.
      async 'Try typed'(call) {
        const request = { url: `${server}/me`, headers: { Authorization: 'Bearer {{vorn-secret-draft}}' } };
        return call('secrets.testDraft', 'field', request, { id: 'name', pointers: ['/name'] });
      },
      async Save(call) {
        await save(call);
        return follow(client.call, ({ state }) => state !== 'running');
      },
      // Answers as soon as bytes have come, with the transfer still under way: the server holds
      // `/large` back after eight pieces until `finish` is called.
      async 'Begin saving'(call) {
        await save(call);
        const { state } = (await follow(client.call, ({ receivedBytes }) => receivedBytes > 0)) as Loose;
        return state;
      },
      'Stop saving': (call) => call('http.transfer.cancel', transfer),
      async Download(call) {
        ({ transfer } = await call('http.download', 'api', `${server}/plain`));
        await call('http.transfer.start', transfer, 0);
        // The claim takes the revision of the view in which the transfer had stopped running, so
        // it has to wait for that view.
        const { revision } = (await follow(call, ({ state }) => state !== 'running')) as Loose;
        return call('resource.readText', await call('http.transfer.claim', transfer, revision));
      },
      async Compute(call) {
        const notebook = (operation: string, more = {}) =>
          call('workspace.notebookIn', root, { id: 'far', operation, ...more });
        const run = async (source: string) => {
          // Answers the first output that isn't `done` and leaves any after it. A poll that brings
          // none is followed by another at once.
          await notebook('execute', { source });
          // What is left of the run before comes first: that it is done.
          for (;;) for (const output of (await notebook('poll')).outputs) if (output.type !== 'done') return output;
        };
        // The second server is reached through the notebook here, while `Forbidden` tries it with
        // `http.request`.
        await notebook('start', { server: { url: other, secret: await token(call) } });
        const { data } = await run('6 * 7');
        // The server was started with its token, without the scheme under which that is kept.
        const startOfServer = "import os; print(open(f'/proc/{os.getppid()}/cmdline').read())";
        const told = await run(startOfServer).then(JSON.stringify, ({ message }: Error) => message);
        return `${data['text/plain']}, then ${told}`;
      },
      async Product(call) {
        const { stdout } = await call('git.run', ['status', '--porcelain'], null);
        const image = { ref: await call('resource.snapshot', root, 'dot.png'), mime: 'image/png' };
        // Refers to the picture by its place in the list that goes with the request.
        const body = '{"image":"vorn-resource-part:0"}';
        // The picture is looked through first, for which the host may have to start a process.
        const request = { url: `${server}/plain`, method: 'POST', body, timeoutMs: 60_000 };
        return { stdout, status: (await call('http.requestResources', request, [image])).status };
      },
    };

    function button(label: string) {
      // A failed deed counts as a press too and writes its message. A deed without a result gives
      // null, as in `[1,null]`, because undefined isn't JSON.
      const click = async (_data: unknown, { call }: Invocation): Promise<void> => {
        const outcome = await outcomeOf(deeds[label]!(call));
        view.fill('status', JSON.stringify([(presses += 1), outcome ?? null]));
      };
      return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['dialog', 'picker'] }] } }, label);
    }

    view.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        h('input', {
          class: 'v-input',
          'aria-label': 'Token',
          type: 'password',
          ops: [{ op: 'secret', handle: 'field' }],
        }),
        ...Object.keys(deeds).map(button),
        h('p', { class: 'v-hint', role: 'status', as: 'status' }, '[0,null]'),
      ),
    );
  });
});
