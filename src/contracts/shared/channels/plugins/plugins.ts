import {
  isPluginCatalogueRequestId,
  type PluginCatalogueProgress,
} from '../../../plugin-api/activation/catalogue-progress.ts';
import type { PluginRuntimeEntry, PluginRuntimePlan } from '../../../plugin-api/activation/runtime-plan.ts';
import {
  AGENT_TASK_PROFILE_ROLES,
  type AgentTaskAccessReview,
  type AgentTaskConsent,
  type AgentTaskShareAnswer,
  type AgentTaskShareRequest,
} from '../../../plugin-api/agents/tasks/consent.ts';
import { isPluginId } from '../../../plugin-api/contracts/identity.ts';
import type { PluginPackageEntry } from '../../../plugin-api/packages/list-entry.ts';
import type {
  PluginConsentDecision,
  PluginPermissionFacts,
  PluginPermissionOutcome,
} from '../../../plugin-api/packages/permission-facts.ts';
import {
  MAX_QUIESCE_OPERATION_ID,
  PLUGIN_QUIESCE_PHASES,
  type PluginQuiesceNotice,
  type PluginQuiescePhase,
  type PluginWindowReport,
} from '../../../plugin-api/updates/quiesce.ts';
import type { PluginDocumentAddress } from '../../../plugin-api/views/documents/address.ts';
import type { PluginDocumentSlot } from '../../../plugin-api/views/documents/slots.ts';
import { event, request } from '../channel.ts';
import {
  finiteNumber,
  flag,
  having,
  list,
  nullable,
  oneOf,
  optional,
  parsedLater,
  record,
  text,
  textLike,
  wholeNumber,
} from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';
import { catalogueProgress, checkHostActions } from '../received.ts';

export const PLUGIN_CATALOGUE_PROGRESS_CHANNEL = 'plugins:catalogue-progress';

/** What becomes of a removed plugin's secrets, or of its unsaved texts. */
export type PluginRetentionChoice = 'retain' | 'export' | 'discard';

export interface PluginDocumentReservation {
  readonly address: PluginDocumentAddress;
  readonly slot: PluginDocumentSlot;
}

/** Room for every slot of every tab that one plugin can have open. */
const MAX_DOCUMENTS = 1024;

const pluginId = having(text(), isPluginId, 'must be a plugin id');
const requestId = having(text(), isPluginCatalogueRequestId, 'must be a request id');
const declarationTag = textLike(/^[0-9a-f]{64}$/, 'a declaration tag', 64);
const word = text({ min: 1, max: 128 });
const retention = optional(oneOf('retain', 'export', 'discard'));
const asGiven = { sends: 'as-given' } as const;

/** What every window asks at its start. Without a package the host answers these without its plugin manager. */
export const pluginListingChannels = {
  /** Whether there is any package. It reads none, so a window can load its plugin host while they are listed. */
  pluginsPresent: request<() => boolean>('plugins:present', [], { binding: 'window' }),
  /** Whether the application was started without any plugins. */
  pluginsDisabled: request<() => boolean>('plugins:disabled', []),
  pluginsList: request<() => readonly PluginPackageEntry[]>('plugins:list', []),
  /** The text of the catalogue, or null when there is none for this window. */
  pluginsHostActions: request<() => string | null>('plugins:host-actions', [], {
    checkAnswer: checkHostActions,
  }),
  /** Issues the principals, and revokes those of plugins that no longer run. With an id, progress events come. */
  pluginsRuntimeList: request<(requestId?: string) => readonly PluginRuntimeEntry[]>(
    'plugins:list-runtime',
    [optional(requestId)],
    asGiven,
  ),
  pluginsRuntimePlan: request<(requestId?: string) => PluginRuntimePlan>(
    'plugins:runtime-plan',
    [optional(requestId)],
    asGiven,
  ),
  onPluginCatalogueProgress: event<PluginCatalogueProgress>(PLUGIN_CATALOGUE_PROGRESS_CHANNEL, {
    filter: catalogueProgress,
  }),
};

export const pluginInstallChannels = {
  /** Each asks the person for the package, and updates a plugin that is there. Null when they picked nothing. */
  pluginsInstallZip: request<() => PluginPackageEntry | null>('plugins:install-zip', []),
  pluginsInstallFolder: request<() => PluginPackageEntry | null>('plugins:install-folder', []),
};

export const pluginManagerChannels = {
  /** `deadline` is in milliseconds since 1970; any priority but "foreground" is background. */
  pluginsPrepareRuntime: request<
    (id: string, declarationTag: string, deadline?: number, priority?: string, requestId?: string) => PluginRuntimeEntry
  >(
    'plugins:prepare-runtime',
    [pluginId, declarationTag, optional(finiteNumber({ min: 0 })), optional(word), optional(word)],
    asGiven,
  ),
  /** Whether the preparation was still open. */
  pluginsPromoteRuntime: request<(id: string, declarationTag: string, requestId: string) => boolean>(
    'plugins:promote-runtime',
    [pluginId, declarationTag, word],
    asGiven,
  ),
  pluginsReadDeclaredStylesheet: request<(id: string, declarationTag: string) => string | null>(
    'plugins:read-declared-stylesheet',
    [pluginId, declarationTag],
  ),

  /** For the window's project. Switching off waits until every window has stopped the plugin and its consumers. */
  pluginsSetEnabled: request<(id: string, enabled: boolean) => void>('plugins:set-enabled', [pluginId, flag]),
  /** False when the person cancelled an export. */
  pluginsUninstall: request<(id: string, secrets?: PluginRetentionChoice, buffers?: PluginRetentionChoice) => boolean>(
    'plugins:uninstall',
    [pluginId, retention, retention],
  ),
  pluginsPermissions: request<(id: string) => PluginPermissionFacts | null>('plugins:permissions', [pluginId]),
  pluginsPermissionDecide: request<
    (
      id: string,
      capability: string,
      decision: PluginConsentDecision,
      digest: string,
      generation: number,
    ) => PluginPermissionOutcome
  >('plugins:permission-decide', [pluginId, word, oneOf('grant', 'deny'), word, wholeNumber({ min: 0 })]),

  /** The installed set, a switch or a permission changed. */
  onPluginsChanged: event<{ readonly generation: number }>('plugins:changed'),
  onPluginsQuiesce: event<PluginQuiesceNotice>('plugins:quiesce'),
  /** The report is read by `isPluginQuiesceAck`. */
  pluginsQuiesceAck: request<(opId: string, phase: PluginQuiescePhase, report: PluginWindowReport) => void>(
    'plugins:quiesce-ack',
    [text({ min: 1, max: MAX_QUIESCE_OPERATION_ID }), oneOf(...PLUGIN_QUIESCE_PHASES), parsedLater()],
    { binding: 'window' },
  ),

  /** The person keeps texts that the coming package can't open: the drain is incomplete at once. */
  pluginsQuiesceRefuse: request<(opId: string) => void>(
    'plugins:quiesce-refuse',
    [text({ min: 1, max: MAX_QUIESCE_OPERATION_ID })],
    { binding: 'window' },
  ),

  /** Both are read by `pluginDocumentAddressIssue`, and a slot must equal its declaration. */
  pluginsDocumentReserve: request<(principal: PluginPrincipal, requests: readonly PluginDocumentReservation[]) => void>(
    'plugins:document-reserve',
    [
      pluginPrincipal,
      list(
        record({ address: parsedLater<PluginDocumentAddress>(), slot: parsedLater<PluginDocumentSlot>() }),
        MAX_DOCUMENTS,
      ),
    ],
  ),
  pluginsDocumentRelease: request<
    (principal: PluginPrincipal, addresses: readonly PluginDocumentAddress[], disposition?: 'keep-in-session') => void
  >('plugins:document-release', [
    pluginPrincipal,
    list(parsedLater<PluginDocumentAddress>(), MAX_DOCUMENTS),
    optional(oneOf('keep-in-session')),
  ]),

  /** The person has decided what an installation may do with agent tasks. */
  onAgentTaskConsentChanged: event<{ readonly installationId: string }>('plugins:agent-task-consent-changed'),
  pluginAgentTaskConsent: request<(principal: PluginPrincipal) => AgentTaskConsent>('plugins:agent-task-consent', [
    pluginPrincipal,
  ]),
  pluginAgentTaskAccessReview: request<(principal: PluginPrincipal) => AgentTaskAccessReview>(
    'plugins:agent-task-access-review',
    [pluginPrincipal],
  ),
  pluginAgentTaskShareReview: request<
    (principal: PluginPrincipal, request: AgentTaskShareRequest) => AgentTaskShareAnswer
  >('plugins:agent-task-share-review', [
    pluginPrincipal,
    record({ title: text({ max: 1024 }), current: nullable(oneOf(...AGENT_TASK_PROFILE_ROLES)) }),
  ]),
};
