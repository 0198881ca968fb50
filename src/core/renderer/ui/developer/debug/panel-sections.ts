/*
 * Keeps the outer parts of the panel's sections: title, count badge and open state. A call to
 * create registers a section and returns its empty body for the caller to fill; update and
 * refreshLabels then work through the registered entries, so the elements themselves are kept.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import type { Section } from './controls.ts';

type SectionKind = 'stack' | 'variables' | 'watch' | 'breakpoints';

interface Entry {
  readonly kind: SectionKind;
  readonly key: MessageKey;
  readonly el: HTMLDetailsElement;
  readonly label: HTMLElement;
  readonly badge: HTMLElement;
}

function followsStops(kind: SectionKind): boolean {
  return kind === 'stack' || kind === 'variables';
}

/** The panel's four sections. Two open with a stop and close after it; between those, a person's choice stays. */
export class DebugPanelSections {
  readonly #entries: Entry[] = [];
  /**
   * Undefined until the first update, which therefore counts as a change and sets the stack and
   * variables sections whichever value it brings.
   */
  #stopped: boolean | undefined;

  create(kind: SectionKind, key: MessageKey): Section {
    const label = element('span', {}, t(key));
    const badge = element('span', { class: 'v-count', hidden: true });
    const body = element('div', { class: 'debug-section-body' });
    const attributes = { class: `v-section debug-section debug-${kind}-section`, open: !followsStops(kind) };
    const el = element('details', attributes, element('summary', {}, label, badge), body);
    this.#entries.push({ kind, key, el, label, badge });
    return { el, body };
  }

  update(stopped: boolean, counts: Readonly<Partial<Record<SectionKind, number>>>): void {
    for (const { kind, el, badge } of this.#entries) {
      if (stopped !== this.#stopped && followsStops(kind)) el.open = stopped;
      // Variables never show a count, and the stack shows one only while stopped. The other
      // sections show theirs even at 0.
      badge.hidden = kind === 'variables' || (kind === 'stack' && !stopped);
      badge.textContent = String(counts[kind] ?? 0);
    }
    this.#stopped = stopped;
  }

  refreshLabels(): void {
    for (const { key, label } of this.#entries) label.textContent = t(key);
  }
}
