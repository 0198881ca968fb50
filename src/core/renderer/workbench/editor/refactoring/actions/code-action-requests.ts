import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspCommand } from '#contracts/shared/lsp/items.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import { messageOf } from '../written-edits.ts';
import type { CodeAction, CodeActionRoute, RefactorCodeActionPorts } from './contract.ts';
import { isOfKind } from './refactorings.ts';

/** What a server offers, and the text that it offers it for. */
export interface OfferedActions {
  readonly document: LspDocument | null;
  readonly actions: readonly CodeAction[];
}

/** What all requests about one place of a text share. */
export interface ActionPlace {
  readonly document: LspDocument;
  readonly range: LspRange;
  readonly diagnostics: readonly unknown[];
  /** Whether the editor still shows that text. */
  isCurrent(): boolean;
}

const TRIGGER = { invoked: 1, automatic: 2 };

/** Asks language servers for code actions, and carries one out. An answer about an earlier text is dropped. */
export class CodeActionRequests {
  protected readonly ports: RefactorCodeActionPorts;
  /** The requests that a person waits for. */
  readonly #invoked = new Set<Promise<unknown>>();

  constructor(ports: RefactorCodeActionPorts) {
    this.ports = ports;
  }

  /** The actions of some kinds for the selection; without one, at `offset` or the cursor; with `whole`, for all the text. */
  async actions(
    tabId: string,
    route: CodeActionRoute,
    only: readonly string[],
    offset?: number,
    quiet = false,
    whole = false,
  ): Promise<OfferedActions> {
    const place = await this.place(tabId, offset, whole);
    return { document: place?.document ?? null, actions: place ? await this.actionsAt(place, route, only, quiet) : [] };
  }

  /** Null for an editor that no language server serves. */
  protected async place(tabId: string, offset?: number, whole = false): Promise<ActionPlace | null> {
    const { ports } = this;
    const view = ports.presentation.resolve(tabId)?.editor.view;
    const document = ports.documentContext(tabId);
    if (!view || !document) return null;
    const { doc, selection } = view.state;
    const isCurrent = (): boolean =>
      view.state.doc === doc &&
      ports.presentation.resolve(tabId)?.editor.view === view &&
      ports.documentContext(tabId)?.filePath === document.filePath;
    const { main } = selection;
    const at = offset ?? main.head;
    const [from, to] = whole ? [0, doc.length] : main.empty ? [at, at] : [main.from, main.to];
    const diagnostics = (await ports.diagnosticsAt(view, from, isCurrent)) ?? [];
    const range = { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) };
    return { document, range, diagnostics, isCurrent };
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
    if (!isCurrent() || !Array.isArray(answer)) return [];
    return answer.filter(isCodeAction).filter((action) => wasAskedFor(action, route, only));
  }

  /** Applies an action's edit and runs its command, if the editor still has the text of `document`. */
  async run(tabId: string, document: LspDocument, offered: CodeAction, route: CodeActionRoute): Promise<boolean> {
    const { presentation } = this.ports;
    const editor = presentation.resolve(tabId)?.editor;
    const isCurrent = (): boolean =>
      editor !== undefined &&
      presentation.resolve(tabId)?.editor.view === editor.view &&
      editor.getDoc() === document.text;
    if (!isCurrent() || offered.disabled) return false;
    if (typeof offered.command === 'string') {
      return this.execute(document, { ...offered, command: offered.command }, route);
    }
    const action = await this.#resolved(document, offered, route);
    if (action.disabled || !isCurrent()) return false;
    const command = typeof action.command === 'object' ? action.command : undefined;
    const outcome = action.edit ? await presentation.applyWorkspaceEdit(action.edit, action.title) : undefined;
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
