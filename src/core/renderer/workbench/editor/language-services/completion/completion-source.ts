import {
  autocompletion,
  completeFromList,
  type Completion,
  type CompletionContext,
  type CompletionResult,
  type CompletionSource,
  selectedCompletion,
  selectedCompletionIndex,
} from '@codemirror/autocomplete';
import type { Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { element } from '../../../../ui/kit/element.ts';
import { icon, type IconName } from '../../../../ui/kit/icon.ts';
import { completeAtOnceKeys } from '../../base/complete-at-once.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../../code/contract.ts';
import { MAX_OTHER_COMPLETION_SOURCES, SERVER_COMPLETION_WAIT_MS } from '../limits.ts';
import { completionItemsOf } from './completion-items.ts';
import { CompletionList } from './completion-list.ts';

const COMPLETION_WORD = /[\p{L}\p{N}_$]+/u;

/**
 * Besides the dot, by language id. A server answers a character that it never asked for with everything it knows, and
 * then Enter would accept a name where a new line was meant.
 */
const TRIGGER_CHARACTERS: readonly (readonly [languages: RegExp, characters: string])[] = [
  [/^(?:type|java)script(?:react)?$/, `"'/@<`],
  [/^html$/, '</'],
  [/^(?:css|scss|less)$/, '-@'],
  [/^jsonc?$/, '"'],
  [/^markdown$/, '/#'],
  [/^(?:c|cpp)$/, '>:'],
];

const TYPE_ICONS: Readonly<Record<string, IconName>> = {
  method: 'symbol-function',
  function: 'symbol-function',
  class: 'symbol-class',
  interface: 'symbol-type',
  type: 'symbol-type',
  enum: 'symbol-type',
  property: 'symbol-field',
  variable: 'symbol-variable',
  namespace: 'symbol-module',
  constant: 'symbol-constant',
  keyword: 'key',
};

type CompletionPorts = Pick<CodeContext, 'clock' | 'resolve'>;

/** Completes from the language server, beside what the file's grammar and plugins offer. */
export class LanguageCompletion {
  readonly #ports: CompletionPorts;
  readonly #requests: LanguageRequester;
  readonly #languageOf: (tabId: string) => string | null;
  readonly #accepted = new Set<Promise<unknown>>();

  constructor(ports: CompletionPorts, requests: LanguageRequester, languageOf: (tabId: string) => string | null) {
    this.#ports = ports;
    this.#requests = requests;
    this.#languageOf = languageOf;
  }

  extensionsFor(tabId: string): Extension {
    let latest: Promise<unknown> = Promise.resolve();
    /** The names in the server's latest answer. */
    let served: ReadonlySet<string> = new Set();
    const answer = async (context: CompletionContext): Promise<CompletionResult | null> => {
      served = new Set();
      const result = await this.#completionSource(tabId, context);
      if (!context.aborted) served = new Set(result?.options.map(({ label, displayLabel }) => displayLabel ?? label));
      return result;
    };
    const ofServer: CompletionSource = (context) => {
      const answering = answer(context);
      latest = answering;
      return answering;
    };
    // The editor would list a name once for each source that knows it, so the others are asked through these.
    const others = Array.from({ length: MAX_OTHER_COMPLETION_SOURCES }, (_, index): CompletionSource => {
      return async (context) => {
        const result = await otherSource(context, index)?.(context);
        if (!result) return null;
        await this.#inTime(latest);
        // Read anew for each list: a slow server answers when the others' names are shown already.
        return {
          ...result,
          get options() {
            return without(result.options, served, context.view);
          },
        };
      };
    });
    return [
      completeAtOnceKeys,
      autocompletion({ override: [ofServer, ...others], icons: false, addToOptions: [TYPE_ICON] }),
    ];
  }

  async #completionSource(tabId: string, context: CompletionContext): Promise<CompletionResult | null> {
    const { state, pos, explicit } = context;
    const view = this.#ports.resolve(tabId)?.handle.view;
    const languageId = this.#languageOf(tabId);
    if (view?.state.doc !== state.doc || languageId === null) return null;
    const word = context.matchBefore(COMPLETION_WORD);
    const charBefore = state.sliceDoc(Math.max(0, pos - 1), pos);
    const isTriggered = !word && isTrigger(charBefore, languageId);
    // A number is no beginning of a name.
    if (!explicit && !isTriggered && (!word || /^\d/.test(word.text))) return null;

    const isShown = (): boolean => this.#ports.resolve(tabId)?.handle.view === view;
    const list = new CompletionList({
      tabId,
      view,
      requests: this.#requests,
      clock: this.#ports.clock,
      isShown,
      accepted: this.#accepted,
    });
    const answer = await this.#requests.request(this.#requests.documentContext(tabId)!, {
      method: 'textDocument/completion',
      position: positionAtOffset(state.doc, pos),
      extra: { context: isTriggered ? { triggerKind: 2, triggerCharacter: charBefore } : { triggerKind: 1 } },
    });
    const items = context.aborted ? [] : completionItemsOf(answer);
    if (items.length === 0) return null;
    const from = word?.from ?? pos;
    const isIncomplete = isPlainRecord(answer) && answer['isIncomplete'] === true;
    const options = list.toCompletions(items, from);
    return { from, options, getMatch: shownMatch, ...(!isIncomplete && { validFor: COMPLETION_WORD }) };
  }

  #inTime(answer: Promise<unknown>): Promise<void> {
    return new Promise((resolve) => {
      const cancel = this.#ports.clock.after(SERVER_COMPLETION_WAIT_MS, resolve);
      const end = (): void => {
        cancel();
        resolve();
      };
      answer.then(end, end);
    });
  }
}

function isTrigger(character: string, languageId: string): boolean {
  const own = TRIGGER_CHARACTERS.find(([languages]) => languages.test(languageId))?.[1] ?? '';
  return character !== '' && `.${own}`.includes(character);
}

function otherSource({ state, pos }: CompletionContext, index: number): CompletionSource | undefined {
  const source = state.languageDataAt<CompletionSource | (string | Completion)[]>('autocomplete', pos)[index];
  return Array.isArray(source) ? completeFromList(source) : source;
}

/** Templates stay: they do more than the server's name of the same spelling. So does a name that a person went to. */
function without(
  options: readonly Completion[],
  served: ReadonlySet<string>,
  view: EditorView | undefined,
): readonly Completion[] {
  const chosen = view && selectedCompletionIndex(view.state) ? selectedCompletion(view.state) : null;
  return options.filter((one) => typeof one.apply === 'function' || !served.has(one.label) || one === chosen);
}

/** The matched letters, moved from the text that was matched to the one that is shown. */
function shownMatch({ label, displayLabel = label }: Completion, matched: readonly number[] = []): readonly number[] {
  const shift = displayLabel.lastIndexOf(label);
  return shift < 0 ? [] : matched.map((offset) => offset + shift);
}

const TYPE_ICON = {
  position: 20,
  render({ type = '' }: Completion): Node {
    const name = TYPE_ICONS[type];
    return element('span', { class: 'cm-lsp-completion-icon', 'data-icon': name }, name && icon(name));
  },
};
