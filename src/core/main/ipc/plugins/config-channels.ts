import type {
  PluginConfigProtectedCloseResult,
  PluginConfigProtectedEditResult,
  PluginConfigProtectedSaveResult,
} from '#contracts/plugin-api/configuration/protected-document.ts';
import type {
  PluginConfigRecoveryAction,
  PluginConfigRecoveryAnswer,
  PluginConfigRecoveryTombstone,
} from '#contracts/plugin-api/configuration/recovery.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginConfigChannels } from '#contracts/shared/channels/plugins/config.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

/** A protected document as a window names it. Whoever holds the documents checks that it is that page's. */
export interface ProtectedConfigRequest {
  readonly page: Page;
  readonly documentId: string;
  readonly expectedRevision: number;
}

/** What keeps the protected documents and the journal of configuration changes. */
export interface PluginConfigCollaborators {
  editProtectedConfig(request: ProtectedConfigRequest, content: string): Promise<PluginConfigProtectedEditResult>;
  saveProtectedConfig(
    request: ProtectedConfigRequest,
    options: { readonly allowInvalid: boolean },
  ): Promise<PluginConfigProtectedSaveResult>;
  closeProtectedConfig(request: ProtectedConfigRequest): Promise<PluginConfigProtectedCloseResult>;
  /** Rejects when the journal can't be read: an empty list says that there is nothing to recover. */
  listConfigRecovery(): Promise<readonly PluginConfigRecoveryTombstone[]>;
  actOnConfigRecovery(
    installationId: string,
    idempotencyKey: string,
    action: PluginConfigRecoveryAction,
  ): Promise<PluginConfigRecoveryAnswer>;
}

const unavailable = async () => ({ outcome: 'unavailable' }) as const;

/** A host in which no plugin changes any configuration. */
export const NO_PLUGIN_CONFIG: PluginConfigCollaborators = {
  editProtectedConfig: unavailable,
  saveProtectedConfig: unavailable,
  closeProtectedConfig: unavailable,
  listConfigRecovery: async () => [],
  actOnConfigRecovery: async () => 'unavailable',
};

export function registerPluginConfigChannels(channels: ChannelRegistrar, config: PluginConfigCollaborators): void {
  channels.handle(pluginConfigChannels.pluginConfigProtectedEdit, ({ page }, documentId, expectedRevision, content) =>
    config.editProtectedConfig({ page, documentId, expectedRevision }, content),
  );
  channels.handle(pluginConfigChannels.pluginConfigProtectedSave, ({ page }, documentId, expectedRevision, allow) =>
    config.saveProtectedConfig({ page, documentId, expectedRevision }, { allowInvalid: allow === true }),
  );
  channels.handle(pluginConfigChannels.pluginConfigProtectedClose, ({ page }, documentId, expectedRevision) =>
    config.closeProtectedConfig({ page, documentId, expectedRevision }),
  );
  channels.handle(pluginConfigChannels.configRecoveryList, () => config.listConfigRecovery());
  channels.handle(pluginConfigChannels.configRecoveryAction, (_call, ...args) => config.actOnConfigRecovery(...args));
}
