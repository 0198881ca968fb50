/** When the gateway's tokens may be used, and who gets them at a launch. */
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { WindowWorkspaceContexts } from '../../../workspace/contexts.ts';
import type { AgentGatewayCredentialOwner } from './credentials/credential-owner.ts';
import type { MachineGatewayIdentity } from './descriptor.ts';

export interface GatewayReadinessPorts {
  readonly context: Pick<WindowWorkspaceContexts, 'assertCurrent' | 'outside'>;
  readonly identity: MachineGatewayIdentity | undefined;
  /** Runs once. Anything but "ready" means that there are no tokens. */
  readonly initialize?: () => Promise<unknown>;
  readonly credentials: Pick<AgentGatewayCredentialOwner, 'ensureProject' | 'peekLaunchSecret'> | null;
  readonly launchEndpoint: () => string | null;
  readonly launchProject: () => string | null;
  /** Brings the tools' own configuration up to date. */
  readonly drive: () => unknown;
  readonly reportFailure: (failure: FailureInput) => void;
}

export interface GatewayStartupReadiness {
  ready(): Promise<boolean>;
  launchSecret(pluginId: string, key: string): string | null;
  /** Whatever plugin asks: to any but the gateway's own consumer, such a key is refused. */
  isLaunchSlot(key: string): boolean;
  prepareSecret(pluginId: string, key: string): Promise<boolean>;
  projectActivated(projectKey: string | null): void;
}

export function createGatewayStartupReadiness(ports: GatewayReadinessPorts): GatewayStartupReadiness {
  const { context, identity, credentials } = ports;
  // Without an identity the list is empty: `isLaunchSlot` is then false for every key, and
  // `prepareSecret` lets every key pass.
  const slots: readonly string[] = Object.values(identity?.launchSlots ?? {});
  const isConsumer = (pluginId: string): boolean => identity?.source.consumerPluginId === pluginId;

  async function ready(): Promise<boolean> {
    context.assertCurrent();
    if (!identity) return false;
    // Having no `initialize` counts as ready. Otherwise only the exact answer "ready" does, and
    // any other result gives false.
    const isReady = !ports.initialize || (await context.outside(ports.initialize)) === 'ready';
    // Checked again because the context may have changed during the await, and an answer for an
    // earlier one must not be used.
    context.assertCurrent();
    return isReady;
  }

  async function activate(projectKey: string | null): Promise<void> {
    if (!credentials || !(await ready())) return;
    // The project's credentials come before `drive`, so that the configuration is written when
    // they exist. A null project skips only this step and still drives.
    if (projectKey !== null) await credentials.ensureProject(projectKey);
    context.assertCurrent();
    // Awaited so that a failure in it reaches the `catch` in `projectActivated`.
    await ports.drive();
  }

  return Object.freeze<GatewayStartupReadiness>({
    ready,
    isLaunchSlot: (key) => slots.includes(key),
    launchSecret(pluginId, key) {
      if (!identity || !isConsumer(pluginId)) return null;
      // The endpoint has a slot of its own but is not among the credentials, so it is answered
      // first. Nothing here waits: what does not exist yet is null, which is why `prepareSecret`
      // goes first.
      if (key === identity.launchSlots.endpoint) return ports.launchEndpoint();
      return credentials?.peekLaunchSecret(key, ports.launchProject()) ?? null;
    },
    async prepareSecret(pluginId, key) {
      // A key that is no gateway slot needs no preparation, so true means "go on". For a slot, a
      // plugin other than the consumer gets false before `ready` could start the initialization.
      if (!slots.includes(key)) return true;
      return isConsumer(pluginId) && (await ready());
    },
    projectActivated(projectKey) {
      // The caller gets no promise, so a rejection of any step in `activate`, a stale context
      // included, ends up as a reported failure.
      activate(projectKey).catch((error: unknown) =>
        ports.reportFailure({
          ownerId: 'main:plugins:config-automation',
          operationId: 'plugin.config.automation.project',
          code: 'config_automation_run_failed',
          message: 'Project MCP connection failed',
          error,
        }),
      );
    },
  });
}
