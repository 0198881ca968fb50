/** The children of roots, snapshots and text streams that a service call hands from one plugin to another. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  isPluginServiceRefDeriveArgs,
  isPluginServiceRefMainKind,
  isPluginServiceRefResourceKinds,
  PLUGIN_SERVICE_REF_REFUSALS as REFUSALS,
} from '#contracts/plugin-api/services/ref-delegation.ts';
import { BoundaryError } from '#contracts/shared/boundary/index.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginServiceRefChannels } from '#contracts/shared/channels/plugins/services.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DeriveChildRequest, ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { PluginServiceRefError } from '../../../plugin-host/resources/errors.ts';
import type { PluginResourceRegistry } from '../../../plugin-host/resources/registry.ts';
import type { PluginRootRegistry } from '../../../plugin-host/resources/roots/registry.ts';
import { refusedArguments } from '../../typed/validation.ts';
import { resourceBoundaryFailure } from '../resources/resource-calls.ts';

/**
 * The registries and file access are narrowed to the calls used here. Resources and text streams
 * share one registry, while roots have their own.
 */
export interface ServiceRefDelegationPorts {
  readonly resolvePluginPrincipal: (sender: Page, principal: PluginPrincipal) => string;
  readonly installationForPlugin: (pluginId: string) => string | null;
  readonly principalDenied: () => Error;
  readonly windowOwnerId: (sender: Page) => string;
  readonly resources: Pick<PluginResourceRegistry, 'deriveResource' | 'deriveStream' | 'closeDelegated'>;
  readonly roots: Pick<PluginRootRegistry, 'deriveRoot' | 'closeDelegated'>;
  readonly access: Pick<FileAccess, 'allows'>;
}

interface Party {
  readonly pluginId: string;
  readonly installationId: string;
}

function partyOf(sender: Page, principal: PluginPrincipal, deps: ServiceRefDelegationPorts): Party {
  const pluginId = deps.resolvePluginPrincipal(sender, principal);
  const installationId = deps.installationForPlugin(pluginId);
  // A principal that resolves to a plugin without an installation is denied, because children are
  // recorded by installation.
  if (installationId === null) throw deps.principalDenied();
  return { pluginId, installationId };
}

/** The two parties are principals of the sending window. A refusal of the registries is thrown as it is. */
function derive(
  sender: Page,
  request: Omit<DeriveChildRequest, 'turn'>,
  deps: ServiceRefDelegationPorts,
): () => PluginRef {
  // Both principals are resolved against the same sending window, source first. This happens at
  // once and not in the returned function, so a denied principal is thrown before the caller's
  // error mapping begins.
  const [source, receiver] = [request.source, request.receiver].map((principal) => partyOf(sender, principal, deps));
  const { ref, kind, mode, lifetime, resourceKinds } = request;
  const ownerId = deps.windowOwnerId(sender);
  // The receiver's principal stands for its generation. A child thus belongs to that one run of
  // the receiver, and closing has to present the same principal.
  const parties = {
    sourceInstallation: source!.installationId,
    receiverInstallation: receiver!.installationId,
    receiverGeneration: request.receiver,
  };
  // Deferred so that derivePluginServiceRef can tell refusals of the registries, which it
  // translates, from those of the principals, which it does not.
  return () => {
    switch (kind) {
      case 'ResourceRef':
        // Checked again here because the port for the host's own calls arrives without the
        // argument check of the IPC handler.
        if (!isPluginServiceRefResourceKinds(resourceKinds)) {
          throw new PluginServiceRefError(REFUSALS.resourceKind, 'The resource kinds were not admitted');
        }
        return deps.resources.deriveResource(ownerId, parties, ref, mode, lifetime, resourceKinds);
      case 'TextStreamRef':
        return deps.resources.deriveStream(ownerId, parties, ref, mode, lifetime);
      case 'RootRef': {
        // Only a root needs the plugin ids and the file access in addition to the installations.
        const named = { ...parties, sourcePluginId: source!.pluginId, receiverPluginId: receiver!.pluginId };
        return deps.roots.deriveRoot(ownerId, named, ref, mode, lifetime, deps.access);
      }
      default:
        throw new PluginServiceRefError(REFUSALS.notDelegable, 'this ref is not delegated by MAIN');
    }
  };
}

export function derivePluginServiceRef(
  sender: Page,
  request: Omit<DeriveChildRequest, 'turn'>,
  deps: ServiceRefDelegationPorts,
): PluginRef {
  // Outside the try on purpose: errors about the two parties leave as they are.
  const deriveChild = derive(sender, request, deps);
  try {
    const { handle, revision } = deriveChild();
    // Copies the two fields of a ref, so anything else that a registry's answer may carry stays on
    // this side.
    return { handle, revision };
  } catch (error) {
    const failure = resourceBoundaryFailure(error, pluginServiceRefChannels.pluginServiceRefDerive.name);
    // An error that does not translate into a boundary failure is thrown on unchanged, with its
    // own type and stack.
    if (!(failure instanceof BoundaryError)) throw error;
    // The envelope is rebuilt without its version, and retryable is set afresh: true for the
    // category 'rate_limit' and false for every other one, whatever the envelope said before.
    const { version: _version, ...envelope } = failure.envelope;
    // The receiver may close what it holds, and ask again.
    throw new BoundaryError({ ...envelope, retryable: envelope.category === 'rate_limit' }, { cause: error });
  }
}

/** False for whatever is no child of exactly that receiver, and for a receiver that has ended. */
export function closePluginServiceRef(
  sender: Page,
  receiver: PluginPrincipal,
  ref: PluginRef,
  deps: ServiceRefDelegationPorts,
): boolean {
  let installationId: string;
  try {
    ({ installationId } = partyOf(sender, receiver, deps));
  } catch (error) {
    // A receiver that was revoked has nothing left to close, so this one code becomes false. Other
    // failures, such as a denied principal with another code, are still thrown.
    if (error instanceof BoundaryError && error.envelope.code === 'plugin_revoked') return false;
    throw error;
  }
  // The same owner, installation and principal under which the child was derived. Another window
  // or another run of the same plugin does not match it.
  const child = [deps.windowOwnerId(sender), installationId, receiver, ref] as const;
  // The ref does not say which kind it is, so the resources are asked first and the roots just
  // when that closed nothing. A second close of the same ref finds it in neither and answers
  // false.
  return deps.resources.closeDelegated(...child) || deps.roots.closeDelegated(...child);
}

/** For the calls that the host carries itself. It serves every kind but documents. */
export function createMainServiceRefPort(sender: Page, deps: ServiceRefDelegationPorts): ServiceRefChildPort {
  return {
    // The turn is left out, as the derivation has no use for it. Being async, both functions turn
    // a thrown refusal into a rejected promise.
    deriveChild: async ({ turn: _turn, ...request }) => derivePluginServiceRef(sender, request, deps),
    closeChild: async ({ receiver, ref }) => closePluginServiceRef(sender, receiver, ref, deps),
  };
}

export function registerServiceRefDelegationIpc(
  ipc: Pick<ChannelRegistrar, 'handle'>,
  deps: ServiceRefDelegationPorts,
): void {
  const { pluginServiceRefDerive, pluginServiceRefClose } = pluginServiceRefChannels;
  ipc.handle(pluginServiceRefDerive, ({ page }, ...args) => {
    const [source, receiver, ref, kind, mode, lifetime, resourceKinds] = args;
    // Resource kinds that were left out may still arrive as a seventh argument that is undefined.
    // Cutting the list to six lets the check see the arguments that were really given.
    const given = resourceKinds === undefined ? args.slice(0, 6) : args;
    // A resource without kinds and a root with kinds both end here as refused arguments, before a
    // principal is resolved.
    if (!isPluginServiceRefMainKind(kind) || !isPluginServiceRefDeriveArgs(given)) {
      const fault = new TypeError('Resource kinds belong to a resource, and to nothing else');
      throw refusedArguments(pluginServiceRefDerive.name, fault);
    }
    // Spreading undefined adds no key, so a request without kinds has no resourceKinds property at
    // all.
    const kinds = resourceKinds && { resourceKinds };
    const request = { source, receiver, ref, kind, mode, lifetime, ...kinds };
    return { ref: derivePluginServiceRef(page, request, deps) };
  });
  ipc.handle(pluginServiceRefClose, ({ page }, receiver, ref) => closePluginServiceRef(page, receiver, ref, deps));
}
