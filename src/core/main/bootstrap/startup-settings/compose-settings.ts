/*
 * Builds the secrets store and the announcer around an existing settings store, then opens them to
 * the windows through channels. Both stores share the same workspace contexts, and the secrets
 * start with the settings' active workspace, so that has to be set beforehand. The interface
 * language is taken from the settings once here and again at each change.
 */
import path from 'node:path';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { initI18n } from '#contracts/shared/i18n/translation.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type { Page, Shell } from '#contracts/shared/shell/index.ts';
import { keymapPickerOptions } from '../../settings/keybindings/keymap-import.ts';
import { SecretsStore } from '../../settings/secrets/secrets-store.ts';
import { SettingsAnnouncer } from '../../settings/settings-announcer.ts';
import { type PluginStorageRights, registerSettingsChannels } from '../../settings/settings-channels.ts';
import type { SettingsStore } from '../../settings/settings-store.ts';
import type { WorkbenchWindowRegistry } from '../../windows/registry.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';

export interface SettingsCompositionPorts {
  readonly shell: Pick<Shell, 'vault' | 'openDialog'>;
  readonly store: SettingsStore;
  readonly contexts: WindowWorkspaceContexts;
  readonly registry: WorkbenchWindowRegistry;
  readonly channels: ChannelRegistrar;
  readonly plugins: PluginStorageRights;
  /** The secrets of this person on this computer. */
  readonly machineSecretsFile: string;
  readonly packageFolds: readonly PluginPackageFold[];
  /** Settings changed, whoever did it: time to build the menu anew. */
  readonly onChanged: () => void;
}

export interface SettingsServices {
  readonly secrets: SecretsStore;
  readonly announcer: SettingsAnnouncer;
}

/** Joins settings and secrets to the windows. Call it before the first window exists. */
export function composeSettings(ports: SettingsCompositionPorts): SettingsServices {
  const { shell, store, contexts, registry, channels } = ports;
  const secrets = new SecretsStore({
    vault: shell.vault,
    machineFile: ports.machineSecretsFile,
    // A project's secrets lie beside its settings.
    file: (folder) => path.join(path.dirname(store.projectFileFor(folder)), 'secrets.json'),
    initialFolder: store.activeWorkspace,
    packageFolds: ports.packageFolds,
  });
  // Both stores get their contexts before the channels are registered, so no request from a page
  // can meet a store without them.
  store.useWorkspaceContext(contexts);
  secrets.useWorkspaceContext(contexts);
  initI18n(store.get().language);
  const announcer = new SettingsAnnouncer({
    store,
    // Read anew at each call, so windows opened or closed after this composition are taken into
    // account.
    pages: () => registry.list().map((window) => window.page),
    contexts,
    onChanged() {
      // The language is switched first: `onChanged` builds the menu, whose texts would otherwise
      // still be in the former language.
      initI18n(store.get().language);
      ports.onChanged();
    },
  });
  // Gives the first chosen file, or null when the dialog returns none. A page without a registered
  // window gets a dialog without an owner.
  const pickKeymap = async (page: Page, source: 'vscode' | 'jetbrains'): Promise<string | null> => {
    const files = await shell.openDialog(keymapPickerOptions(source), registry.windowFor(page) ?? undefined);
    return files?.[0] ?? null;
  };
  registerSettingsChannels(channels, { store, secrets, announcer, pickKeymap, plugins: ports.plugins });
  return { secrets, announcer };
}
