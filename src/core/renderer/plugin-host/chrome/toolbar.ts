/*
 * Keeps one specification for a plugin button and, under it, one element per group of editors.
 * Specifications come from calls at run time or from the declared items that a sync passes in, and
 * both kinds live in one set. Adding and syncing end with a pass over the groups, which mounts
 * what is missing. The groups are read anew at that pass and not watched here, so a new group has
 * no buttons until the next one.
 */
import type { PluginToolbarButton } from '#contracts/plugin-api/packages/contributions/buttons.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { element } from '../../ui/kit/element.ts';
import { icon, isIconName } from '../../ui/kit/icon.ts';
import { NOOP_PLUGIN_SUBSCRIPTION } from '../contributions/registry.ts';
import type { DeclaredItems } from './declared-chrome.ts';

export interface ToolbarGroup {
  addPluginButton(button: HTMLElement): void;
}

interface ToolbarSpec {
  /**
   * Plugin id and command with a space between: plugin `a` with command `b.run` gives `a b.run`.
   * Dynamic specs may share a key, since the set tells them apart as objects.
   */
  readonly key: string;
  readonly dynamic: boolean;
  /**
   * A sync replaces it in place. The click handler reads it at the click, so a mounted element
   * needs no new listener.
   */
  button: PluginToolbarButton;
  readonly els: Map<ToolbarGroup, HTMLElement>;
}

/** The plugins' buttons above each group of editors. */
export class PluginToolbar {
  readonly #groups: () => readonly ToolbarGroup[];
  readonly #runChromeCommand: (commandId: string) => void;
  readonly #toolbarSpecs = new Set<ToolbarSpec>();
  #disposed = false;

  constructor(groups: () => readonly ToolbarGroup[], runChromeCommand: (commandId: string) => void) {
    this.#groups = groups;
    this.#runChromeCommand = runChromeCommand;
  }

  addToolbarButton(pluginId: string, button: PluginToolbarButton): Subscription {
    if (this.#disposed) return NOOP_PLUGIN_SUBSCRIPTION;
    const spec = { key: `${pluginId} ${button.command}`, dynamic: true, button, els: new Map() };
    this.#toolbarSpecs.add(spec);
    this.followGroups();
    return { dispose: () => this.#remove(spec) };
  }

  syncToolbar(entries: readonly DeclaredItems<PluginToolbarButton>[]): void {
    const wanted = new Map<string, PluginToolbarButton>(
      entries.flatMap(({ pluginId, items }) => items.map((item) => [`${pluginId} ${item.command}`, item] as const)),
    );
    for (const spec of this.#toolbarSpecs) {
      const button = wanted.get(spec.key);
      // What is left in the map after the loop is new. A dynamic spec with a declared key takes
      // over the declared button, so no second spec is added for it.
      wanted.delete(spec.key);
      if (button) spec.button = button;
      else if (!spec.dynamic) this.#remove(spec);
    }
    for (const [key, button] of wanted) this.#toolbarSpecs.add({ key, dynamic: false, button, els: new Map() });
    this.refreshLabels();
    this.followGroups();
  }

  /** Gives new groups their buttons, and forgets those that have closed. */
  followGroups(): void {
    const groups = this.#groups();
    for (const spec of this.#toolbarSpecs) {
      // The element is only forgotten here, not taken out of the closed group.
      for (const group of spec.els.keys()) if (!groups.includes(group)) spec.els.delete(group);
      for (const group of groups) if (!spec.els.has(group)) this.#mountToolbarButton(spec, group);
    }
  }

  refreshLabels(): void {
    for (const { button, els } of this.#toolbarSpecs) for (const el of els.values()) paintButton(el, button);
  }

  dispose(): void {
    this.#disposed = true;
    for (const spec of this.#toolbarSpecs) this.#remove(spec);
  }

  #mountToolbarButton(spec: ToolbarSpec, group: ToolbarGroup): void {
    const el = element('button', {
      type: 'button',
      class: 'v-btn v-ghost icon-btn tab-action plugin-toolbar-btn',
      onclick: () => this.#runChromeCommand(spec.button.command),
    });
    paintButton(el, spec.button);
    spec.els.set(group, el);
    group.addPluginButton(el);
  }

  #remove(spec: ToolbarSpec): void {
    this.#toolbarSpecs.delete(spec);
    for (const el of spec.els.values()) el.remove();
  }
}

function paintButton(el: HTMLElement, button: PluginToolbarButton): void {
  const label = resolveLocalizedText(button.title);
  const name: string = button.icon ?? '';
  // A fresh element has no icon entry at all, so its first paint goes through even when label and
  // icon name are both empty.
  if (el.title === label && el.dataset['icon'] === name) return;
  el.title = el.ariaLabel = label;
  el.dataset['icon'] = name;
  el.classList.toggle('v-icon', isIconName(name));
  // A missing or unknown icon name leaves the label as the button's text.
  el.replaceChildren(isIconName(name) ? icon(name) : label);
}
