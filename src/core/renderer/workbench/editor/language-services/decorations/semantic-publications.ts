import { Prec, StateEffect, StateField } from '@codemirror/state';
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { CodeContext, LanguageRequest } from '../../code/contract.ts';
import type { AutomaticRequests } from '../automatic-requests.ts';
import { isSameKey, type DecorationKey } from './inlay-hints.ts';
import { TOKEN_SLICE_STEPS } from './limits.ts';
import { prepareAnswer, type SemanticPresentation } from './semantic-tokens.ts';

const setSemanticTokens = StateEffect.define<DecorationSet>();

/** Its marks lie inside the grammar's, so that their colours win. */
export const semanticTokenField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update: (current, { effects, changes }) =>
    effects.findLast((effect) => effect.is(setSemanticTokens))?.value ?? current.map(changes),
  provide: (field) => Prec.highest(EditorView.decorations.from(field)),
});

export function pushSemanticTokens(view: EditorView, presentation: SemanticPresentation | null): void {
  const decorations = presentation?.decorations ?? Decoration.none;
  if (decorations.size > 0 || view.state.field(semanticTokenField, false)?.size) {
    view.dispatch({ effects: setSemanticTokens.of(decorations) });
  }
}

export interface SemanticTokenPorts extends Pick<CodeContext, 'resolve'> {
  readonly requests: AutomaticRequests;
  supported(): boolean;
  current(tabId: string): DecorationKey | null;
}

interface TabTokens {
  /** What is shown or being asked for: scrolling does not ask again. */
  key?: DecorationKey | undefined;
  /** What the server's next delta refers to. */
  base?: { readonly data: readonly unknown[]; readonly resultId: string } | undefined;
}

/** Asks for each tab's semantic tokens, as a delta where it can, and puts them into its editor. */
export class SemanticTokenPublications {
  readonly #ports: SemanticTokenPorts;
  readonly #tabs = new Map<string, TabTokens>();

  constructor(ports: SemanticTokenPorts) {
    this.#ports = ports;
  }

  async refresh(tabId: string): Promise<void> {
    const ports = this.#ports;
    const view = ports.resolve(tabId)?.handle.view;
    const key = ports.supported() && ports.requests.owns(tabId, 'semantic-tokens') && ports.current(tabId);
    const tab = this.#tabs.get(tabId) ?? {};
    if (!view || !key || isSameKey(key, tab.key)) return;
    this.#tabs.set(tabId, Object.assign(tab, { key }));
    const { doc } = view.state;
    const isCurrent = (): boolean =>
      this.#tabs.get(tabId)?.key === key && ports.supported() && isSameKey(key, ports.current(tabId));
    const obtain = async (params: LanguageRequest, previous?: readonly unknown[]) => {
      const payload = await ports.requests.value(tabId, params, isCurrent);
      const task = new CooperativeTask(TOKEN_SLICE_STEPS, MessageChannel);
      return runSteps(prepareAnswer(doc, payload, previous, key), task, isCurrent);
    };
    const { base } = tab;
    const extra = { previousResultId: base?.resultId };
    let prepared = base && (await obtain({ method: 'textDocument/semanticTokens/full/delta', extra }, base.data));
    if (!prepared && isCurrent()) prepared = await obtain({ method: 'textDocument/semanticTokens/full' });
    if (!isCurrent()) return;
    tab.base = prepared?.resultId ? { data: prepared.data, resultId: prepared.resultId } : undefined;
    if (prepared) pushSemanticTokens(view, prepared.presentation);
    else tab.key = undefined;
  }

  /** Drops the answer on its way and the base of the next delta. An edit needs none of this: it changes the key. */
  invalidate(tabId: string): void {
    this.#tabs.delete(tabId);
  }

  dispose(): void {
    this.#tabs.clear();
  }
}
