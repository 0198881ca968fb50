/*
 * Shows a plugin's pick, prompt and confirm dialogs and checks what the person answers. Each
 * request first has to pass the scope check, then joins a queue kept per action context. When its
 * turn comes it spends a dialog slot, opens a continuation, runs, and lets an accepted answer
 * finish that continuation. The order matters: a dialog pays after the one before it has ended, so
 * the earlier answer can cover it.
 */
import { pluginValueMatches } from '#contracts/plugin-api/contracts/value-matching.ts';
import { PLUGIN_WORKER_PROMPT_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { PluginActionContexts } from '../../../../api/action-contexts.ts';
import { DIALOG_RESULT_INVALID } from '../../../../api/dialog-continuation.ts';
import type { BrokerCall, BrokerHandlers } from '../../contract.ts';

export const TEXT_ANSWER = { type: 'string', maxLength: PLUGIN_WORKER_PROMPT_LIMITS.valueLength };

type Answer = string | boolean | null;

export interface DialogRequest {
  readonly actions: PluginActionContexts;
  readonly invocation: string | undefined;
  readonly signal: AbortSignal | undefined;
  readonly schema: unknown;
  /**
   * An optional check beside the schema; when it is absent, the schema alone decides.
   */
  accepted?(answer: Answer): boolean;
  /** Null or false when the person declines. */
  run(): Promise<Answer>;
}

/** The end of each plugin's latest dialog. */
const queues = new WeakMap<PluginActionContexts, Promise<unknown>>();

/** A plugin's dialogs come one after another, so that the answer to one can pay for the next. */
export function runDialogContinuation(request: DialogRequest): Promise<Answer> {
  const { actions } = request;
  // The first dialog starts at once, and a later one waits for the end recorded before it. That
  // end settles even when its dialog fails, so one error doesn't block the rest.
  const answer = queues.get(actions)?.then(() => runDialog(request)) ?? runDialog(request);
  const leave = (): void => {
    // The entry goes if no later dialog has replaced it. With A and B queued, A's end finds B's
    // and leaves it; B's end finds its own and removes it.
    if (queues.get(actions) === ended) queues.delete(actions);
  };
  const ended = answer.then(leave, leave);
  queues.set(actions, ended);
  return answer;
}

async function runDialog(request: DialogRequest): Promise<Answer> {
  const { actions, invocation, signal, schema } = request;
  // The call may have been aborted while it stood in the queue, and then it should not pay.
  signal?.throwIfAborted();
  actions.consume('dialog', { invocation });
  const finish = actions.beginDialogContinuation(invocation);
  try {
    const answer = await request.run();
    signal?.throwIfAborted();
    // A declined dialog returns without finishing the continuation, so it gives the next dialog
    // nothing to spend.
    if (answer === null || answer === false) return answer;
    if (request.accepted?.(answer) === false || !pluginValueMatches(answer, schema))
      throw new Error(DIALOG_RESULT_INVALID);
    finish(answer, schema);
    return answer;
  } finally {
    // This runs on each way out, also after a finished answer, so a continuation doesn't stay open
    // when a dialog fails or is declined.
    actions.cancelDialogContinuation(invocation);
  }
}

export function runWorkerHostDialog(
  { host, invocation, effect }: BrokerCall,
  dialog: Pick<DialogRequest, 'schema' | 'accepted' | 'run'>,
): Promise<Answer> {
  // Checked before the queue is joined, so a refused request doesn't hold up others.
  host.scopes.assertInteractionWait(invocation);
  return runDialogContinuation({ ...dialog, actions: host.actions, invocation, signal: effect?.signal });
}

/** Every dialog says which plugin asks. */
export function frameOf({ manifest, effect }: BrokerCall) {
  return { pluginName: manifest.name, signal: effect?.signal };
}

export const dialogs: BrokerHandlers = {
  'ui.pick': (call, [title, options, settings]) =>
    runWorkerHostDialog(call, {
      schema: TEXT_ANSWER,
      // The schema accepts any text within the limit, so the answer must also match one of the
      // offered values.
      accepted: (answer) => options.some(({ value }) => value === answer),
      run: () => call.host.internals.pick(title, options, { ...settings, ...frameOf(call) }),
    }),
  'ui.prompt': (call, [title, options]) =>
    runWorkerHostDialog(call, {
      schema: TEXT_ANSWER,
      run: () => call.host.internals.prompt(title, { ...options, ...frameOf(call) }),
    }),
  'ui.confirm': (call, [title, options]) =>
    runWorkerHostDialog(call, {
      schema: { type: 'boolean' },
      run() {
        // Missing details stay undefined instead of going through the text resolver.
        const details = options?.details === undefined ? undefined : resolveLocalizedText(options.details);
        return call.host.internals.confirm(title, { ...options, details, ...frameOf(call) });
      },
    }),
};
