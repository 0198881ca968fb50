/*
 * Fills the gaps of a host API with members that refuse, so callers can use editor snapshots,
 * resources and workspace roots without testing whether the host has them.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { GeneratedResourceApi } from '../../plugin-host/api/documents/generated-resources.ts';

export interface ResourceApi extends GeneratedResourceApi {
  workspaceRootLocation(root: PluginRef, principal: PluginPrincipal): Promise<string>;
  resolveInWorkspaceRoot(root: PluginRef, relativePath: string, principal: PluginPrincipal): Promise<string>;
}

/**
 * Being async, it rejects instead of throwing at the call, so a missing member fails the way a
 * real one would.
 */
async function refuse(): Promise<never> {
  throw new Error('This host keeps no resources or roots for plugins');
}

const NO_RESOURCES: ResourceApi = {
  beginEditorSnapshot: refuse,
  appendEditorSnapshot: refuse,
  sealEditorSnapshot: refuse,
  abortEditorSnapshot: refuse,
  closeResource: refuse,
  workspaceRootLocation: refuse,
  resolveInWorkspaceRoot: refuse,
};

/** The host's spool and roots. A member that the host lacks refuses. */
export function resourceApiOf(hostApi: HostApi): ResourceApi {
  // The host's members are spread last and replace the refusals of the same name.
  return { ...NO_RESOURCES, ...hostApi };
}
