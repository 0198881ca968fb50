/*
 * Connects the settings and secrets channels to the stores behind them. Handlers that change
 * settings for a page first write to the store and then answer with the announcer's state for that
 * page, which also records what the page now knows; the announcement that follows can then skip
 * it. Calls that carry a plugin principal pass through the plugin rights before a value is written
 * or a secret is looked up. Importing a keymap is the one handler here that waits for other work
 * before it writes.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { secretsChannels, settingsChannels } from '#contracts/shared/channels/settings.ts';
import type { KeymapSource } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { discoverKeybindingFile } from './keybindings/keymap-discovery.ts';
import { importKeybindingsFile } from './keybindings/keymap-import.ts';
import { recentDirectoriesOf, removeRecentDirectory } from './recent-directories.ts';
import { secretRefusal } from './secrets/secret-errors.ts';
import type { SecretScope, SecretsStore } from './secrets/secrets-store.ts';
import type { SettingsAnnouncer } from './settings-announcer.ts';
import type { SettingsStore } from './settings-store.ts';

/** What plugins may do with settings and secrets. Both throw for a plugin that has no right. */
export interface PluginStorageRights {
  /**
   * Returning is consent. `principal` is the plugin that calls and `pluginId` the one whose
   * setting changes, so an implementation has to compare the two itself.
   */
  assertSetting(page: Page, principal: PluginPrincipal, pluginId: string, key: string, scope: SecretScope): void;
  /** The key under which the store keeps a plugin's secret. */
  secretKey(page: Page, principal: PluginPrincipal, key: string, scope: SecretScope): string;
}

export interface SettingsChannelPorts {
  readonly store: SettingsStore;
  readonly secrets: SecretsStore;
  readonly announcer: SettingsAnnouncer;
  /** Asks the person for a keymap file; null when they chose none. */
  readonly pickKeymap: (page: Page, source: KeymapSource) => Promise<string | null>;
  /** Without it no plugin reaches settings or secrets. */
  readonly plugins?: PluginStorageRights;
}

/**
 * Takes the place of missing rights, so that leaving out the port refuses plugins instead of
 * letting them through. Calls without a principal don't come here.
 */
const noPluginRights: PluginStorageRights = {
  assertSetting() {
    throw secretRefusal('ipcErrors.pluginPrincipalDenied');
  },
  secretKey() {
    throw secretRefusal('ipcErrors.pluginPrincipalDenied');
  },
};

export function registerSettingsChannels(channels: ChannelRegistrar, ports: SettingsChannelPorts): void {
  const { store, announcer, pickKeymap, plugins = noPluginRights } = ports;
  channels.handle(settingsChannels.getSettings, ({ page }) => announcer.stateFor(page));
  channels.handle(settingsChannels.setSettings, ({ page }, settings) => {
    // The write and the answer belong to one turn. Were there an await between them, the announcer
    // could compare first and send the page its own change as news.
    store.setAll({ ...settings });
    return announcer.stateFor(page);
  });
  channels.handle(settingsChannels.patchSettings, ({ page }, patch) => {
    store.set({ ...patch });
    return announcer.stateFor(page);
  });
  channels.handle(settingsChannels.promoteSetting, ({ page }, key) => {
    store.promoteToMachine(key);
    return announcer.stateFor(page);
  });
  channels.handle(settingsChannels.settingOrigins, () => store.settingOrigins());
  channels.handle(settingsChannels.getSettingsPath, () => store.ensureUserFile());
  channels.handle(settingsChannels.getProjectSettingsPath, () => store.projectPath);
  channels.handle(settingsChannels.ensureProjectSettingsFile, () => store.ensureProjectFile());
  channels.handle(settingsChannels.setPluginConfig, ({ page }, id, key, value, scope, principal) => {
    // Has to stay ahead of the write, as the throw is what stops it. Without a principal the call
    // isn't a plugin's and needs no right.
    if (principal !== undefined) plugins.assertSetting(page, principal, id, key, scope);
    store.setPluginConfigKeyFor(store.activeWorkspace, id, key, value, scope);
    return announcer.stateFor(page);
  });
  channels.handle(settingsChannels.pluginConfigOrigins, (_call, id) => store.pluginConfigOrigins(id));
  channels.handle(settingsChannels.importKeybindings, async (call, source, mode, commands) => {
    const file = mode === 'auto' ? discoverKeybindingFile(source) : await pickKeymap(call.page, source);
    // Nothing was found or chosen: the answer is null and the stored keys stay as they are.
    if (file === null) return null;
    // The present keybindings are passed as a function, so they can be read when the import needs
    // them and not before the file is loaded.
    const result = await importKeybindingsFile(source, file, () => store.get().keybindings, new Set(commands));
    // The person may have taken a while to choose a file, and the page may have moved on. A throw
    // at this point leaves the settings unwritten.
    call.assertCurrent();
    // This handler answers with the import's result, not with a state, so a page that has asked
    // for its settings also gets the new ones as an event.
    store.set({ keybindings: result.keybindings });
    return result;
  });
  channels.handle(settingsChannels.getRecentDirectories, () => recentDirectoriesOf(store));
  channels.handle(settingsChannels.removeRecentDirectory, (_call, folder) => removeRecentDirectory(store, folder));
  registerSecretsChannels(channels, ports.secrets, plugins);
}

function registerSecretsChannels(
  channels: ChannelRegistrar,
  secrets: SecretsStore,
  plugins: PluginStorageRights,
): void {
  // Without a principal the key `token` is used as it stands; with one, the rights choose the
  // stored key or throw, which ends the call before the store is reached.
  const keyFor = (page: Page, principal: PluginPrincipal | undefined, key: string, scope: SecretScope): string =>
    principal === undefined ? key : plugins.secretKey(page, principal, key, scope);
  channels.handle(secretsChannels.secretsEncrypted, () => secrets.encryptionAvailable());
  // The default scope is set here once, so the key is made for the same scope that the store then
  // searches.
  channels.handle(secretsChannels.secretGet, ({ page }, key, principal, scope = 'project') =>
    secrets.get(keyFor(page, principal, key, scope), scope),
  );
  channels.handle(secretsChannels.secretSet, ({ page }, key, value, principal, scope = 'project') =>
    secrets.set(keyFor(page, principal, key, scope), value, scope),
  );
  channels.handle(secretsChannels.secretGetOrSet, ({ page }, key, value, principal, scope = 'project') =>
    secrets.getOrSet(keyFor(page, principal, key, scope), value, scope),
  );
  channels.handle(secretsChannels.secretDelete, ({ page }, key, principal, scope = 'project') =>
    secrets.delete(keyFor(page, principal, key, scope), scope),
  );
}
