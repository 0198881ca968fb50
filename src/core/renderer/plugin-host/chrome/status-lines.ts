/*
 * Shows the plugins' lines in the status bar. A line can carry a declared spec from a manifest and
 * a dynamic one from a running plugin: `syncStatusBar` renews the first, `addStatusBarItem` and
 * its handle set and clear the second. `paintStatus` derives the element from both, with the
 * dynamic one on top, and has to follow a change of either. A line without a declaration goes with
 * its handle.
 */
import type { PluginStatusItem } from '#contracts/plugin-api/packages/contributions/bar-items.ts';
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { element } from '../../ui/kit/element.ts';
import type { DeclaredItems } from './declared-chrome.ts';

export interface StatusItemSpec {
  /** That of a declared line, which the item takes over while it lives. */
  readonly id?: string | undefined;
  readonly text: LocalizedText;
  readonly title?: LocalizedText | undefined;
  readonly command?: string | undefined;
}

export interface StatusItemHandle {
  update(text: LocalizedText): void;
  remove(): void;
}

/**
 * One frozen object serves all callers that come after disposal.
 */
export const NOOP_STATUS_ITEM: StatusItemHandle = Object.freeze({ update: () => undefined, remove: () => undefined });

interface StatusLine {
  /** Only of a declared line. */
  readonly key: string | undefined;
  declared: StatusItemSpec | undefined;
  dynamic: StatusItemSpec | undefined;
  readonly el: HTMLElement;
}

/** The plugins' lines in the status bar, in the order in which they came. */
export class PluginStatusLines {
  readonly #slot: HTMLElement;
  readonly #runChromeCommand: (commandId: string) => void;
  readonly #statusSpecs = new Set<StatusLine>();
  #disposed = false;

  constructor(slot: HTMLElement, runChromeCommand: (commandId: string) => void) {
    this.#slot = slot;
    this.#runChromeCommand = runChromeCommand;
  }

  syncStatusBar(entries: readonly DeclaredItems<PluginStatusItem>[]): void {
    // If a plugin declares an id twice, the later item counts, at the place of the first.
    const wanted = new Map<string, PluginStatusItem>(
      entries.flatMap(({ pluginId, items }) => items.map((item) => [`${pluginId}:${item.id}`, item] as const)),
    );
    for (const line of this.#statusSpecs) {
      // A line without a key belongs to its handle alone, so a sync leaves it untouched.
      if (line.key === undefined) continue;
      line.declared = wanted.get(line.key);
      // `delete` tells whether the line is still wanted and also strikes it off, so only new items
      // remain. With lines "a" and "b" and "b" and "c" wanted, "a" is removed, "b" is renewed and
      // "c" is mounted below.
      if (!wanted.delete(line.key)) this.#remove(line);
    }
    for (const [key, item] of wanted) this.#mountStatus(key).declared = item;
    this.refreshLabels();
  }

  addStatusBarItem(pluginId: string, spec: StatusItemSpec): StatusItemHandle {
    if (this.#disposed) return NOOP_STATUS_ITEM;
    const declared = this.#statusSpecs
      .values()
      .find(({ key }) => spec.id !== undefined && key === `${pluginId}:${spec.id}`);
    const line = declared ?? this.#mountStatus(undefined);
    // A copy, so `update` doesn't write into the caller's object. Its identity also marks which
    // handle owns the line.
    const own = { ...spec };
    line.dynamic = own;
    paintStatus(line);
    return {
      update(text) {
        own.text = text;
        paintStatus(line);
      },
      remove: () => {
        // An old handle must not clear an item that has since taken over the line. This also makes
        // a second call do nothing.
        if (line.dynamic !== own) return;
        line.dynamic = undefined;
        if (line.declared) paintStatus(line);
        else this.#remove(line);
      },
    };
  }

  refreshLabels(): void {
    // The specs keep their texts unresolved, so painting again is enough after a change of
    // language.
    this.#statusSpecs.forEach(paintStatus);
  }

  dispose(): void {
    this.#disposed = true;
    for (const line of this.#statusSpecs) this.#remove(line);
  }

  #mountStatus(key: string | undefined): StatusLine {
    const run = (): void => {
      // The command is looked up at the press, so one handler serves through later changes of the
      // specs. `line` is assigned by then, though it is declared further down.
      const command = commandOf(line);
      if (command !== undefined) this.#runChromeCommand(command);
    };
    const el = element('span', {
      class: 'status-item',
      onclick: run,
      // A `span` doesn't turn Enter or Space into a click as a button does.
      onkeydown: (event) => {
        if (event.key === 'Enter' || event.key === ' ') run();
      },
    });
    const line: StatusLine = { key, declared: undefined, dynamic: undefined, el };
    this.#statusSpecs.add(line);
    this.#slot.append(el);
    return line;
  }

  #remove(line: StatusLine): void {
    this.#statusSpecs.delete(line);
    line.el.remove();
  }
}

function commandOf({ declared, dynamic }: StatusLine): string | undefined {
  // A dynamic spec without a command keeps the declared one, so the line stays clickable.
  return dynamic?.command ?? declared?.command;
}

function paintStatus(line: StatusLine): void {
  const { declared, dynamic, el } = line;
  // The text comes from the upper spec alone: an empty dynamic text hides the declared one. The
  // title, in contrast, falls back when it is missing.
  const text = resolveLocalizedText((dynamic ?? declared)?.text ?? '');
  const isClickable = commandOf(line) !== undefined;
  if (el.textContent !== text) el.textContent = text;
  el.title = resolveLocalizedText(dynamic?.title ?? declared?.title ?? '');
  el.classList.toggle('clickable', isClickable);
  el.role = isClickable ? 'button' : null;
  // A line without a command is left out of the tab order.
  el.tabIndex = isClickable ? 0 : -1;
}
