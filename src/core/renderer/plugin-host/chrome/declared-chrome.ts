/** What plugins show in the window whether or not they run. */
import type { PluginCatalogueProgress } from '#contracts/plugin-api/activation/catalogue-progress.ts';
import {
  pluginDeclaredStatusItems,
  pluginDeclaredTitleBarItems,
} from '#contracts/plugin-api/packages/contributions/bar-items.ts';
import { pluginLanguageClaims } from '#contracts/plugin-api/packages/contributions/languages.ts';
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import type { DeclaredChrome } from '../../ui/docks/contract.ts';
import type { PluginEntry } from '../activation/contract.ts';
import { pluginDeclaredKeybindings, pluginDeclaredMenuEntries, pluginDeclaredSnippets } from './projections.ts';

export interface DeclaredItems<Item> {
  readonly pluginId: string;
  readonly items: readonly Item[];
}

/**
 * Taken from the function's result, so the receivers' types follow when a list there changes.
 */
export type DeclaredPluginChrome = ReturnType<typeof declaredChromeOf>;
export type DeclaredCommandTitles = DeclaredPluginChrome['titles'][number];

/** Every list has the plugins in the order given. */
export function declaredChromeOf(entries: readonly PluginEntry[], runCommand: (commandId: string) => void) {
  // An entry without a manifest is left out of all the lists, since there is nothing to read from
  // it.
  const plugins = entries.flatMap(({ id, manifest }) => (manifest ? [{ pluginId: id, manifest }] : []));
  // Leaves out plugins that declare nothing of the kind. With two plugins of which only the second
  // has toolbar items, the result has one element, for the second. `read` may answer undefined,
  // which counts as empty.
  const itemsOf = <Item>(read: (manifest: (typeof plugins)[number]['manifest']) => readonly Item[] | undefined) =>
    plugins
      .map(({ pluginId, manifest }) => ({ pluginId, pluginName: manifest.name, items: read(manifest) ?? [] }))
      .filter(({ items }) => items.length > 0);
  // `declared` and `titles` have an element for each plugin with a manifest, even if its lists are
  // empty. `languages` is flat, with the plugin id passed to the reader. The other lists come from
  // `itemsOf`, and some rename `items` to what their receiver expects.
  return {
    declared: plugins.map(({ pluginId, manifest }): DeclaredChrome => ({
      pluginId,
      pluginName: manifest.name,
      panels: pluginDeclaredPanels(manifest),
      actions: (manifest.contributes?.activityActions ?? []).map(({ command, ...action }) => ({
        ...action,
        // The command id is taken out of the action and lives on only in this closure, so whoever
        // draws the action needs to know no commands.
        onClick: () => runCommand(command),
      })),
    })),
    toolbar: itemsOf(({ contributes }) => contributes?.toolbar),
    titles: plugins.map(({ pluginId, manifest }) => ({
      pluginId,
      name: manifest.name,
      commands: manifest.contributes?.commands ?? [],
      menus: pluginDeclaredMenuEntries(manifest),
    })),
    themes: itemsOf(({ contributes }) => contributes?.themes).map(({ items, ...plugin }) => ({
      ...plugin,
      themes: items,
    })),
    languages: plugins.flatMap(({ pluginId, manifest }) => pluginLanguageClaims(manifest, pluginId)),
    statusBar: itemsOf(pluginDeclaredStatusItems),
    titleBar: itemsOf(pluginDeclaredTitleBarItems),
    keybindings: itemsOf(pluginDeclaredKeybindings).map(({ pluginId, items }) => ({ pluginId, keybindings: items })),
    snippets: itemsOf(pluginDeclaredSnippets).map(({ pluginId, items }) => ({ pluginId, snippets: items })),
  };
}

/**
 * Ties a port to one list by its key: a receiver cannot be given a list of another shape.
 */
type Receiver<List extends keyof DeclaredPluginChrome> = (list: DeclaredPluginChrome[List]) => void;

/** Each receiver holds exactly what it is given, and drops the rest. */
export interface PluginChromeSyncPorts {
  readonly syncCommandTitles: Receiver<'titles'>;
  readonly syncDeclared: Receiver<'declared'>;
  readonly syncToolbar: Receiver<'toolbar'>;
  readonly syncThemes: Receiver<'themes'>;
  readonly syncLanguages: Receiver<'languages'>;
  readonly syncStatusBar: Receiver<'statusBar'>;
  readonly syncTitleBar: Receiver<'titleBar'>;
  readonly syncKeybindings: Receiver<'keybindings'>;
  readonly syncSnippets: Receiver<'snippets'>;
  /**
   * Not a receiver: it is handed to `declaredChromeOf` and called when a declared action is
   * clicked.
   */
  readonly runCommand: (commandId: string) => void;
}

/** Holds the window to the chrome of one set of plugins. The plugin host chooses the set, and prunes it. */
export class PluginChromeSync {
  readonly #ports: PluginChromeSyncPorts;

  constructor(ports: PluginChromeSyncPorts) {
    this.#ports = ports;
  }

  /**
   * Shows panels from catalogue progress, before full entries are at hand. Only the `declared`
   * receiver is called, with no actions. As a receiver drops what it is not given, the next `sync`
   * replaces these panels.
   */
  syncProvisionalPanels(entries: readonly PluginCatalogueProgress['entry'][]): void {
    this.#ports.syncDeclared(
      entries.map(({ id, name, panels }) => ({ pluginId: id, pluginName: name, panels, actions: [] })),
    );
  }

  sync(entries: readonly PluginEntry[]): void {
    const ports = this.#ports;
    // All lists are built before the first receiver is called, so a manifest that makes a reader
    // throw leaves the window as it was. A receiver that throws, however, keeps those after it
    // from being called.
    const chrome = declaredChromeOf(entries, ports.runCommand);
    // Empty lists are passed on too: that is how the items of a plugin that has left the set
    // disappear. Skipping a call for an empty list would leave them on screen.
    ports.syncCommandTitles(chrome.titles);
    ports.syncDeclared(chrome.declared);
    ports.syncToolbar(chrome.toolbar);
    ports.syncThemes(chrome.themes);
    ports.syncLanguages(chrome.languages);
    ports.syncStatusBar(chrome.statusBar);
    ports.syncTitleBar(chrome.titleBar);
    ports.syncKeybindings(chrome.keybindings);
    ports.syncSnippets(chrome.snippets);
  }
}
