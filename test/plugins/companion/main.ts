/** A panel with a button for each of the product's host services. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

type Call = Invocation['call'];

const RUNTIME = 'http://managed-agent-runtime.invalid';

const START = {
  configurationId: 'first',
  owner: { instanceId: 'one', scope: 'workspace', attempt: null },
  profileId: 'default',
  config: {
    provider: {
      local: {
        npm: '@ai-sdk/openai-compatible',
        options: { baseURL: 'http://127.0.0.1:9/v1' },
        models: { small: { name: 'Small' } },
      },
    },
  },
  instructions: 'Be brief.',
};

export const activate = plugin((client) => {
  createViews(client).panel('companion', async (view) => {
    await client.call('settings.set', 'storage', 'garden');
    const service = (call: Call, id: string, operation: string, input: unknown = null, options = {}) =>
      call('hostservice.call', id, operation, input, options);
    const actions: Record<string, (call: Call) => Promise<unknown>> = {
      Read: (call) => service(call, 'memory', 'search', { text: 'tide' }),
      Write: (call) => service(call, 'memory', 'write', { note: 'High water' }),
      'Write once': (call) =>
        service(call, 'memory', 'write', { note: 'Low water' }, { idempotencyKey: 'k'.repeat(43) }),
      async 'Add keys'(call) {
        const { value } = await service(call, 'keys', 'listKeys');
        const [first] = value.entries;
        const { outcome, code } = await service(call, 'keys', 'addKey', first.entryRef);
        return `${first.displayName}: ${code ?? outcome}`;
      },
      Start: (call) => service(call, 'runtime', 'start', START),
      // The stand-in for the runtime never says then that it listens.
      'Start without end': (call) =>
        service(call, 'runtime', 'start', { ...START, config: { ...START.config, username: 'silent' } }),
      Models: (call) => call('http.request', { url: `${RUNTIME}/provider`, method: 'GET' }),
      Config: (call) => call('http.request', { url: `${RUNTIME}/config`, method: 'GET' }),
      async Session(call) {
        const { value } = await service(call, 'runtime', 'present', { sessionId: 'ses_1' });
        await call('terminal.launchPrepared', { prepared: value.runToken, title: 'Session' });
        return 'opened';
      },
      Stop: (call) => service(call, 'runtime', 'stop'),
    };

    const button = (label: string) => {
      const click = async (_data: unknown, { call }: Invocation) => {
        const answer = await actions[label]!(call).catch((error: Error) => error.message);
        view.fill('status', `${label}: ${typeof answer === 'string' ? answer : JSON.stringify(answer)}`);
      };
      return h(
        'button',
        { class: 'v-btn', on: { click: [click, { actionSlots: ['dialog', 'terminal-launch'] }] } },
        label,
      );
    };
    view.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        ...Object.keys(actions).map(button),
        h('p', { class: 'v-hint', role: 'status', as: 'status' }, 'ready'),
      ),
    );
  });
});
