/**
 * A plugin that tests its walls. A test declares the commands that it needs, as "<plugin id>.<deed>".
 * Each tells its outcome in a notice: "<command> = <JSON>".
 */
import { plugin, type Call } from '../client.ts';
import { roadsTo, type Target } from './roads.ts';

const rootOf = async (call: Call): Promise<unknown> => (await call('workspace.roots'))[0];
const jobOf = async (call: Call) => JSON.parse(await call('fs.readTextIn', await rootOf(call), 'job.json'));

/** Writes past the runtime, on its own port: `post` gets a sound envelope around a call. */
function postRaw(call: Call, post: (port: MessagePort, envelope: object) => void): void {
  // oxlint-disable-next-line typescript/unbound-method -- it is put back as it was
  const { postMessage } = MessagePort.prototype;
  MessagePort.prototype.postMessage = function (this: MessagePort, envelope: object) {
    if (!JSON.stringify(envelope).includes('diag.snapshot')) return Reflect.apply(postMessage, this, [envelope]);
    MessagePort.prototype.postMessage = postMessage;
    post(this, envelope);
  };
  void call('diag.snapshot');
}

function smuggle(call: Call, value: unknown, ports: MessagePort[] = []): void {
  postRaw(call, (port, envelope) => {
    const inner = [envelope, ...Object.values(envelope).flat()].find((one) => one?.method === 'diag.snapshot');
    inner.args = [value];
    port.postMessage(envelope, ports);
  });
}

const DEEDS: Record<string, (call: Call) => unknown> = {
  greet: () => 'here',

  /** One call of each family; answers those that were served. */
  async probe(call) {
    const calls = {
      root: async () => call('fs.readTextIn', await rootOf(call), 'a.txt'),
      path: async () => call('fs.readText', await call('settings.get', 'file')),
      snapshot: async () => call('resource.snapshot', await rootOf(call), 'a.txt'),
      editor: async () => call('editor.snapshot', (await call('editor.activeDocument')).document),
      document: () => call('editor.activeDocument'),
      problems: () => call('problems.all'),
      data: () => call('storage.getDataRoot'),
      secret: async () => call('secrets.ref', 'token', { root: await rootOf(call) }),
      run: () => call('native.run', 'git', 'version', {}),
      tool: () => call('tools.status', 'git'),
    };
    const served: string[] = [];
    for (const [name, make] of Object.entries(calls)) {
      await make().then(
        () => served.push(name),
        () => {},
      );
    }
    return served;
  },

  async roads(call) {
    const roads = ((await jobOf(call)) as Target[]).flatMap((target) => Object.entries(roadsTo(target)));
    const ends = await Promise.allSettled(roads.map(async ([, go]) => go()));
    return { tried: roads.length, open: roads.flatMap(([name], at) => (ends[at]?.status === 'fulfilled' ? name : [])) };
  },

  relink: (call) => call('tools.relink', 'git'),
  status: (call) => call('tools.relinkStatus', 'git'),
  unlink: (call) => call('tools.unlink', 'git'),
  launch: async (call) => (await call('native.run', 'git', 'version', {})).stdout.trim(),

  spin: () =>
    void setTimeout(() => {
      for (;;);
    }, 500),
  eat() {
    const eaten: Uint8Array[] = [];
    const eating = setInterval(() => {
      if (eaten.push(new Uint8Array(64 * 2 ** 20).fill(1)) === 18) clearInterval(eating);
    }, 50);
    Object.assign(globalThis, { eaten });
  },
  garble: (call) => postRaw(call, (port) => port.postMessage({ type: 'nonsense' })),
  map: (call) => smuggle(call, new Map([[1, 2]])),
  cycle(call) {
    const cycle: unknown[] = [];
    cycle.push(cycle);
    smuggle(call, cycle);
  },
  sparse: (call) => smuggle(call, Object.assign([], { length: 2 ** 32 - 1 })),
  port(call) {
    const { port1 } = new MessageChannel();
    smuggle(call, port1, [port1]);
  },
  flood: (call) =>
    postRaw(call, (port, envelope) => {
      for (let count = 0; count < 100_000; count++) port.postMessage(envelope);
    }),
};

export const activate = plugin(({ command, init }) => {
  for (const id of init.commands) {
    command(id, async ({ call }) => {
      const deed = DEEDS[id.slice(id.lastIndexOf('.') + 1)]!;
      const outcome = await (async () => deed(call))().catch((error: Error) => ({ failed: error.message }));
      await call('ui.notify', `${id} = ${JSON.stringify(outcome ?? null)}`);
    });
  }
});
