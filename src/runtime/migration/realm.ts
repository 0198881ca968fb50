/** Runs one package's `migrate`. Its context is the code's one means of effect, and every call of it is a message. */
import { PLUGIN_MIGRATION_LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import {
  fitsMigrationCall,
  type MigrationPiece,
  type MigrationCtx,
  type PluginMigrationHostMessage,
  type PluginMigrationMessage,
  type PluginMigrationOp,
  type PluginMigrationSettings,
} from '#contracts/plugin-api/updates/migration-protocol.ts';

type Start = Extract<PluginMigrationHostMessage, { type: 'start' }>;

export interface MigrationRealmPorts {
  post(message: PluginMigrationMessage): void;
  load(source: string): Promise<{ readonly migrate?: unknown }>;
}

/** Answers the listener for the host's messages. */
export function createMigrationRealm(ports: MigrationRealmPorts): (message: PluginMigrationHostMessage) => void {
  // Every call that is not settled yet, by id, whether it is still held or already posted.
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  /** Calls that the host has no room for yet, in their order. */
  const held = new Map<number, Extract<PluginMigrationMessage, { type: 'op' }>>();
  // The arguments of posted calls that still await their answer; a further call must fit beside
  // them.
  const unanswered = new Map<number, readonly unknown[]>();
  let lastId = 0;
  let hasStarted = false;

  function call<Answer>(op: PluginMigrationOp, ...args: (string | number)[]): Promise<Answer> {
    const answer = Promise.withResolvers<unknown>();
    const id = ++lastId;
    waiting.set(id, answer);
    held.set(id, { type: 'op', id, op, args });
    send();
    return answer.promise as Promise<Answer>;
  }

  // Posts held calls from the oldest on, and stops at the first that doesn't fit, even if a
  // smaller one behind it would. That keeps the package's calls in order. It runs after each new
  // call and after each answer, since an answer makes room.
  function send(): void {
    for (const [id, message] of held) {
      if (!fitsMigrationCall(unanswered, message.args)) return;
      // Removed before posting, so that a call whose post throws is not tried again.
      held.delete(id);
      try {
        ports.post(message);
        unanswered.set(id, message.args);
      } catch (error) {
        // A message that cannot be posted, for instance because an argument cannot be cloned,
        // fails its own call, and the loop goes on with the next.
        settle(id)?.reject(error);
      }
    }
  }

  // Gives undefined for an id that is unknown or already settled, and the callers then do nothing.
  function settle(id: number): PromiseWithResolvers<unknown> | undefined {
    const answer = waiting.get(id);
    waiting.delete(id);
    unanswered.delete(id);
    return answer;
  }

  // Asks for piece after piece, each naming the position of the next, until `next` is null. A null
  // piece at any position makes the whole answer null, even if earlier pieces had text.
  async function read(path: string): Promise<string | null> {
    const texts: string[] = [];
    for (let position: number | null = 0; position !== null;) {
      const piece: MigrationPiece | null = await call('storage.read', path, position);
      if (!piece) return null;
      texts.push(piece.text);
      position = piece.next;
    }
    return texts.join('');
  }

  async function write(path: string, text: string): Promise<null> {
    // The package's code may pass something other than a string; that is sent on unsplit, as a
    // single write.
    const pieces = typeof text === 'string' ? piecesOf(text) : [text];
    // All at once, so that no other call of the package comes between them.
    await Promise.all(pieces.map((piece, at) => call(at === 0 ? 'storage.write' : 'storage.append', path, piece)));
    return null;
  }

  function contextOf({ from, to, settings }: Start): MigrationCtx {
    return Object.freeze<MigrationCtx>({
      from,
      to,
      settings,
      storage: {
        read,
        list: (path = '') => call('storage.list', path),
        write,
        remove: (path) => call('storage.remove', path),
      },
      secrets: {
        exists: (key) => call('secrets.exists', key),
        rebind: (key, next) => call('secrets.rebind', key, next),
        delete: (key) => call('secrets.delete', key),
      },
    });
  }

  // After `migrate` returns, calls may still be open, and their answers can set off further calls,
  // so the wait repeats until none is left.
  async function run(start: Start): Promise<void> {
    try {
      const { migrate } = await ports.load(start.source);
      const outcome = (typeof migrate === 'function' ? await migrate(contextOf(start)) : 'unsupported') as
        | { readonly settings?: PluginMigrationSettings }
        | 'unsupported'
        | undefined;
      // A write that the package did not wait for may still be refused.
      while (waiting.size > 0) await Promise.all([...waiting.values()].map(({ promise }) => promise));
      // No call is waiting any more, so `done` follows the last answer. A `migrate` that returns
      // nothing reports null settings.
      ports.post(outcome === 'unsupported' ? { type: outcome } : { type: 'done', settings: outcome?.settings ?? null });
    } catch {
      // A failed load, an error in `migrate`, a refused open call and settings that cannot be
      // posted all end here, without a reason.
      ports.post({ type: 'failed' });
    }
  }

  return (message) => {
    if (message.type === 'start') {
      if (!hasStarted) void run(message);
      hasStarted = true;
      return;
    }
    const answer = settle(message.id);
    // Has to follow `settle`, which frees the room that the held calls are waiting for.
    send();
    if (message.type === 'answer') answer?.resolve(message.value);
    else answer?.reject(new Error(message.reason));
  };
}

/** No piece ends inside a character. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  // The test for 0 gives an empty text one empty piece, so that writing it still makes a call.
  for (let start = 0; start === 0 || start < text.length;) {
    const end = start + PLUGIN_MIGRATION_LIMITS.pieceCharacters;
    // With pieces of 4, `abc😀d` would be cut between the two halves of the emoji, so the pieces
    // are `abc` and `😀d`. This needs a limit of at least 2: a cut piece of 1 would be empty, and
    // `start` would never move.
    const isCut = end < text.length && /[\ud800-\udbff]/.test(text[end - 1]!);
    pieces.push(text.slice(start, isCut ? end - 1 : end));
    start = isCut ? end - 1 : end;
  }
  return pieces;
}
