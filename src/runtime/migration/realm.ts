/** Runs one package's `migrate`. Its context is the code's one means of effect, and every call of it is a message. */
import type {
  MigrationCtx,
  PluginMigrationHostMessage,
  PluginMigrationMessage,
  PluginMigrationOp,
  PluginMigrationSettings,
} from '#contracts/plugin-api/updates/migration-protocol.ts';

type Start = Extract<PluginMigrationHostMessage, { type: 'start' }>;

export interface MigrationRealmPorts {
  post(message: PluginMigrationMessage): void;
  load(source: string): Promise<{ readonly migrate?: unknown }>;
}

/** Answers the listener for the host's messages. */
export function createMigrationRealm(ports: MigrationRealmPorts): (message: PluginMigrationHostMessage) => void {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  let hasStarted = false;

  function call<Answer>(op: PluginMigrationOp, ...args: string[]): Promise<Answer> {
    const answer = Promise.withResolvers<unknown>();
    const id = ++lastId;
    ports.post({ type: 'op', id, op, args });
    waiting.set(id, answer);
    return answer.promise as Promise<Answer>;
  }

  function contextOf({ from, to, settings }: Start): MigrationCtx {
    return Object.freeze<MigrationCtx>({
      from,
      to,
      settings,
      storage: {
        read: (path) => call('storage.read', path),
        list: (path = '') => call('storage.list', path),
        write: (path, text) => call('storage.write', path, text),
        remove: (path) => call('storage.remove', path),
      },
      secrets: {
        exists: (key) => call('secrets.exists', key),
        rebind: (key, next) => call('secrets.rebind', key, next),
        delete: (key) => call('secrets.delete', key),
      },
    });
  }

  async function run(start: Start): Promise<void> {
    try {
      const { migrate } = await ports.load(start.source);
      const outcome = (typeof migrate === 'function' ? await migrate(contextOf(start)) : 'unsupported') as
        | { readonly settings?: PluginMigrationSettings }
        | 'unsupported'
        | undefined;
      // A write that the package did not wait for may still be refused.
      while (waiting.size > 0) await Promise.all([...waiting.values()].map(({ promise }) => promise));
      ports.post(outcome === 'unsupported' ? { type: outcome } : { type: 'done', settings: outcome?.settings ?? null });
    } catch {
      ports.post({ type: 'failed' });
    }
  }

  return (message) => {
    if (message.type === 'start') {
      if (!hasStarted) void run(message);
      hasStarted = true;
      return;
    }
    const answer = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.type === 'answer') answer?.resolve(message.value);
    else answer?.reject(new Error(message.reason));
  };
}
