import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspCommand } from '#contracts/shared/lsp/items.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import type { MadeFor } from '../contract.ts';
import { messageOf } from '../written-edits.ts';
import type { CodeAction, CodeActionRoute, RefactorCodeActionPorts } from './contract.ts';
import { isOfKind } from './refactorings.ts';

/** What a server offers, and the place that it offers it for. */
export interface OfferedActions {
  readonly place: ActionPlace | null;
  readonly actions: readonly CodeAction[];
}

export interface Span {
  readonly from: number;
  readonly to: number;
}

/** What all requests about one place of a text share. */
export interface ActionPlace {
  readonly document: LspDocument;
  /** The texts that the actions' edits mean. */
  readonly madeFor: MadeFor;
  readonly range: LspRange;
  readonly diagnostics: readonly unknown[];
  /** Whether the editor still shows that text. */
  isCurrent(): boolean;
}

const TRIGGER = { invoked: 1, automatic: 2 };

/** Asks language servers for code actions, and carries one out. */
export class CodeActionRequests {
  protected readonly ports: RefactorCodeActionPorts;
  /** The requests that a person waits for. */
  readonly #invoked = new Set<Promise<unknown>>();

  constructor(ports: RefactorCodeActionPorts) {
    this.ports = ports;
  }

  /** The actions of some kinds for a span of the text, or the selection. */
  async actions(
    tabId: string,
    route: CodeActionRoute,
    only: readonly string[],
    span?: Span,
    quiet = false,
  ): Promise<OfferedActions> {
    const place = await this.place(tabId, span);
    return { place, actions: place ? await this.actionsAt(place, route, only, quiet) : [] };
  }

  /** Null for an editor that no language server serves. */
  protected async place(tabId: string, span?: Span): Promise<ActionPlace | null> {
    const { ports } = this;
    const view = ports.presentation.resolve(tabId)?.editor.view;
    const document = ports.documentContext(tabId);
    if (!view || !document) return null;
    const { doc, selection } = view.state;
    const madeFor = ports.presentation.markTexts();
    const isCurrent = (): boolean =>
      view.state.doc === doc &&
      ports.presentation.resolve(tabId)?.editor.view === view &&
      ports.documentContext(tabId)?.filePath === document.filePath;
    const { from, to } = span ?? selection.main;
    const diagnostics = (await ports.diagnosticsAt(view, from, isCurrent)) ?? [];
    const range = { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) };
    return { document, madeFor, range, diagnostics, isCurrent };
  }

  protected async actionsAt(
    { document, range, diagnostics, isCurrent }: ActionPlace,
    route: CodeActionRoute,
    only: readonly string[],
    quiet: boolean,
  ): Promise<readonly CodeAction[]> {
    // The host keeps one request for each file and route: the light bulb's would end the person's.
    if (quiet) while (this.#invoked.size > 0) await Promise.allSettled(this.#invoked);
    if (!isCurrent()) return [];
    const context = { diagnostics, only, triggerKind: quiet ? TRIGGER.automatic : TRIGGER.invoked };
    const params = { method: 'textDocument/codeAction', route, range, extra: { context } } as const;
    // A linter that can't run says so by itself, and the other fixes are there.
    const asking = this.ports.request(document, params, { quiet: quiet || route === 'lint' });
    if (!quiet) this.#invoked.add(asking);
    const answer = await asking.finally(() => this.#invoked.delete(asking));
    if (!Array.isArray(answer)) return [];
    return answer.filter(isCodeAction).filter((action) => wasAskedFor(action, route, only));
  }

  /**
   * Applies an action's edit, carried over what was typed since the server was asked, and runs its command. What the
   * server has yet to make has to be for the text that the editor still has.
   */
  async run(
    tabId: string,
    { document, madeFor }: Pick<ActionPlace, 'document' | 'madeFor'>,
    offered: CodeAction,
    route: CodeActionRoute,
  ): Promise<boolean> {
    const { presentation } = this.ports;
    const editor = presentation.resolve(tabId)?.editor;
    if (!editor || offered.disabled) return false;
    if (!offered.edit && editor.getDoc() !== document.text) {
      presentation.notify(t('refactorPreview.typedMeanwhile', { label: offered.title }), true);
      return false;
    }
    if (typeof offered.command === 'string') {
      return this.execute(document, { ...offered, command: offered.command }, route);
    }
    const present = presentation.markTexts();
    const action = await this.#resolved(document, offered, route);
    if (action.disabled || presentation.resolve(tabId)?.editor.view !== editor.view) return false;
    const command = typeof action.command === 'object' ? action.command : undefined;
    const texts = offered.edit ? madeFor : present;
    const outcome = action.edit ? await presentation.applyWorkspaceEdit(action.edit, action.title, texts) : undefined;
    // To discard the preview is a decision, not a failure.
    if (outcome === 'cancelled') return false;
    if (outcome === undefined ? !command : outcome !== 'applied') {
      presentation.notify(t('language.codeActionFailed', { title: action.title }), true);
      return false;
    }
    return command ? this.execute(this.ports.documentContext(tabId) ?? document, command, route) : true;
  }

  async execute(document: LspDocument, command: LspCommand, route?: CodeActionRoute): Promise<boolean> {
    const extra = { command: command.command, ...(command.arguments && { arguments: command.arguments }) };
    try {
      const params = { method: 'workspace/executeCommand', extra, ...(route && { route }) } as const;
      await this.ports.request(document, params, { quiet: true, throwOnFailure: true });
      return true;
    } catch (error) {
      const failed = t('language.codeActionFailed', { title: command.title });
      this.ports.presentation.notify(`${failed} — ${messageOf(error, String(error))}`, true);
      return false;
    }
  }

  /** A server may make an edit only for the action that is chosen. */
  async #resolved(document: LspDocument, action: CodeAction, route: CodeActionRoute): Promise<CodeAction> {
    if (action.edit || action.data === undefined) return action;
    const params = { method: 'codeAction/resolve', route, extra: { item: action } } as const;
    const answer = await this.ports.request(document, params, { quiet: true });
    return isCodeAction(answer) ? answer : action;
  }
}

function isCodeAction(value: unknown): value is CodeAction {
  if (typeof value !== 'object' || value === null) return false;
  const { title, kind } = value as Record<string, unknown>;
  return typeof title === 'string' && (typeof kind === 'string' || kind === undefined || kind === null);
}

/** Servers answer more than they were asked for. */
function wasAskedFor({ kind }: CodeAction, route: CodeActionRoute, only: readonly string[]): boolean {
  if (route === 'refactor' && !kind?.startsWith('refactor.')) return false;
  return !kind || only.some((asked) => isOfKind(kind, asked));
}
