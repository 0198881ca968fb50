/** A window's end of each session that is delivered to it. `session.commands` answers the mean time of one. */
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PluginHostLanes } from '#core/shared/plugin-api/lanes/host/host-lanes.ts';

/**
 * Listening from load on keeps a session that is delivered before `activate` is called.
 */
let next = new Promise<MessageEvent>((resolve) => addEventListener('message', resolve, { once: true }));
let lanes: PluginHostLanes;
let answered = Promise.withResolvers<void>();
let requests = 0;

/**
 * One request at a time: a new call replaces `answered`, and answers are not matched by their id.
 * The promise is made before sending, so the answer finds it in place.
 */
function ask(message: { readonly type: string } & Record<string, unknown>): Promise<void> {
  answered = Promise.withResolvers();
  lanes.send({ protocol: 3, ...message });
  return answered.promise;
}

async function activate(grants: PluginLaneGrants): Promise<void> {
  const { data, ports } = await next;
  // Each listener takes a single message, so the next delivery needs a new one.
  next = new Promise((resolve) => addEventListener('message', resolve, { once: true }));
  const { sessionId, claim: generation } = data as { sessionId: string; claim: string };
  lanes?.close();
  lanes = new PluginHostLanes({
    sessionId,
    generation,
    grants,
    data: ports[0]!,
    control: ports[1]!,
    // A failure of the lanes rejects the request that is waiting, so it does not hang.
    fail: (_code, message) => answered.reject(new Error(message)),
    deliver({ type }) {
      if (type === 'activated' || type === 'command-result') answered.resolve();
    },
    loaderFrame() {},
  });
  lanes.start();
  await ask({ type: 'init', plugin: { id: 'bench', version: '1.0.0' }, source: '', commands: ['empty'] });
}

async function commands(count: number): Promise<number> {
  const start = performance.now();
  for (let sent = 0; sent < count; sent += 1) {
    // The next command leaves only after the answer to this one. The counter runs on between
    // calls, so ids do not repeat within the page.
    await ask({ type: 'invoke-command', requestId: `r${(requests += 1)}`, command: 'empty', deadlineMs: 10_000 });
  }
  return (performance.now() - start) / count;
}

Object.assign(globalThis, { session: { activate, commands } });
