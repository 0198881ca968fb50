import {
  isPluginConfigProtectedContent,
  type PluginConfigProtectedCloseResult,
  type PluginConfigProtectedEditResult,
  type PluginConfigProtectedOpenPayload,
  type PluginConfigProtectedSaveResult,
} from '../../../plugin-api/configuration/protected-document.ts';
import {
  PLUGIN_CONFIG_RECOVERY_ACTIONS,
  type PluginConfigRecoveryAction,
  type PluginConfigRecoveryAnswer,
  type PluginConfigRecoveryTombstone,
} from '../../../plugin-api/configuration/recovery.ts';
import {
  isPluginConfigTargetRequests,
  type PluginConfigApplyOptions,
  type PluginConfigTargetRequest,
} from '../../../plugin-api/configuration/apply-many.ts';
import type {
  PluginConfigAutomationConfigureResult,
  PluginConfigAutomationInspection,
  PluginConfigAutomationNotice,
} from '../../../plugin-api/configuration/automation.ts';
import type {
  PluginConfigMutationLookup,
  PluginConfigTargetInspection,
} from '../../../plugin-api/configuration/inspection.ts';
import type { PluginConfigTargetMutationResult } from '../../../plugin-api/configuration/mutation-result.ts';
import { isPluginLocalId } from '../../../plugin-api/contracts/identity.ts';
import {
  MAX_PLUGIN_CONFIG_AUTOMATIONS,
  MAX_PLUGIN_CONFIG_TARGETS,
} from '../../../plugin-api/packages/dependencies/configuration.ts';
import { isPluginConfigProtectedDocumentIdentity } from '../../../plugin-api/views/ids.ts';
import { isIdentifier } from '../../../plugin-api/workers/argument-primitives/primitives.ts';
import { event, request } from '../channel.ts';
import { having, list, oneOf, optional, parsedLater, record, text, wholeNumber } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';
import { configAutomationNotice, configProtectedOpen } from '../received.ts';

const documentId = having(text(), isPluginConfigProtectedDocumentIdentity, 'must name a protected document');
const revision = wholeNumber({ min: 0 });
const content = having(text(), isPluginConfigProtectedContent, 'must fit a protected document');
const identifier = having(text(), isIdentifier, 'must be an identifier');
const localId = having(text(), isPluginLocalId, 'must be a local id');
const requests = having(
  parsedLater<readonly PluginConfigTargetRequest[]>(),
  isPluginConfigTargetRequests,
  'must be requests for configuration targets',
);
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
    filter: configProtectedOpen,
  }),

  /** Nobody was asked, so the window tells what was done. */
  onPluginConfigAutomationNotice: event<PluginConfigAutomationNotice>('core:config-target-automation-notice', {
    filter: configAutomationNotice,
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

/** What a plugin asks about other tools' configuration. Only the product's own plugins may change any. */
export const pluginConfigTargetChannels = {
  pluginConfigTargetInspect: request<
    (principal: PluginPrincipal, localIds: readonly string[]) => PluginConfigTargetInspection
  >('plugins:config-target-inspect', [pluginPrincipal, list(localId, MAX_PLUGIN_CONFIG_TARGETS)]),
  pluginConfigTargetGetMutation: request<
    (principal: PluginPrincipal, idempotencyKey: string) => PluginConfigMutationLookup
  >('plugins:config-target-get-mutation', [pluginPrincipal, identifier]),
  /** Asks the person before anything is written. */
  pluginConfigTargetApplyMany: request<
    (
      principal: PluginPrincipal,
      requests: readonly PluginConfigTargetRequest[],
      options: PluginConfigApplyOptions,
    ) => PluginConfigTargetMutationResult
  >('plugins:config-target-apply-many', [pluginPrincipal, requests, record({ idempotencyKey: identifier })]),
  pluginConfigTargetInspectAutomations: request<
    (principal: PluginPrincipal, localIds: readonly string[]) => PluginConfigAutomationInspection
  >('plugins:config-target-inspect-automations', [pluginPrincipal, list(localId, MAX_PLUGIN_CONFIG_AUTOMATIONS)]),
  /** Asks the person whether the automation may run. */
  pluginConfigTargetConfigureAutomation: request<
    (principal: PluginPrincipal, localId: string) => PluginConfigAutomationConfigureResult
  >('plugins:config-target-configure-automation', [pluginPrincipal, localId]),
  /** Asks the person what becomes of the plugin's interrupted changes. */
  pluginConfigTargetOpenRecovery: request<(principal: PluginPrincipal) => unknown>(
    'plugins:config-target-open-recovery',
    [pluginPrincipal],
  ),
  /** Opens the target's file for the person, out of the plugin's sight. */
  pluginConfigTargetOpen: request<(principal: PluginPrincipal, localId: string) => unknown>(
    'plugins:config-target-open',
    [pluginPrincipal, localId],
  ),
};
