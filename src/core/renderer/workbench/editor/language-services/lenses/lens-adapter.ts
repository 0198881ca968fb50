/*
 * Connects the lens views of the editors with the automatic language requests and with the host
 * window. Each editor gets a row field and a view from `extensionsFor`; the view registers itself
 * through `track`, asks through `request` and hands clicks to `run`. Requests of one file wait for
 * each other in a chain of promises. A server reset or a disposal raises the generation, by which
 * views recognise answers to older questions.
 */
import type { Extension } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { LSP_CODE_LENS_ROUTE } from '#contracts/shared/lsp/methods.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { offsetOf } from '../../base/text/positions.ts';
import type { LanguageRequest, RequestOutcome } from '../../code/contract.ts';
import type { AutomaticRequests } from '../automatic-requests.ts';
import type { CodeLensHost } from './lens-host.ts';
import type { LensAction } from './lens-lines.ts';
import { codeLensField } from './lens-rows.ts';
import { CodeLensView, type CodeLensPorts } from './lens-view.ts';

/** Owns the lenses of all editors: their requests, their actions, and what a restart of the servers means to them. */
export class CodeLensAdapter implements CodeLensPorts {
  readonly host: CodeLensHost;
  readonly owns: AutomaticRequests['owns'];
  currentGeneration = 1;
  readonly #requests: AutomaticRequests;
  readonly #live = new Set<CodeLensView>();
  /** The last request of each file. */
  readonly #queues = new Map<string | undefined, Promise<unknown>>();
  #isDisposed = false;

  constructor(host: CodeLensHost, requests: AutomaticRequests) {
    this.host = host;
    this.#requests = requests;
    this.owns = (tabId, capability) => requests.owns(tabId, capability);
  }

  extensionsFor(tabId: string): Extension {
    // The field must be part of the same state, since the view reads it when it pushes rows, and
    // reading an absent field throws.
    return [codeLensField, ViewPlugin.define((view) => new CodeLensView(view, tabId, this))];
  }

  enabled(): boolean {
    return !this.#isDisposed && this.host.settings().codeLens;
  }

  track(view: CodeLensView, isLive: boolean): void {
    if (isLive) this.#live.add(view);
    else this.#live.delete(view);
  }

  /** One at a time for a file: the host would let each cancel the one before it. */
  async request(tabId: string, params: LanguageRequest, isCurrent: () => boolean): Promise<RequestOutcome> {
    const filePath = this.host.filePath(tabId);
    // Checked when the turn comes and not when it is queued: a request that became outdated while
    // waiting ends as cancelled without being sent.
    const ask = async (): Promise<RequestOutcome> =>
      isCurrent() ? this.#requests.ask(tabId, params, isCurrent) : { status: 'cancelled' };
    const turn = this.#queues.get(filePath)?.then(ask) ?? ask();
    this.#queues.set(filePath, turn);
    const outcome = await turn;
    // Only the last turn clears the entry. If a later one was chained meanwhile, or a reset began
    // a new chain, the entry belongs to that one.
    if (this.#queues.get(filePath) === turn) this.#queues.delete(filePath);
    return outcome;
  }

  run(tabId: string, view: EditorView, action: LensAction): void {
    const { host } = this;
    const filePath = host.filePath(tabId);
    if (filePath === undefined) return;
    if (action.kind === 'navigate') host.navigate(tabId, action.method, offsetOf(view.state.doc, action.position));
    else if (action.kind === 'run-file') host.runFile?.(filePath, action.debug);
    else if (action.kind === 'execute') void this.#execute(tabId, action.command.command, action.command.arguments);
    else (action.kind === 'run-test' ? host.runTest : host.debugTest)?.(filePath, action.line);
  }

  /** Of one tab, or of all. */
  refresh(tabId?: string): void {
    for (const view of this.#live) if (tabId === undefined || view.tabId === tabId) view.schedule(0);
  }

  *resetSteps(): Steps {
    // The generation rises before the first yield, so that running requests are outdated at once,
    // and the cleared queues keep new requests from waiting for old ones.
    this.currentGeneration += 1;
    this.#queues.clear();
    // A copy, because editors may open or close between the steps.
    for (const view of Array.from(this.#live)) {
      yield;
      view.recount();
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.currentGeneration += 1;
    for (const view of this.#live) view.destroy();
  }

  async #execute(tabId: string, command: string, given: readonly unknown[] = []): Promise<void> {
    const outcome = await this.#requests.ask(tabId, {
      method: 'workspace/executeCommand',
      route: LSP_CODE_LENS_ROUTE,
      extra: { command, arguments: given },
    });
    // Failed and unsupported outcomes carry an error; cancelled ones do not, and stay silent. The
    // command's name replaces an empty error text.
    if ('error' in outcome) this.host.notify(t('navigation.failed', { error: outcome.error || command }), true);
  }
}
