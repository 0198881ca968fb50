/** A panel with a button for each of the product's host services. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

type Call = Invocation['call'];

/** The longest that a click may take, less a little. */
const CLICK_MS = 25_000;
const RUNTIME = 'http://managed-agent-runtime.invalid';

/**
 * `more` is spread after `model` and `provider`, so a key of the same name in it would replace
 * them. The model's address is read at the moment of the call.
 */
const startWith = (model: string, more: object = {}) => ({
  configurationId: 'first',
  owner: { instanceId: 'one', scope: 'workspace', attempt: null },
  profileId: 'default',
  config: {
    model: 'local/small',
    provider: {
      local: {
        npm: '@ai-sdk/openai-compatible',
        options: { baseURL: `${model}/v1`, apiKey: 'made-up-key' },
        models: { small: { name: 'Small' } },
      },
    },
    ...more,
  },
  instructions: 'Be brief.',
});

/**
 * A single rule whose pattern matches every path and which excludes nothing.
 */
const ANY_CHANGE = {
  format: 'agent-change-policy@1',
  rules: [
    {
      id: 'all',
      include: ['**'],
      exclude: [],
      content: 'opaque-bytes',
      executable: 'allow-toggle',
      operations: ['create', 'delete', 'rename', 'replace'],
    },
  ],
};

/** A refusal is an answer with a code. */
// oxlint-disable-next-line typescript/no-explicit-any
function valueOf(answer: any): any {
  // Thrown, a refusal ends the action at once, and the button shows its code and detail as the
  // answer.
  if (!answer.ok) throw new Error(`${answer.code}: ${answer.detail}`);
  return answer.value;
}

export const activate = plugin((client) => {
  createViews(client).panel('companion', async (view) => {
    await client.call('settings.set', 'storage', 'garden');
    // Takes the `call` to use as an argument, so that each action chooses between the one of its
    // click and the one that outlasts it.
    const service = (call: Call, id: string, operation: string, input: unknown = null, options = {}) =>
      call('hostservice.call', id, operation, input, options);
    // All buttons of the view share these two. The input rewrites `model`, which the next start
    // reads; `Work` rewrites `session`, which `Session` presents.
    let model = 'http://127.0.0.1:9';
    let session = 'ses_1';

    /** These outlast the click that began them. */
    const { call: background } = client;

    // It may wait for 120 seconds, far longer than a click, and therefore goes through
    // `background`.
    async function ask(path: string, body: object) {
      const headers = { 'content-type': 'application/json' };
      const request = { url: RUNTIME + path, method: 'POST', headers, body: JSON.stringify(body), timeoutMs: 120_000 };
      return JSON.parse((await background('http.request', request)).body);
    }

    // The keys are both the labels of the buttons and their order in the panel.
    const actions: Record<string, (call: Call) => Promise<unknown>> = {
      Read: (call) => service(call, 'memory', 'search', { text: 'tide' }),
      Write: (call) => service(call, 'memory', 'write', { note: 'High water' }),
      'Write once': (call) =>
        service(call, 'memory', 'write', { note: 'Low water' }, { idempotencyKey: 'k'.repeat(43) }),
      async 'Add keys'(call) {
        const { value } = await service(call, 'keys', 'listKeys');
        const [first] = value.entries;
        const { outcome, code } = await service(call, 'keys', 'addKey', first.entryRef);
        // A code, where there is one, is shown rather than the outcome.
        return `${first.displayName}: ${code ?? outcome}`;
      },
      Install: () => background('managedRuntimes.ensureOpenCode'),
      Start: () => service(background, 'runtime', 'start', startWith(model)),
      // The stand-in for the runtime never says then that it listens.
      'Start without end': (call) => service(call, 'runtime', 'start', startWith(model, { username: 'silent' })),
      /** The agent writes into a copy of the project. */
      async Work() {
        const [root] = await background('workspace.roots');
        // Git ends its output with a line break, which has to be trimmed before the hash goes into
        // `baseRevision`.
        const { stdout } = await background('git.run', ['rev-parse', 'HEAD'], null);
        const opened = await background('agents.workspace.open', root, {
          taskId: 'tide',
          attemptId: 'first',
          mode: 'isolated',
          automation: false,
          baseRevision: `git:${stdout.trim()}`,
          writePolicy: ANY_CHANGE,
        });
        // The lease stands for the opened copy in the later calls: it is bound to the runtime
        // first and scanned last.
        const { lease } = valueOf(opened);
        const { token } = valueOf(await background('agents.workspace.bindRuntime', lease));
        // The parentheses make this an assignment to the outer `session`; without them the brace
        // would open a block. The runtime gets the token as its directory, not a path.
        ({ id: session } = await ask(`/session?directory=${token}`, {}));
        await ask(`/session/${session}/message?directory=${token}`, {
          parts: [{ type: 'text', text: 'Write down the tide.' }],
        });
        // Scanned only after the message has been answered, so that what the agent wrote by then
        // is in the review.
        const { review } = valueOf(await background('agents.workspace.scan', lease));
        return review.entries.map(({ kind, path }: { kind: string; path: string }) => `${kind} ${path}`).join(', ');
      },
      Models: (call) => call('http.request', { url: `${RUNTIME}/provider`, method: 'GET' }),
      Config: (call) => call('http.request', { url: `${RUNTIME}/config`, method: 'GET' }),
      async Session(call) {
        const { value } = await service(call, 'runtime', 'present', { sessionId: session });
        await call('terminal.launchPrepared', { prepared: value.runToken, title: 'Session' });
        return 'opened';
      },
      Stop: (call) => service(call, 'runtime', 'stop'),
    };

    const button = (label: string) => {
      const click = async (_data: unknown, { call }: Invocation) => {
        // Failure and success both become a text here, so a rejected action is shown like an
        // answer. A string stays as it is, and other values are shown as JSON.
        const work = actions[label]!(call).then(
          (answer) => (typeof answer === 'string' ? answer : JSON.stringify(answer)),
          (error: Error) => error.message,
        );
        const shown = work.then((answer) => view.fill('status', `${label}: ${answer}`));
        // After 25 seconds the click ends, but the work isn't cancelled: `shown` still fills the
        // status when a late answer comes.
        await Promise.race([shown, new Promise((resolve) => setTimeout(resolve, CLICK_MS))]);
      };
      return h(
        'button',
        { class: 'v-btn', on: { click: [click, { actionSlots: ['dialog', 'terminal-launch'] }] } },
        label,
      );
    };
    // `as` gives the paragraph the name by which `view.fill` finds it. The input changes `model`
    // with each input event and starts nothing by itself.
    view.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        ...Object.keys(actions).map(button),
        h('input', { class: 'v-input', 'aria-label': 'Model', on: { input: ({ value }) => void (model = value) } }),
        h('p', { class: 'v-hint', role: 'status', as: 'status' }, 'ready'),
      ),
    );
  });
});
