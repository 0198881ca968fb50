/** Requests and downloads under origin scopes, of a plugin whose session the host serves. */
import { isCapturedSecretRef, isHttpTransferRef } from '#contracts/plugin-api/secrets/refs.ts';
import type { CapturedSecretRef, HttpTransferRef } from '#contracts/plugin-api/secrets/refs.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { binderOf, type PluginMethodBinder } from '../../../resources/broker/binder.ts';
import type { PluginCallActor } from '../../../runtime/broker/contract.ts';
import type { PluginSecretHolder } from '../../../secrets/contract.ts';
import type { PluginSessionSecretDrafts } from '../../../secrets/session-drafts.ts';
import type { PluginHttpCall, PluginHttpEffects } from '../effects.ts';
import { ScopedHttpError } from '../errors.ts';
import type { ScopedBindings } from './placements.ts';

type WorkerBindings = NonNullable<NonNullable<PluginMethodArguments<'http.scopedRequest'>[2]>['bindings']>;
type Resolved<Options extends object> = Omit<Options, 'bindings'> & { readonly bindings?: ScopedBindings };

export interface ScopedHttpSessionPorts {
  readonly effects: PluginHttpEffects;
  /** `persistent` ends with the session. */
  readonly callOf: (actor: PluginCallActor, persistent: AbortSignal) => PluginHttpCall;
  readonly requestIdOf: (requestId: string) => string;
  readonly drafts: () => Pick<PluginSessionSecretDrafts, 'wire'>;
  readonly retireTransfer: (holder: PluginSecretHolder, ref: HttpTransferRef) => unknown;
  readonly retireCaptured: (holder: PluginSecretHolder, ref: CapturedSecretRef) => unknown;
  readonly reportFailure: (error: unknown) => void;
}

export interface PluginScopedHttpSession {
  readonly bind: PluginMethodBinder;
  /** Remembers what an answer hands out, to be taken back at the end. */
  notice<Answer>(answer: Answer, actor: PluginSecretHolder): Answer;
  /** For an answer that never reached the plugin. */
  discardResult(value: unknown): void;
  dispose(): void;
}

interface HandedOut {
  readonly transfers: readonly HttpTransferRef[];
  readonly captures: readonly CapturedSecretRef[];
}

/**
 * Finds references by their runtime guards, so an answer with none gives two empty lists. Capture
 * entries that are not records, or whose ref fails the guard, are dropped without an error.
 */
function handedOutIn(value: unknown): HandedOut {
  const { transfer, captures } = membersOf(value);
  const refs = Array.isArray(captures) ? captures.filter(isRecord).map(({ ref }) => ref) : [];
  return { transfers: isHttpTransferRef(transfer) ? [transfer] : [], captures: refs.filter(isCapturedSecretRef) };
}

export function createPluginScopedHttpSession(ports: ScopedHttpSessionPorts): PluginScopedHttpSession {
  const { effects } = ports;
  const controller = new AbortController();
  // Keyed by handle, with the holder needed to give the reference back. An entry leaves through
  // retire or, for a transfer, through a successful http.transfer.close.
  const transfers = new Map<string, readonly [PluginSecretHolder, HttpTransferRef]>();
  const captures = new Map<string, readonly [PluginSecretHolder, CapturedSecretRef]>();
  let closed = false;

  // Catches a synchronous throw and a rejection alike, so one failed step is reported and the
  // remaining references are still retired. Nobody waits for the steps to finish.
  const attempt = (step: () => unknown): void =>
    void Promise.try(step).catch((error: unknown) => ports.reportFailure(error));
  function retire({ transfers: refs, captures: secrets }: HandedOut): void {
    for (const { handle } of refs) {
      const held = transfers.get(handle);
      // Deleting first means a handle is given back once: if the same one turns up twice in the
      // list, or in discardResult and again in dispose, the second lookup finds nothing. Handles
      // the session never noted are skipped too.
      transfers.delete(handle);
      if (held) attempt(() => ports.retireTransfer(...held));
    }
    for (const { handle } of secrets) {
      const held = captures.get(handle);
      captures.delete(handle);
      if (held) attempt(() => ports.retireCaptured(...held));
    }
  }

  function notice<Answer>(answer: Answer, { ownerId, pluginId }: PluginSecretHolder): Answer {
    const handedOut = handedOutIn(answer);
    // Copies the two ids so that the maps do not hold on to the whole call actor.
    const holder = { ownerId, pluginId };
    for (const ref of handedOut.transfers) transfers.set(ref.handle, [holder, ref]);
    for (const ref of handedOut.captures) captures.set(ref.handle, [holder, ref]);
    // An answer can arrive after dispose has swept the maps. Its references were just stored
    // above, so retire finds them and gives them back at once; the caller still receives the
    // answer itself.
    if (closed) retire(handedOut);
    return answer;
  }

  /** A draft becomes its value only while the person acts. */
  function scopedOptions<Options extends { readonly bindings?: WorkerBindings | undefined }>(
    actor: PluginCallActor,
    options: Options | undefined,
  ): Resolved<Options> | undefined {
    if (!options?.bindings) return options as Resolved<Options> | undefined;
    // Bindings without a draft pass through unchanged and need no foreground check. With a draft,
    // the check runs right before the draft is wired, so an action that has already ended fails
    // the whole call before the effect runs.
    const resolve = (binding: object): object => {
      if (!('draft' in binding)) return binding;
      try {
        actor.assertForeground();
      } catch (error) {
        const message = 'a draft requires a live foreground action';
        throw new ScopedHttpError('secret_draft_outside_action', message, { cause: error });
      }
      return ports.drafts().wire((binding as { readonly draft: string }).draft);
    };
    const each = (entries: readonly { readonly binding: object }[]): object[] =>
      entries.map((entry) => ({ ...entry, binding: resolve(entry.binding) }));
    // A slot holds a list under items, a list under members, or one binding. For example { a: {
    // draft: 'd1' }, b: { items: [{ binding: { draft: 'd2' } }] } } wires d1 in place and d2
    // inside its entry, whose other fields are kept.
    const bindings = Object.entries<object>(options.bindings).map(([slotId, bound]) => {
      if ('items' in bound) return [slotId, { items: each(bound.items as never) }];
      return [slotId, 'members' in bound ? { members: each(bound.members as never) } : resolve(bound)];
    });
    return { ...options, bindings: Object.fromEntries(bindings) as ScopedBindings };
  }

  const callOf = (actor: PluginCallActor): PluginHttpCall => ports.callOf(actor, controller.signal);
  return {
    notice,
    discardResult: (value) => retire(handedOutIn(value)),
    bind: binderOf({
      async 'http.scopedRequest'(actor, [scopeId, url, options, requestId]) {
        const id = requestId === undefined ? undefined : ports.requestIdOf(requestId);
        // The answer is awaited first because notice looks for references in the settled value; a
        // promise would show none.
        return notice(await effects.scoped(callOf(actor), scopeId, url, scopedOptions(actor, options), id), actor);
      },
      'http.download': (actor, [scopeId, url, options]) =>
        notice(effects.download(callOf(actor), scopeId, url, scopedOptions(actor, options)), actor),
      'http.transfer.create': (actor, [scopeId, url, target, options]) =>
        notice(effects.create(callOf(actor), scopeId, url, target, scopedOptions(actor, options)), actor),
      'http.transfer.start': (actor, args) => effects.start(callOf(actor), ...args),
      'http.transfer.claim': (actor, args) => effects.claim(callOf(actor), ...args),
      'http.transfer.snapshot': (actor, args) => effects.snapshot(callOf(actor), ...args),
      'http.transfer.watch': (actor, args) => effects.watch(callOf(actor), ...args),
      'http.transfer.cancel': (actor, args) => effects.cancel(callOf(actor), ...args),
      async 'http.transfer.close'(actor, [transfer]) {
        // The entry is dropped only after the close succeeded. If it rejects, the transfer stays
        // noted and dispose still retires it.
        await effects.close(callOf(actor), transfer);
        transfers.delete(transfer.handle);
      },
    }),
    dispose() {
      if (closed) return;
      // Set before the abort, because abort listeners run synchronously and an answer noticed from
      // then on must be retired at once.
      closed = true;
      controller.abort();
      // The references are copied into arrays first, as retire deletes from the same maps.
      retire({
        transfers: [...transfers.values()].map(([, ref]) => ref),
        captures: [...captures.values()].map(([, ref]) => ref),
      });
    },
  };
}
