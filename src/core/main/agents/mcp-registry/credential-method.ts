/** Storing a credential that the person has just typed. The plugin hands over the field, and never sees the value. */
import type { PluginSecretDraftWire } from '#contracts/plugin-api/secrets/changes.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { assertPluginCallCurrent, type PluginHostOperation } from '../../plugin-host/runtime/broker/contract.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import { PluginSecretError } from '../../plugin-host/secrets/errors.ts';
import type { PluginSessionSecretDrafts } from '../../plugin-host/secrets/session-drafts.ts';
import type { McpRegistryComposition } from './composition.ts';

const METHOD = 'agents.mcpRegistry.credential';

export interface McpRegistryCredentialPorts {
  assertCurrent(): void;
  registry(): Pick<McpRegistryComposition, 'credential'> | null;
  readonly drafts: Pick<PluginSessionSecretDrafts, 'wire' | 'release'>;
  readonly sender: Page;
  readonly principal: PluginPrincipal;
}

/**
 * Either a reference to a typed draft or the wish to remove the stored value; the text itself is
 * in neither.
 */
export type McpCredentialValue = PluginSecretDraftWire | { readonly clear: true };

export function bindMcpRegistryCredential(ports: McpRegistryCredentialPorts) {
  return (method: string): PluginHostOperation | null => {
    // Null tells that this binding doesn't serve the method.
    if (method !== METHOD) return null;
    return async (actor, args) => {
      // Joins the plugin call's own check with the one from the ports. It runs before and after
      // the work and is also handed down, so that the store can repeat it when it writes.
      const assertCurrent = (): void => {
        assertPluginCallCurrent(actor);
        ports.assertCurrent();
      };
      assertCurrent();
      // An actor may lack these two methods; such a call can't show consent and is refused.
      if (typeof actor.assertForeground !== 'function' || typeof actor.consumePermission !== 'function') {
        throw new PluginSecretError('consent_required', 'A live credential action is required');
      }
      // Must come before the permission is consumed: a call that fails the foreground check then
      // throws without using it up.
      actor.assertForeground();
      actor.consumePermission();
      const registry = ports.registry();
      if (!registry) throw codedError('mcp_registry_unavailable');
      const [scope, expected, id, name, draft] = args as PluginMethodArguments<typeof METHOD>;
      // No draft means that the stored credential is to be cleared.
      const value: McpCredentialValue = draft ? ports.drafts.wire(draft.handle, draft.generation) : { clear: true };
      const options = { assertCurrent, signal: actor.signal };
      const answer = await registry.credential(
        ports.sender,
        ports.principal,
        scope,
        expected,
        id,
        name,
        value,
        options,
      );
      // Time has passed during the await, so the call is checked again before it answers. The
      // draft is released last: if anything above throws, this code leaves it held.
      assertCurrent();
      if (draft) ports.drafts.release(draft.handle);
      return answer;
    };
  };
}
