/** The menu entries, keys and snippets of a manifest, as the window uses them. What doesn't parse is left out. */
import {
  parsePluginKeybinding,
  type PluginKeybinding,
} from '#contracts/plugin-api/packages/contributions/keybindings.ts';
import {
  PLUGIN_MENU_PLACEMENTS,
  type PluginMenuPlacement,
} from '#contracts/plugin-api/packages/contributions/menus.ts';
import {
  parseSnippetTemplate,
  type SnippetTemplate,
} from '#contracts/plugin-api/packages/contributions/snippet-template.ts';
import type { PluginSnippetDeclaration } from '#contracts/plugin-api/packages/contributions/snippets.ts';
import { isLocalizedText } from '#contracts/plugin-api/contracts/localized-text.ts';
import { manifestContribution, manifestRows, manifestValues } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export interface DeclaredMenuEntry {
  readonly placement: PluginMenuPlacement;
  readonly command: string;
  /** Its place in the manifest's list. */
  readonly index: number;
  readonly order: number;
  readonly when?: string;
}

export interface DeclaredKeybinding {
  readonly command: string;
  readonly key: PluginKeybinding;
  readonly mac?: PluginKeybinding;
  /**
   * Kept as written, without a check of its type; `whenHolds` gets it at the press.
   */
  readonly when?: unknown;
}

export interface DeclaredSnippet extends PluginSnippetDeclaration {
  readonly template: SnippetTemplate;
}

export interface DeclaredSnippetGroup {
  readonly language: string;
  readonly snippets: readonly DeclaredSnippet[];
}

/** The chrome is projected anew after every plan, mostly from the same manifests. */
function remembered<Item>(project: (manifest: object) => Item[]): (manifest: unknown) => readonly Item[] {
  // Keyed by the manifest object itself, and weakly, so the items can be collected along with it.
  // A manifest changed in place would still give its old items; new content needs a new object.
  const known = new WeakMap<object, readonly Item[]>();
  return (manifest) => {
    // A `WeakMap` takes no primitive such as a string as a key, so these are answered before the
    // lookup.
    if (typeof manifest !== 'object' || manifest === null) return [];
    const items = known.get(manifest) ?? project(manifest);
    known.set(manifest, items);
    return items;
  };
}

export const pluginDeclaredMenuEntries = remembered((manifest) =>
  manifestValues(manifestContribution(manifest, 'menus')).flatMap((item, index): DeclaredMenuEntry[] => {
    const { placement: named, command, order = 0, when } = membersOf(item);
    // Searching the known placements turns an unchecked value into a typed one, and gives
    // undefined for a name that isn't among them.
    const placement = PLUGIN_MENU_PLACEMENTS.find((each) => each === named);
    // Orders are subtracted when the rows are sorted, and `Infinity - Infinity` is NaN, so an
    // order must be finite. A missing order is 0, but null drops the entry.
    if (!placement || typeof command !== 'string' || typeof order !== 'number' || !Number.isFinite(order)) return [];
    // `index` is counted before unusable entries are dropped, so it can have gaps; only its order
    // matters.
    return [{ placement, command, index, order, ...(typeof when === 'string' && { when }) }];
  }),
);

export function declaredKeybindingOf(item: unknown): DeclaredKeybinding | null {
  const { command, key: written, mac: writtenForMac, when } = membersOf(item);
  const key = parsePluginKeybinding(written);
  // Undefined means that no Mac key was written, null that one was written but doesn't parse. The
  // latter drops the whole binding, even when `key` is good, instead of quietly using `key` on a
  // Mac.
  const mac = writtenForMac === undefined ? undefined : parsePluginKeybinding(writtenForMac);
  if (typeof command !== 'string' || !key || mac === null) return null;
  return { command, key, ...(mac && { mac }), ...(when !== undefined && { when }) };
}

export const pluginDeclaredKeybindings = remembered((manifest) =>
  manifestRows(manifestContribution(manifest, 'keybindings')).flatMap((item) => declaredKeybindingOf(item) ?? []),
);

export const pluginDeclaredSnippets = remembered((manifest) =>
  manifestRows(manifestContribution(manifest, 'snippets')).flatMap((group): DeclaredSnippetGroup[] => {
    const { language } = group;
    // Snippets are judged one by one: of three with one body that doesn't parse, two remain. An
    // unusable description costs only the description.
    const snippets = manifestRows(group['snippets']).flatMap(({ prefix, body, description }): DeclaredSnippet[] => {
      const parsed = parseSnippetTemplate(body);
      if (typeof prefix !== 'string' || typeof body !== 'string' || !parsed.ok) return [];
      return [{ prefix, body, template: parsed.template, ...(isLocalizedText(description) && { description }) }];
    });
    // A group with no usable snippet left is dropped, so later code can count on at least one.
    return typeof language === 'string' && snippets.length > 0 ? [{ language, snippets }] : [];
  }),
);
