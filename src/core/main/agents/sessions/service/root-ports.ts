/** Who calls the sessions: one plugin in one window, admitted once and asked again after every wait. */
import { realpathSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { AGENT_SESSIONS_COORDINATE } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import { AGENT_SESSIONS_CONTRACT_DIGEST } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { rememberObserved } from '../../../platform/paths/observations.ts';
import type { HostServiceResolution } from '../../../plugin-host/services/authority/host-service-broker.ts';
import type { CapturedFrame } from '../../../workspace/contexts.ts';
import type { CapturedSessionCaller } from './contract.ts';

export interface SessionRootPorts {
  readonly capture: (page: Page) => CapturedFrame;
  /** Of the project that the running work belongs to. */
  readonly projectKey: () => string;
  readonly resolvePluginPrincipal: (page: Page, principal: PluginPrincipal) => string;
  /** The same without a look at the plugin's package. */
  readonly resolveIssuedPrincipal: (page: Page, principal: PluginPrincipal) => string;
  readonly plugins: {
    isBuiltin(pluginId: string): boolean;
    admittedManifest(pluginId: string): unknown;
    installationIdentity(pluginId: string): string;
    resolveHostService(pluginId: string, localId: string, operationId: string): HostServiceResolution;
  };
  readonly windowOwnerId: (page: Page) => string;
  /** Ends with what the host keeps for the window's page. */
  readonly windowSignal: (page: Page) => AbortSignal;
}

export interface AgentSessionRootPorts {
  /** Throws "agent_session_owner_refused" for a plugin that was not granted to start sessions. */
  capture(sender: Page, principal: PluginPrincipal): CapturedSessionCaller;
  /** The one that called last from a window. */
  latest(windowId: number): CapturedSessionCaller | undefined;
  callers(): readonly CapturedSessionCaller[];
  forget(windowId: number): void;
}

function realPathOf(folder: string | null): string | null {
  if (folder === null) return null;
  try {
    return realpathSync(folder);
  } catch {
    return folder;
  }
}

export function createAgentSessionRootPorts(ports: SessionRootPorts): AgentSessionRootPorts {
  const { plugins } = ports;
  const latest = new Map<number, CapturedSessionCaller>();

  /** The grant by which the plugin may start sessions, as a text that changes with it. */
  function heldService(pluginId: string): string {
    const refused = (): Error => new Error('agent_session_owner_refused');
    const declared = pluginHostServices(plugins.admittedManifest(pluginId)).find(
      ({ catalog, contractDigest, operations }) =>
        catalog === AGENT_SESSIONS_COORDINATE &&
        contractDigest === AGENT_SESSIONS_CONTRACT_DIGEST &&
        operations.includes('start'),
    );
    if (!plugins.isBuiltin(pluginId) || !declared) throw refused();
    const grant = plugins.resolveHostService(pluginId, declared.id, 'start');
    const isSame =
      grant.ok &&
      grant.pluginId === pluginId &&
      grant.catalog === AGENT_SESSIONS_COORDINATE &&
      grant.contractDigest === AGENT_SESSIONS_CONTRACT_DIGEST;
    if (!isSame) throw refused();
    return canonicalJson(grant);
  }

  return {
    capture(sender, principal) {
      const frame = ports.capture(sender);
      const facts = () => {
        const ownerId = ports.resolvePluginPrincipal(sender, principal);
        return {
          ownerId,
          service: heldService(ownerId),
          installationId: plugins.installationIdentity(ownerId),
          projectKey: ports.projectKey(),
        };
      };
      // Asked several times for each word of an agent, while a package hardly ever changes.
      const currentFacts = rememberObserved(() => frame.run(facts));
      const captured = currentFacts();
      const { ownerId, installationId, projectKey } = captured;
      const signal = ports.windowSignal(sender);
      const caller: CapturedSessionCaller = Object.freeze({
        ownerId,
        installationId,
        projectKey,
        windowId: sender.id,
        sender,
        windowOwnerId: ports.windowOwnerId(sender),
        projectRoot: realPathOf(frame.folder),
        signal,
        run: frame.run,
        assertCurrent() {
          frame.assertCurrent();
          const isWindowGone = sender.destroyed || signal.aborted;
          if (isWindowGone) throw new Error('agent_session_owner_retired');
          ports.resolveIssuedPrincipal(sender, principal);
          if (!isDeepStrictEqual(currentFacts(), captured)) throw new Error('agent_session_owner_retired');
        },
      });
      latest.set(sender.id, caller);
      return caller;
    },
    latest: (windowId) => latest.get(windowId),
    callers: () => [...latest.values()],
    forget: (windowId) => void latest.delete(windowId),
  };
}
