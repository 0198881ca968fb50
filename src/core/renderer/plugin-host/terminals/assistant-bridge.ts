/*
 * Lets the window ask a plugin's worker for help in the terminal. When the worker reports the
 * state of an advisor, the state is reduced to known members and registered together with an
 * assistant object. Calling a method of that object posts a request to the worker and waits until
 * `settle` brings the result under the same request id. The caller's signal, the timeout and
 * `dispose` also end a question.
 */
import type { PluginTerminalAdvisorDeclaration } from '#contracts/plugin-api/packages/contributions/terminal-advisors.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  TERMINAL_ASSISTANT_METHODS,
  TerminalAssistantResult,
} from '#contracts/plugin-api/workers/argument-primitives/terminal-assistant.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { TerminalAssistant } from '../../workbench/terminal/hints/contract.ts';
import { PendingAnswers } from '../workers/pending-answers.ts';
import { PLUGIN_NOT_RUNNING, type WorkerLink } from '../workers/worker-link.ts';
import type { PluginTerminalAssistants } from './assistant-registry.ts';

/** The terminal ends a question far earlier by its signal; an agent's run may take this long. */
const ANSWER_TIMEOUT_MS = 60 * 60_000;

export interface AssistantMirror {
  readonly enabled?: boolean;
  readonly canExplain?: boolean;
  readonly canHandOff?: boolean;
  readonly handOffProfile?: unknown;
  readonly readyRoots?: readonly string[];
  readonly methods?: readonly string[];
}

/** What the window keeps of what an assistant says about itself. */
export function assistantMirror(value: unknown): AssistantMirror {
  // The value comes from the worker and may have any shape. Members of the wrong type are left out
  // and not refused: `{ enabled: 'yes', methods: ['followUp', 3] }` becomes `{ methods:
  // ['followUp'] }`.
  if (!isRecord(value)) return {};
  const flags = ['enabled', 'canExplain', 'canHandOff'].filter((key) => typeof value[key] === 'boolean');
  const lists = ['readyRoots', 'methods'].flatMap((key) => {
    const list = value[key];
    return Array.isArray(list) ? [[key, list.filter((member) => typeof member === 'string')] as const] : [];
  });
  const { handOffProfile } = value;
  return {
    ...Object.fromEntries(flags.map((key) => [key, value[key]])),
    ...Object.fromEntries(lists),
    ...(handOffProfile !== undefined && { handOffProfile }),
  };
}

export interface WorkerTerminalAssistantOptions extends Pick<WorkerLink, 'post'> {
  readonly pluginId: string;
  readonly generation: number;
  readonly advisors: readonly Required<PluginTerminalAdvisorDeclaration>[];
  readonly registry: Pick<PluginTerminalAssistants, 'register'>;
  readonly clock: Clock;
}

/** Offers the terminal advisors of one running plugin to the window, and carries the questions to them. */
export class WorkerTerminalAssistantBridge {
  readonly #options: WorkerTerminalAssistantOptions;
  readonly #answers: PendingAnswers<TerminalAssistantResult>;
  /**
   * The function that withdraws each advisor, by advisor id.
   */
  readonly #registrations = new Map<string, () => void>();
  #disposed = false;

  constructor(options: WorkerTerminalAssistantOptions) {
    this.#options = options;
    this.#answers = new PendingAnswers('terminal-assistant:', options.clock);
  }

  /**
   * Names what still occupies the plugin: `provider` while an advisor is registered, `call` while
   * a question is open. With neither the list is empty.
   */
  capacityHolds(): readonly string[] {
    return [...(this.#registrations.size > 0 ? ['provider'] : []), ...(this.#answers.size > 0 ? ['call'] : [])];
  }

  /** Null withdraws the advisor. */
  set(advisorId: string, state: unknown): void {
    const { pluginId, generation, advisors, registry } = this.#options;
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    // Only advisors from the plugin's declaration can be registered; a worker cannot add one while
    // it runs.
    const advisor = advisors.find(({ id }) => id === advisorId);
    if (!advisor) throw new Error(`Plugin ${pluginId} does not declare terminal advisor ${advisorId}`);
    const withdraw = this.#registrations.get(advisorId);
    this.#registrations.delete(advisorId);
    if (state !== null) {
      const mirror = assistantMirror(state);
      const selection = { pluginId, providerGeneration: generation, assistant: this.#assistantOf(advisorId, mirror) };
      this.#registrations.set(advisorId, registry.register({ advisor, mirror, selection }));
    }
    // Comes after the new registration, so a change of state does not first leave the registry
    // without this advisor.
    withdraw?.();
  }

  settle(requestId: string, result: TerminalAssistantResult): void {
    this.#answers.settle(requestId, result);
  }

  /**
   * The flag is set first, so a question or a new state that arrives during the clean-up is
   * already refused. The open questions are settled last, or their callers would wait for the
   * timeout.
   */
  dispose(): void {
    this.#disposed = true;
    for (const withdraw of this.#registrations.values()) withdraw();
    this.#registrations.clear();
    this.#answers.settleAll();
  }

  /**
   * Builds an object that has only the methods the worker listed, so the window can tell by a
   * member's presence what is offered. With `methods: ['followUp']` the other three are absent,
   * and without a list all four are.
   */
  #assistantOf(advisorId: string, { methods = [], handOffProfile }: AssistantMirror): TerminalAssistant {
    const offers = (method: (typeof TERMINAL_ASSISTANT_METHODS)[number]): boolean => methods.includes(method);
    const asking = (method: string) => (input: object, signal: AbortSignal) =>
      this.#ask(advisorId, method, input, signal);
    return {
      handOffProfile,
      ...(offers('explainFailure') && { explainFailure: asking('explainFailure') }),
      ...(offers('commandFromText') && { commandFromText: asking('commandFromText') }),
      ...(offers('followUp') && { followUp: asking('followUp') }),
      // The plan's folder is for the person's eyes. The plugin gets it only where the failure names it.
      ...(offers('handOff') && {
        // Takes `cwd` out of the plan and sends the failure and the rest of the plan as one input.
        handOff: (failure, { cwd: _cwd, ...plan }, signal) => asking('handOff')({ failure, plan }, signal),
      }),
    };
  }

  /**
   * Carries one question to the worker and returns its value, or throws for an aborted signal, a
   * stopped plugin or an error that the worker reports.
   */
  async #ask(advisorId: string, method: string, given: object, signal: AbortSignal): Promise<unknown> {
    const { post } = this.#options;
    // A signal that has already aborted fires no event, so the listener below would miss it.
    signal.throwIfAborted();
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    // A worker's values have no absent members.
    const input: unknown = JSON.parse(JSON.stringify(given));
    // Ends the listener on the caller's signal together with the question.
    const ended = new AbortController();
    try {
      const result = await this.#answers.ask(ANSWER_TIMEOUT_MS, (requestId) => {
        const cancel = (): void => {
          // Settles the question here without waiting for the worker, which is told to stop but
          // need not reply.
          this.#answers.settle(requestId, null);
          post({ type: 'terminal-assistant-cancel', requestId });
        };
        // Without `ended`, a signal that aborts later would post a cancel for a question that is
        // already answered.
        signal.addEventListener('abort', cancel, { signal: ended.signal });
        post({ type: 'terminal-assistant-request', requestId, advisorId, method, input });
      });
      // Comes before the look at the result, since a cancelled question has none. The caller then
      // gets the reason of the abort and not `PLUGIN_NOT_RUNNING`, and an answer that arrived
      // together with the abort is dropped.
      signal.throwIfAborted();
      // A missing result counts as a plugin that is not running, while an `error` member carries a
      // message of its own.
      if (!result || 'error' in result) throw new Error(result?.error ?? PLUGIN_NOT_RUNNING);
      return result.value;
    } finally {
      ended.abort();
    }
  }
}
