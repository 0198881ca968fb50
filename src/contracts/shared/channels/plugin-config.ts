import {
  isPluginConfigProtectedContent,
  isPluginConfigProtectedOpenPayload,
  type PluginConfigProtectedCloseResult,
  type PluginConfigProtectedEditResult,
  type PluginConfigProtectedOpenPayload,
  type PluginConfigProtectedSaveResult,
} from '../../plugin-api/configuration/protected-document.ts';
import {
  PLUGIN_CONFIG_RECOVERY_ACTIONS,
  type PluginConfigRecoveryAction,
  type PluginConfigRecoveryAnswer,
  type PluginConfigRecoveryTombstone,
} from '../../plugin-api/configuration/recovery.ts';
import type { PluginConfigAutomationConfigureResult } from '../../plugin-api/configuration/automation.ts';
import { isPluginConfigProtectedDocumentIdentity } from '../../plugin-api/views/ids.ts';
import { isIdentifier } from '../../plugin-api/workers/argument-primitives/primitives.ts';
import { event, request } from './channel.ts';
import { having, oneOf, optional, text, wholeNumber } from './checks.ts';
import { pluginPrincipal, type PluginPrincipal } from './principal.ts';

const documentId = having(text(), isPluginConfigProtectedDocumentIdentity, 'must name a protected document');
const revision = wholeNumber({ min: 0 });
const content = having(text(), isPluginConfigProtectedContent, 'must fit a protected document');
const identifier = having(text(), isIdentifier, 'must be an identifier');
/** None of this belongs to a project, and the lost answer of an edit would leave the window at a stale revision. */
const ofWindow = { binding: 'window' } as const;

/** What the person, and no plugin, does with other tools' configuration: editing it, and settling broken changes. */
export const pluginConfigChannels = {
  pluginConfigProtectedEdit: request<
    (documentId: string, expectedRevision: number, content: string) => PluginConfigProtectedEditResult
  >('core:config-target-protected-edit', [documentId, revision, content], ofWindow),
  /** Saves the text of that revision. `allowInvalid` lets one through that does not parse. */
  pluginConfigProtectedSave: request<
    (documentId: string, expectedRevision: number, allowInvalid?: boolean) => PluginConfigProtectedSaveResult
  >('core:config-target-protected-save', [documentId, revision, optional(oneOf(true))], {
    ...ofWindow,
    sends: 'last-if-true',
  }),
  pluginConfigProtectedClose: request<
    (documentId: string, expectedRevision: number) => PluginConfigProtectedCloseResult
  >('core:config-target-protected-close', [documentId, revision], ofWindow),
  onPluginConfigProtectedOpen: event<PluginConfigProtectedOpenPayload>('core:config-target-protected-open', {
    filter: (payload) => (isPluginConfigProtectedOpenPayload(payload) ? payload : null),
  }),

  configRecoveryList: request<() => readonly PluginConfigRecoveryTombstone[]>(
    'core:config-recovery-list',
    [],
    ofWindow,
  ),
  configRecoveryAction: request<
    (installationId: string, idempotencyKey: string, action: PluginConfigRecoveryAction) => PluginConfigRecoveryAnswer
  >('core:config-recovery-action', [identifier, identifier, oneOf(...PLUGIN_CONFIG_RECOVERY_ACTIONS)], ofWindow),
};

/** What a plugin asks about other tools' configuration. */
export const pluginConfigAutomationChannels = {
  /** Asks the person whether the automation may run. */
  pluginConfigTargetConfigureAutomation: request<
    (principal: PluginPrincipal, localId: string) => PluginConfigAutomationConfigureResult
  >('plugins:config-target-configure-automation', [pluginPrincipal, identifier]),
};
