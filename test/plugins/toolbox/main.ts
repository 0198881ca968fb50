/** A panel whose buttons use the tool and the sidecars of the package in `../processes`. It keeps all that it hears. */
import type { PluginLink } from '#runtime/plugin-worker/contract.ts';
import { plugin, type Call, type Client, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

const GET = { method: 'GET', timeoutMs: 30_000 };
const heard: unknown[] = [];

const refusal = (call: Promise<unknown>): Promise<unknown> => call.catch((error: Error) => error.message);

async function readAll(call: Call, stream: unknown): Promise<string> {
  for (let text = '', cursor = 0; ;) {
    await call('textStream.wait', stream, cursor, 5000);
    const page = await call('textStream.read', stream, cursor);
    if (page.text === '' && page.state !== 'open') return text + (page.failure ?? '');
    [text, cursor] = [text + page.text, page.cursor];
  }
}

function worksOf(client: Client, root: unknown, sidecarHandshake: unknown) {
  const printed: Record<string, string> = {};
  const ends = new Map<string, PromiseWithResolvers<number>>();
  const endOf = (id: string) => ends.get(id) ?? ends.set(id, Promise.withResolvers()).get(id)!;
  client.on('process-output', ({ processId, chunk }) => (printed[processId] = (printed[processId] ?? '') + chunk));
  client.on('process-exit', ({ processId, code }) => endOf(processId).resolve(code));
  let sidecar = { handle: '' };
  let requests = 0;
  const ask = async (call: Call, path: string, request: object = GET, ...bindings: object[]) =>
    JSON.parse((await call('process.sidecarCall', sidecar, path, request, `r${++requests}`, ...bindings)).body);

  return {
    async Status(call: Call) {
      const options = { cwd: { root, relativePath: '' } };
      const stream = async (tool: string, operation: string) =>
        readAll(call, (await call('native.start', tool, operation, {}, options)).stdout);
      return {
        once: (await call('native.run', 'git', 'status', {}, options)).stdout,
        streamed: await stream('git', 'statusStream'),
        paths: [(await call('native.run', 'tool', 'where', {}, options)).stdout, await stream('tool', 'whereStream')],
      };
    },
    async Start(call: Call) {
      sidecar = await call('process.start', '', [], { sidecar: 'http', sidecarHandshake });
      return (await ask(call, '/echo')).pid;
    },
    Stop: (call: Call) => call('process.stop', sidecar),
    'Await end': () => endOf(sidecar.handle).promise,
    Grandchild: async (call: Call) => (await ask(call, '/stubborn')).pid,
    async Framed(call: Call) {
      const stdin = '{"operation":"ask","correlationId":"c1"}\n';
      const { handle } = await call('process.start', '', [], { sidecar: 'framed', stdin });
      return { code: await endOf(handle).promise, answer: JSON.parse(printed[handle]!) };
    },
    async Bind(call: Call) {
      const body = JSON.stringify({ operation: 'open', payload: { name: 'db' } });
      const open = async (path: string, password: object) =>
        (await ask(call, path, { ...GET, method: 'POST', body }, { secrets: { password } })).auth;
      const typed = await open('/leak', { draft: 'field' });
      const change = { slotId: 'token', selector: { root }, expected: 'absent', value: { draft: 'field' } };
      await call('secrets.applyMany', [change]);
      const options = { bindings: { token: { secret: { key: 'token' } } } };
      return {
        typed,
        stored: await open('/echo', { secret: await call('secrets.ref', 'token', { root }) }),
        length: (await call('native.run', 'tool', 'facts', { value: 'v' }, options)).stdout.length,
        echoed: await refusal(call('native.run', 'tool', 'leak', {}, options)),
        streamed: await readAll(call, (await call('native.start', 'tool', 'leak', {}, options)).stdout),
        printed: printed[sidecar.handle],
      };
    },
    Tell: (call: Call) => call('fs.writeTextIn', root, '.git/heard', JSON.stringify(heard)),
  };
}

const start = plugin((client) => {
  createViews(client).panel('toolbox', async (view) => {
    const [root] = await client.call('workspace.roots');
    const handshake = JSON.parse(await client.call('fs.readTextIn', root, '.git/handshake'));
    let turn = 0;
    const buttons = Object.entries(worksOf(client, root, handshake)).map(([label, work]) => {
      const click = async (_data: unknown, { call }: Invocation) =>
        view.fill('status', JSON.stringify([++turn, await refusal(work(call))]));
      return h('button', { class: 'v-btn', on: { click } }, label);
    });
    const field = {
      class: 'v-input',
      'aria-label': 'Token',
      type: 'password',
      ops: [{ op: 'secret', handle: 'field' }],
    };
    view.draw(h('input', field), ...buttons, h('p', { role: 'status', as: 'status' }, '[0]'));
  });
});

export function activate(link: PluginLink): Promise<void> {
  link.onMessage((message) => void heard.push(message));
  return start(link);
}
