/*
 * Shows what is known about a symbol in a panel under its line: facts that open their sources, and
 * a button for a longer explanation if the report offers one. Each `show` builds its own elements
 * and hands them to the instance's one line peek. An explanation arrives later and is appended to
 * the element that asked for it, provided that it is still shown.
 */
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { FactSource } from '#contracts/shared/intelligence/code-facts.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';
import { LinePeek } from '../base/line-peek.ts';
import './why-peek.css';

const FULL_HEIGHT = 260;
/** The title, and the room around the list. */
const HEAD_HEIGHT = 48;
const ROW_HEIGHT = 24;
const LINE_HEIGHT = 20;

export interface WhyPeekReport {
  readonly symbol: { readonly name: string };
  readonly facts: readonly { readonly text: string; readonly title?: string; readonly source: FactSource }[];
  readonly explain?:
    | (() => Promise<{ readonly explanation: string; readonly sources: readonly FactSource[] }>)
    | undefined;
}

export interface WhyPeekPorts {
  readonly open: (source: FactSource) => void;
}

/** Why a piece of code is as it is, under its line. */
export class WhyPeek {
  readonly #ports: WhyPeekPorts;
  readonly #peek = new LinePeek();

  constructor(ports: WhyPeekPorts) {
    this.#ports = ports;
  }

  /** The line counts from one. */
  show(view: EditorView, line: number, { symbol, facts, explain }: WhyPeekReport): void {
    const body =
      facts.length > 0
        ? element(
            'ul',
            { class: 'why-facts' },
            ...facts.map(({ text, title = text, source }) => this.#row(title, source)),
          )
        : element('p', { class: 'why-nothing' }, t('ai.intelligence.nothingKnown'));
    // Runs on a click, by which time `button` and `dom`, declared further down, are set.
    const ask = async (): Promise<void> => {
      // Keeps a second click from starting another request while this one runs.
      button.disabled = true;
      try {
        const { explanation, sources } = await explain!();
        // During the wait the peek may have been closed or shown with another report, and a late
        // answer must not touch it.
        if (!this.#peek.isShown(dom)) return;
        const rows = sources.map((source) => this.#row(sourceLabel(source), source));
        dom.append(
          element('p', { class: 'why-explanation' }, explanation),
          element('ul', { class: 'why-facts' }, ...rows),
        );
        button.remove();
      } catch (error) {
        const message = failureText(error);
        if (this.#peek.isShown(dom)) dom.append(element('p', { class: 'why-explanation', role: 'alert' }, message));
        // After a failure the button works again for another try, whereas success removes it.
        // Messages of earlier failures stay in the panel.
        button.disabled = false;
      }
    };
    const button = kitButton({
      label: t('ai.intelligence.explain'),
      icon: 'sparkle',
      showLabel: true,
      variant: 'ghost',
      onClick: () => void ask(),
    });
    // A height is set only without `explain`, when nothing will be appended later. Three facts of
    // one line each give 48 + 72 = 120; no facts still get one row, 48 + 24 = 72; a long list
    // stops at 260.
    const dom = this.#peek.show(view, line, {
      title: t('ai.intelligence.whyTitle', { name: symbol.name }),
      closeLabel: t('ai.intelligence.closeWhy'),
      className: 'why-peek',
      ...(!explain && { height: Math.min(FULL_HEIGHT, HEAD_HEIGHT + Math.max(ROW_HEIGHT, heightOf(facts))) }),
      body: [body],
      actions: explain ? [button] : [],
    });
  }

  close(): void {
    this.#peek.close();
  }

  dispose(): void {
    this.close();
  }

  #row(text: string, source: FactSource): HTMLElement {
    // The first line of the text becomes the name and the rest the details, with their line breaks
    // kept.
    const [name = '', ...details] = text.split('\n');
    const more = details.length > 0 && element('span', { class: 'why-details' }, details.join('\n'));
    const open = (): void => this.#ports.open(source);
    return element('li', {}, element('button', { type: 'button', onclick: open }, name, more));
  }
}

function heightOf(facts: WhyPeekReport['facts']): number {
  // A text of three lines counts 24 + 2 × 20 = 64.
  return facts.reduce((height, { text }) => height + ROW_HEIGHT + (text.split('\n').length - 1) * LINE_HEIGHT, 0);
}

/** What a source is called where nothing more is known of it. */
export function sourceLabel(source: FactSource): string {
  if (source.kind === 'rule') return source.url;
  if (source.kind === 'commit') return source.commit.slice(0, 8);
  // Splits at both kinds of slash, so Windows paths are shortened to their file name too.
  const path = 'filePath' in source ? source.filePath.split(/[/\\]/).at(-1) : undefined;
  // Ranges count lines from zero: a start line of 11 is shown as `:12`.
  const line = source.kind === 'location' ? `:${source.range.start.line + 1}` : '';
  // A missing path and one that ends in a slash both fall back to the general label.
  return path ? `${path}${line}` : t('ai.intelligence.source');
}
