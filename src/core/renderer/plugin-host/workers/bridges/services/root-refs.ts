/*
 * Rewrites an argument list in place, so that each declared root position which is filled holds a
 * child ref derived for the receiver in place of the caller's root. Positions are handled one
 * after another: shape check, principal check, derivation, registration, replacement. A throw part
 * way leaves the earlier positions replaced and their children registered in the given set.
 */
import type { PluginServiceOperation } from '#contracts/plugin-api/services/operation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { hasOnlyKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { ServiceRefChildPort, ServiceRefChildSet } from '#core/shared/plugin-api/services/holdings/children.ts';

/** Puts a child for the provider in the place of each root that the operation declares. A plugin never gets another's. */
export async function delegateRootRefs(
  { rootRefs = [] }: Pick<PluginServiceOperation, 'rootRefs'>,
  args: unknown[],
  parties: { readonly source: PluginPrincipal | undefined; readonly receiver: PluginPrincipal | undefined },
  port: ServiceRefChildPort | undefined,
  into: Pick<ServiceRefChildSet, 'add'>,
): Promise<void> {
  for (const { argument, property, delegation = 'read' } of rootRefs) {
    const container = args[argument];
    // An absent root is left alone and needs neither principals nor a port. A property that is
    // null is not absent and goes on to the shape check.
    if (!isRecord(container) || container[property] === undefined) continue;
    const root = container[property];
    if (
      !isRecord(root) ||
      !hasOnlyKeys(root, ['handle', 'revision']) ||
      typeof root['handle'] !== 'string' ||
      typeof root['revision'] !== 'string'
    ) {
      const message = 'A root position carries something other than a RootRef';
      throw pluginMainServiceRefused('service_request_invalid', message);
    }
    const { source, receiver } = parties;
    if (source === undefined || receiver === undefined || !port) {
      const message = 'A delegated service ref has no principal to derive for';
      throw pluginMainServiceRefused('service_ref_not_delegable', message);
    }
    const named = { receiver, kind: 'RootRef', lifetime: 'call' } as const;
    const mode = delegation as 'read' | 'write' | 'identity-only';
    const ref = { handle: root['handle'], revision: root['revision'] };
    const child = (await port.deriveChild({ ...named, source, ref, mode })) as typeof ref;
    // Only these two fields go on, whatever else the derived child carries.
    const { handle, revision } = child;
    // Registered before the argument changes, so the set knows of each child that the arguments
    // hold.
    into.add({ ...named, ref: { handle, revision }, releaseSlot: () => undefined });
    // The container is copied, so the caller's object keeps its own root. Only the array of
    // arguments is altered.
    args[argument] = { ...container, [property]: { handle, revision } };
  }
}
