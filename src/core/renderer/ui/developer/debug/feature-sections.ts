/*
 * Builds one section for each debug feature that the session's adapter supports: stop rules,
 * loaded sources, modules, disassembly and memory. Every paint goes through render, which rebuilds
 * the tree only when the session, its capabilities or the translated text differ, and then runs
 * the registered updates. Stop rules and disassembly are drawn from values kept in the
 * controller's features, so they return after a rebuild. Lists and memory live only in the
 * elements that their load buttons filled, so a rebuild drops them.
 */
import type { DebugFeatureMethod, DebugFeatureResult } from '#contracts/shared/debug/features.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { recordsOf, textOf, type AnswerRecord } from '../../../model/developer/debug/answers.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import type { Disassembly } from '../../../model/developer/debug/features/contract.ts';
import { element } from '../../kit/element.ts';
import type { DebugPanelPorts } from './contract.ts';
import { featureAction, keepOneStop, listOfRows, section } from './controls.ts';
import { MEMORY_READ_BYTES, MEMORY_ROW_BYTES } from './limits.ts';
import { dataBreakpointRows, exceptionFilterRows, functionBreakpointRows } from './stop-rules.ts';

const STOP_RULES = [
  ['setExceptionBreakpoints', 'debug.exceptions', exceptionFilterRows],
  ['setFunctionBreakpoints', 'debug.functionBreakpoints', functionBreakpointRows],
  ['setDataBreakpoints', 'debug.dataBreakpoints', dataBreakpointRows],
] as const;

/**
 * Disabled rows do not match, so an entry that cannot be opened takes no part in keyboard
 * movement.
 */
const LISTED = '.debug-row:enabled';

/**
 * The marker goes to the line whose address strictly equals the reference; the other lines get two
 * spaces instead, which keeps the columns aligned.
 */
export function instructionListing({ reference, instructions }: Omit<Disassembly, 'sessionId'>): string {
  const lines = instructions.map(({ address, instructionBytes, instruction, symbol }) => {
    const columns = [address, instructionBytes, instruction].map(textOf).join('\t');
    // An empty symbol makes the && yield an empty string, so the line ends after its columns
    // without a dangling separator.
    return `${address === reference ? '▶ ' : '  '}${columns}${textOf(symbol) && ` · ${textOf(symbol)}`}`;
  });
  return lines.join('\n');
}

export function memoryListing({ address, data, unreadableBytes }: DebugFeatureResult, reference: string): string {
  const hex = (value: number, digits: number): string => value.toString(16).padStart(digits, '0');
  // The data is base64. atob gives one character per byte with a code from 0 to 255, so two hex
  // digits always suffice; malformed base64 throws here.
  const bytes = Array.from(atob(textOf(data)), (byte) => hex(byte.charCodeAt(0), 2));
  const lines = [textOf(address) || reference];
  // Offsets count from the address in the heading. With 16 bytes a row, 20 bytes give row 00000000
  // with 16 of them and row 00000010 with the last 4; empty data gives no row.
  for (let offset = 0; offset < bytes.length; offset += MEMORY_ROW_BYTES)
    lines.push(`${hex(offset, 8)}  ${bytes.slice(offset, offset + MEMORY_ROW_BYTES).join(' ')}`);
  if (unreadableBytes) lines.push(t('debug.unreadableBytes', { count: textOf(unreadableBytes) }));
  return lines.join('\n');
}

/**
 * The tabindex lets the keyboard reach and scroll a listing that is longer than its box.
 */
function listing(label: string, text: string): HTMLElement {
  return element('pre', { class: 'debug-listing', role: 'group', tabindex: 0, 'aria-label': label }, text);
}

/** A section for each thing that the session's adapter offers. What was loaded into one stays with the session. */
export class DebugFeatureSections {
  readonly el = element('div', { class: 'debug-features' });
  readonly #controller: DebugController;
  readonly #openFile: DebugPanelPorts['openFile'];
  /**
   * No JSON array equals the empty string, so the first render always builds.
   */
  #builtFor = '';
  #updates: (() => void)[] = [];

  constructor(controller: DebugController, openFile: DebugPanelPorts['openFile']) {
    this.#controller = controller;
    this.#openFile = openFile;
  }

  render(): void {
    const { state } = this.#controller;
    // Compared as text, so a new capabilities object with equal content causes no rebuild. The
    // translated word stands in for the language: when it changes, all titles are made anew.
    const wanted = JSON.stringify([state?.sessionId, state?.capabilities, t('debug.load')]);
    if (wanted !== this.#builtFor) this.#build();
    this.#builtFor = wanted;
    // Runs right after a build as well, which fills the new sections within the same paint.
    for (const update of this.#updates) update();
  }

  #build(): void {
    const controller = this.#controller;
    const supports = (method: DebugFeatureMethod): boolean => controller.features.supports(method);
    // Emptied before the sections register theirs; otherwise updates of the discarded sections
    // would go on drawing into detached elements.
    this.#updates = [];
    const rules = STOP_RULES.filter(([method]) => supports(method)).map(([, key, rows]) => {
      const { el, body } = section(t(key));
      this.#follow(
        () => controller.features.configuration,
        () => body.replaceChildren(...rows(controller)),
      );
      return el;
    });
    const others = [
      supports('loadedSources') && this.#listSection(t('debug.loadedSources'), 'loadedSources', 'sources'),
      supports('modules') && this.#listSection(t('debug.modules'), 'modules', 'modules'),
      supports('disassemble') && this.#instructionSection(),
      supports('readMemory') && this.#memorySection(),
    ];
    // An unsupported feature leaves false in the list, which must go before the elements are
    // placed.
    this.el.replaceChildren(...rules, ...others.filter((each) => each !== false));
  }

  /** Draws at every paint that finds another value. */
  #follow<Value>(read: () => Value, draw: (value: Value) => void): void {
    // A first value of undefined counts as already drawn, so the section stays as built. Values
    // are compared by identity: an object has to be replaced, not changed in place, to be drawn
    // again.
    let drawn: unknown;
    this.#updates.push(() => {
      const value = read();
      if (value !== drawn) draw(value);
      drawn = value;
    });
  }

  #listSection(title: string, method: DebugFeatureMethod, key: string): HTMLElement {
    const rows = listOfRows(LISTED, 'debug-list');
    const content = element('div');
    const load = featureAction(t('debug.load'), async () => {
      // A failing request throws before anything is replaced, so the former list stays.
      const items = recordsOf((await this.#controller.features.request({ method, args: {} }))[key]);
      rows.replaceChildren(...items.map((item) => this.#listRow(item, method === 'loadedSources', content)));
      keepOneStop(rows, LISTED);
      // A source text shown below belonged to a row of the former list, so it goes with it.
      content.replaceChildren();
    });
    return section(title, load, rows, content).el;
  }

  #listRow(item: AnswerRecord, isSource: boolean, content: HTMLElement): HTMLElement {
    const { name, path, id, sourceReference } = item;
    const showSource = async (): Promise<void> => {
      // The debug adapter protocol has a place for the reference both beside and inside the
      // source, so both carry the same number.
      const args = { sourceReference, source: { sourceReference } };
      const answer = await this.#controller.features.request({ method: 'source', args });
      content.replaceChildren(listing(textOf(name) || t('debug.loadedSources'), textOf(answer['content'])));
    };
    let onclick: (() => void) | undefined;
    // A positive reference means that the adapter holds the text, and it wins over a path. A
    // source with reference 7 is requested; one with reference 0 and a path opens as a file; an
    // item with neither gets a disabled row.
    if (isSource && typeof sourceReference === 'number' && sourceReference > 0)
      onclick = () => void showSource().catch((error: unknown) => this.#controller.reportError(error));
    else if (typeof path === 'string') onclick = () => this.#openFile(path, 0);
    return element(
      'button',
      { type: 'button', class: 'debug-row', title: textOf(path), disabled: !onclick, onclick },
      element('span', { class: 'debug-label' }, textOf(name) || textOf(path) || textOf(id)),
    );
  }

  #instructionSection(): HTMLElement {
    const controller = this.#controller;
    const content = element('div');
    // The button only asks. Drawing is left to the follower below, so a disassembly requested from
    // a row of the stack appears here too.
    const load = featureAction(t('debug.load'), () => {
      const pointer = controller.activeFrame?.instructionPointerReference;
      if (pointer === undefined) throw new Error(t('debug.noStoppedFrame'));
      return controller.features.viewDisassembly(pointer);
    });
    const { el } = section(t('debug.disassembly'), load, content);
    this.#follow(
      () => controller.features.disassembly,
      (disassembly) => {
        if (!disassembly) return content.replaceChildren();
        const block = listing(t('debug.disassembly'), instructionListing(disassembly));
        content.replaceChildren(block);
        // Opened before measuring, because a closed details element does not lay out its content
        // and the heights would be zero. With a scroll height of 1000 and a visible height of 200,
        // the listing scrolls to 400.
        el.open = true;
        // The current instruction stands in the middle.
        block.scrollTop = (block.scrollHeight - block.clientHeight) / 2;
        block.scrollIntoView({ block: 'nearest' });
      },
    );
    return el;
  }

  #memorySection(): HTMLElement {
    const controller = this.#controller;
    const label = t('debug.memoryAddress');
    const address = element('input', { class: 'v-input', placeholder: label, 'aria-label': label, spellcheck: false });
    const content = element('div');
    const load = featureAction(t('debug.load'), async () => {
      // Blank input falls back to the instruction pointer of the active frame. With neither,
      // nothing is requested and the focus moves to the field.
      const memoryReference = address.value.trim() || controller.activeFrame?.instructionPointerReference;
      if (!memoryReference) return address.focus();
      const args = { memoryReference, offset: 0, count: MEMORY_READ_BYTES };
      const answer = await controller.features.request({ method: 'readMemory', args });
      content.replaceChildren(listing(t('debug.memory'), memoryListing(answer, memoryReference)));
    });
    // Enter presses the button, so both ways share one path for loading and failing.
    address.addEventListener('keydown', ({ key }) => key === 'Enter' && load.click());
    return section(t('debug.memory'), element('div', { class: 'debug-watch-form' }, address, load), content).el;
  }
}
