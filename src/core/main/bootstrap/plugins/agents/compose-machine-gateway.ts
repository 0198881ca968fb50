/*
 * Builds the gateway's service, the routes of its attempts and its IPC channels around the one
 * provider that the manager's composition names. The service takes settings, manifests and
 * credentials as functions, so each use sees their current state. Requests through the channels
 * pass `authorize`, and both the service and the copying of tokens find a window's project through
 * `projectOf`.
 */
import { registerAgentGatewayIpc } from '../../../ipc/agents/register-agent-gateway-ipc.ts';
import { confirmAttemptRoute } from '../../../ipc/agents/route-question.ts';
import {
  gatewayUnavailable,
  holdMachineGatewayDescriptor,
} from '../../../plugin-host/integrations/machine-gateway/descriptor.ts';
import type { ReportGateway } from '../../../plugin-host/integrations/machine-gateway/launch/child-stop.ts';
import { prepareMachineGatewaySidecarLaunch } from '../../../plugin-host/integrations/machine-gateway/launch/owner-launch.ts';
import { agentGatewayProjectKey } from '../../../plugin-host/integrations/machine-gateway/project-key.ts';
import { MachineGatewayAttemptRoutes } from '../../../plugin-host/integrations/machine-gateway/routes/attempt-routes.ts';
import { gatewayJournalStore } from '../../../plugin-host/integrations/machine-gateway/service/journal.ts';
import { MachineGatewayService } from '../../../plugin-host/integrations/machine-gateway/service/service.ts';
import type { MachineGatewayTraffic } from '../../../plugin-host/integrations/machine-gateway/traffic.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginConfiguration } from '../compose-configuration.ts';
import type { GatewayReadiness } from './compose-gateway-readiness.ts';
import type { ServiceProcesses } from '../services/compose-service-processes.ts';
import type { PluginHostServices } from '../feature.ts';

export interface MachineGateway extends HostFeature {
  readonly service: MachineGatewayService;
  readonly traffic: MachineGatewayTraffic;
}

/** Lets outside agents call the tools of this application's windows. Fails for a product without such a package. */
export function composeMachineGateway(
  host: PluginHostServices,
  { gatewayCredentials: credentials }: PluginConfiguration,
  { readiness }: GatewayReadiness,
  { services }: ServiceProcesses,
): MachineGateway {
  const { manager, principals, contexts, registry, settings, shell, windowOwnerId } = host;
  const identity = manager.composition.gateway;
  // Everything below relies on both being there, so composition ends here when either is missing
  // and no service or channel is set up.
  if (!identity || !credentials) throw gatewayUnavailable();
  const { pluginId } = identity.provider;
  // A report without an error gets one made from its code, so that `reportFailure` receives an
  // error in either case.
  const report: ReportGateway = ({ code, message, error = new Error(code) }) =>
    host.reportFailure({ ownerId: 'main:agent-gateway', operationId: 'gateway.run', code, message, error });
  // Goes from a window's owner id to its page and from there to the folder captured for that page,
  // so it does not depend on which window is current. A window that has closed gives null.
  const projectOf = (windowId: string): string | null => {
    const window = registry.list().find(({ page }) => windowOwnerId(page) === windowId);
    return window ? agentGatewayProjectKey(contexts.capture(window.page).folder) : null;
  };

  const service = new MachineGatewayService({
    identity,
    journal: gatewayJournalStore(host.userDataDirectory),
    instanceId: host.instances.id,
    version: () => shell.info.version,
    descriptor: holdMachineGatewayDescriptor(manager),
    manifest: () => manager.readManifest(pluginId),
    manifestOf: (id) => manager.admittedManifest(id),
    platform: process.platform,
    // Undefined when the provider has no stored settings or lacks this key; defaults are left to
    // the service.
    setting: (key) => settings.get().plugins[pluginId]?.config?.[key],
    credentialsReady: () => readiness.ready(),
    launchSecret: (slot) => credentials.peekLaunchSecret(slot, null),
    prepareLaunch: (binding) => prepareMachineGatewaySidecarLaunch(manager, binding),
    spawn: host.processes.spawnSupervisedProcess,
    nativeSidecarLauncher: () => host.plugins.nativeSidecarLauncher(),
    projectOf,
    projectCredentials: credentials,
    // Null stands for credentials that are not there yet, so looking at the generation does not
    // create them.
    credentialGeneration: () => credentials.peek()?.sourceGeneration ?? null,
    onDispatchedEffect: (id) => host.plugins.onDispatchedEffect(id),
    report,
  });
  const routes = new MachineGatewayAttemptRoutes({
    service,
    attempts: services.gatewayAttempts,
    confirm: confirmAttemptRoute({ shell, windowFor: (page) => registry.windowFor(page) }),
    // Puts a whole configuration entry on the clipboard, not the bare token: type, address and the
    // authorization header, as JSON indented by two spaces.
    async hand({ endpoint, token }) {
      const entry = { type: 'http', url: endpoint, headers: { Authorization: `Bearer ${token}` } };
      await shell.clipboard.writeText(JSON.stringify(entry, null, 2));
    },
    report,
  });

  const traffic = registerAgentGatewayIpc(host.channels, {
    service,
    routes,
    windowOwnerId,
    outside: (effect) => contexts.outside(effect),
    // The consumer named in the composition is a different role from the provider whose `pluginId`
    // is used above. The caller must be that consumer, be built in and hold the right to
    // orchestrate; its id is the one resolved from the principal.
    authorize(page, principal) {
      const id = principals.resolvePluginPrincipal(page, principal);
      const isConsumer = id === identity.source.consumerPluginId && manager.isBuiltin(id);
      if (!isConsumer || !manager.allows(id, 'agent-orchestration')) throw principals.principalDenied();
      return id;
    },
    // The service restarts after the new credentials are in place. If rotating fails, the restart
    // is skipped and the service goes on as it was.
    async rotate() {
      await credentials.rotate();
      await service.restartForRotation();
    },
    // Peeking just looks at tokens that exist, so the project's credentials are ensured first.
    // Without a project that step is skipped and the token is asked for with a null project. A
    // missing token throws before the clipboard is touched.
    async copyToken(windowId, access) {
      const projectKey = projectOf(windowId);
      if (projectKey !== null) await credentials.ensureProject(projectKey);
      const token = credentials.peekToken({ access, projectKey });
      if (token === null) throw gatewayUnavailable();
      await shell.clipboard.writeText(token);
    },
  });

  return {
    service,
    traffic,
    release: { machineGateway: ({ ownerId }) => service.forgetWindow(ownerId) },
    revoke: { machineGateway: ({ ownerId }) => service.forgetWindow(ownerId) },
    shutdown: {
      // Routes depend on the service, so they are disposed of first.
      async serviceProcesses() {
        routes.dispose();
        await service.shutdown();
      },
    },
  };
}
