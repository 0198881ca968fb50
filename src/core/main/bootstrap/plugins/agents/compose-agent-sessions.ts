/*
 * Wires what agent sessions need into one composition and returns it with its search, its capture
 * function and handlers for release, revoke and shutdown. The root ports come first, because
 * attention, reviews and the session composition are all built on them. Image reads, transports,
 * the registry ports and gateway capture then find their caller through
 * `sessions.core.captureCaller`. Those callbacks close over a constant that is assigned near the
 * end, so none of them may run while the pieces are still being built. Plugin settings are read at
 * each call, so a changed route or switch counts from the next check on.
 */
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { UtilityRunner } from '#contracts/plugin-api/utility/protocol.ts';
import { validateStructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import { TaskContentReader } from '../../../agents/content/reader.ts';
import { sessionRegistryPorts } from '../../../agents/productivity/session-registry.ts';
import { createSessionImageComposition } from '../../../agents/sessions/images/images.ts';
import { assertSessionModelRouteCurrent, structuredRouteOperation } from '../../../agents/sessions/models/routes.ts';
import {
  sessionRouteEnvironment,
  sessionRouteSupported,
} from '../../../agents/sessions/providers/route-environment.ts';
import { createSessionSearch, type SessionSearch } from '../../../agents/sessions/search/session-search.ts';
import { createSessionAdmission } from '../../../agents/sessions/service/admission.ts';
import {
  createAgentSessionIpcComposition,
  type AgentSessionComposition,
} from '../../../agents/sessions/service/composition.ts';
import type { CapturedSessionCaller } from '../../../agents/sessions/service/contract.ts';
import {
  createAgentSessionRootPorts,
  type AgentSessionRootPorts,
} from '../../../agents/sessions/service/root-ports.ts';
import { SessionTranscript } from '../../../agents/sessions/transcripts/transcript.ts';
import { createAgentSessionNativeComposition } from '../../../agents/sessions/transport/composition.ts';
import { createFileHolderProbe } from '../../../agents/sessions/usage/holders/probe.ts';
import { openSessions } from '../../../agents/sessions/usage/open-sessions.ts';
import { readNativeSessionUsage } from '../../../agents/sessions/usage/reader.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { execEnvironment } from '../../../plugin-host/runtime/native/launch/plan.ts';
import type { SessionModelRoute } from '../../../plugin-host/runtime/native/launch/session-admission.ts';
import { captureServiceSessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import type { HostFeature } from '../../feature.ts';
import type { AgentContent } from './compose-agent-content.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { AgentWorkspaces } from './compose-agent-workspaces.ts';
import type { NativeOperations } from '../compose-native-operations.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { ServiceProcesses } from '../services/compose-service-processes.ts';
import type { PluginHostServices } from '../feature.ts';
import { composeSessionAttention } from './session-attention.ts';
import { composeSessionReviews } from './session-reviews.ts';

/** Reviews, automations and the session library join `sessions`. */
export interface AgentSessions extends HostFeature {
  readonly sessions: AgentSessionComposition;
  /**
   * Narrowed to one method, so features that join sessions cannot depend on the rest of the search
   * object.
   */
  readonly search: Pick<SessionSearch, 'search'>;
  /** The plugin that runs agents, in a window. */
  readonly capture: AgentSessionRootPorts['capture'];
}

/**
 * These are features that have already been composed, apart from `decoder`, which is just
 * something that runs a task and may load what it needs on its first run.
 */
interface SessionNeighbours {
  readonly ledgers: AgentLedgers;
  readonly content: AgentContent;
  readonly workspaces: AgentWorkspaces;
  readonly resources: PluginResources;
  readonly native: NativeOperations;
  readonly serviceProcesses: ServiceProcesses;
  readonly decoder: UtilityRunner;
}

export function composeAgentSessions(host: PluginHostServices, neighbours: SessionNeighbours): AgentSessions {
  const { contexts, manager, person, plugins, settings } = host;
  const { ledgers, content, workspaces, resources, native, serviceProcesses, decoder } = neighbours;
  const { bridge } = ledgers;
  // Search, reviews and the session host share this reporter, so their failures carry the same
  // owner and operation and can be told apart by `code` and `error`.
  const report = (code: string, error: unknown): void =>
    host.reportFailure({
      ownerId: 'main:agent-sessions',
      operationId: 'session.run',
      code,
      message: 'An agent session met a failure',
      error,
    });

  const root = createAgentSessionRootPorts({
    capture: (page) => contexts.capture(page),
    projectKey: ledgers.projectKey,
    // The arrow keeps `plugins` as the receiver. `resolveIssuedPrincipal` and `windowOwnerId` are
    // handed over bare, so they must not rely on `this` being the object they were taken from.
    resolvePluginPrincipal: (page, principal) => plugins.resolvePluginPrincipal(page, principal),
    resolveIssuedPrincipal: host.principals.resolveIssuedPrincipal,
    plugins: manager,
    windowOwnerId: host.windowOwnerId,
    windowSignal: (page) => host.rooms.resourcesFor(page).scope.signal,
  });
  const attention = composeSessionAttention(host, ledgers, root);
  const transcript = new SessionTranscript(content.store);
  const search = createSessionSearch(path.join(host.userDataDirectory, 'agent-search'), {
    // A project without a ledger counts as one without tasks: the missing result becomes an empty
    // list, and search does not have to treat it as a failure.
    tasksOf: (ownerId, projectKey) => bridge.readOptional({ ownerId, projectKey })?.records ?? [],
    transcript,
    report,
  });

  /** What the person's own terminal would have in that folder. */
  async function environment(cwd: string) {
    // The wait comes before the read of PATH, so the variables are taken as they stand once the
    // login shell has been asked. Swapping the two lines could build the path from earlier values.
    await person.loginShellAsked();
    const tools = person.user.pathWithUserToolDirectories(person.variables['PATH']);
    return execEnvironment(tools, await plugins.developerEnvironment(cwd), {}, person.variables);
  }
  // Takes just the two settings that decide routes. A plugin without stored settings gives
  // undefined for both instead of an error, so whoever checks a route has to cope with absent
  // values.
  const routeConfiguration = (caller: Pick<CapturedSessionCaller, 'ownerId'>) => {
    const config = settings.get().plugins[caller.ownerId]?.config ?? {};
    return { nativeAgentRoutes: config['nativeAgentRoutes'], connections: config['connections'] };
  };
  const manifestFor = (pluginId: string): unknown => manager.admittedManifest(pluginId);
  const nativeProfile = (pluginId: string, profileId: string) => manager.resolveNativeProfile(pluginId, profileId);
  const execute = host.processes.executeProcess;
  // One probe is made here and shared by every later call of `openSessions`.
  const fileHolder = createFileHolderProbe(execute);
  const images = createSessionImageComposition({
    resources: resources.pluginResources,
    decoder,
    content: content.store,
    // The result of `current` is ignored, so it can stop the work only by throwing. It runs before
    // the caller is captured, and the fields are then renamed to what images expect, `ownerId` to
    // `owner` and `projectKey` to `project`.
    capture(binding, current) {
      current();
      const { ownerId, projectKey, installationId, windowOwnerId } = sessions.core.captureCaller(binding);
      return { owner: ownerId, project: projectKey, installationId, windowOwnerId };
    },
    // Reads a file of the project for an image, at most `maxBytes` of it, inside the caller's own
    // `run`. The right to read is bound to the caller through the actor built below.
    async readProject(binding, rootRef, location, maxBytes, current) {
      const caller = sessions.core.captureCaller(binding);
      // Two meanings of `ownerId` meet here. A session caller's `ownerId` is the plugin, while a
      // file actor's `ownerId` is the window, so the names are swapped while unpacking. Mixing
      // them up would still type-check if both are strings.
      const { ownerId: pluginId, installationId, windowOwnerId: ownerId, signal } = caller;
      // Joins the check of the image request with that of the caller, so that one call covers
      // both. Whichever fails first throws and the other is skipped.
      const assertCurrent = (): void => {
        current();
        caller.assertCurrent();
      };
      const actor = { pluginId, installationId, ownerId, signal, assertCurrent };
      return await caller.run(async () => {
        // The bound location carries its own path, authorization and control, and the read uses
        // these rather than the `location` it was asked for.
        const bound = resources.files.resourceLocation(actor, rootRef as PluginRef, location, 'read');
        const { bytes } = await readAuthorizedFileBounded(bound.path, bound.authorize, maxBytes, bound.control);
        // The window or the plugin may have gone during the read. Checking again here drops the
        // bytes instead of handing them to a caller that no longer holds.
        assertCurrent();
        return bytes;
      });
    },
  });

  // Turns a route that fails validation into null, which the two rules below answer differently:
  // `admits` says false, `environment` gives an empty object.
  const routeOf = ({ route }: SessionModelRoute) => (validateStructuredSessionRoute(route) ? route : null);
  const transports = createAgentSessionNativeComposition({
    // A missing ledger and an unknown task both give an empty list, so an empty answer does not
    // tell which of them it was.
    attempts: (identity) =>
      bridge.readOptional(identity)?.records.find(({ task }) => task.id === identity.taskId)?.attempts ?? [],
    // Being async, it turns a throw from `bridge.entry` into a rejected promise, which callers
    // have to await for the check to count.
    assertOwned: async (identity) => bridge.entry(identity),
    manifestFor,
    nativeProfile,
    runner: native.runner,
    processes: native.processes,
    textStreams: resources.pluginTextStreams,
    execute,
    environment,
    attachments: images.attachments,
    routeRules: {
      admits(modelRoute) {
        const route = routeOf(modelRoute);
        return route !== null && sessionRouteSupported(modelRoute.providerId, route);
      },
      // Does not refuse an invalid route; it merely adds no variables. Refusing is the part of
      // `admits`.
      environment(modelRoute) {
        const route = routeOf(modelRoute);
        return route ? sessionRouteEnvironment(modelRoute.providerId, route) : {};
      },
    },
    routeLaunch: structuredRouteOperation,
    // Compares with the settings of this moment, not with those that held when the route was
    // chosen.
    assertRouteCurrent: (route, { providerId }, caller) =>
      assertSessionModelRouteCurrent(route, providerId, routeConfiguration(caller)),
    // The window comes from the captured caller's sender, not from the request, and the plugin
    // from its `ownerId`. Records and attempts are taken from the same running services.
    captureGateway({ ownerId: pluginId }, identity) {
      const { sender: window } = sessions.core.captureCaller(identity);
      const { services } = serviceProcesses;
      const { gatewayAttempts: attempts } = services;
      return captureServiceSessionGateway({ records: services.services, window, pluginId, identity, attempts });
    },
    homeDirectory: host.homeDirectory,
    ...sessionRegistryPorts({
      captureCaller: (binding) => sessions.core.captureCaller(binding),
      // Only a literal false turns the registry off. With no stored value the comparison is
      // `undefined !== false`, which is true, so a plugin that has set nothing has it enabled.
      enabled: ({ ownerId, run }) => run(() => settings.get().plugins[ownerId]?.config?.['ai.mcpRegistry'] !== false),
      runtime: ({ sender, ownerId, run }, agent) => run(() => plugins.mcpRuntimeView(sender, ownerId, agent)),
    }),
  });

  // Has to come before the sessions, which take `orchestration` and `joinNativeWorkstream` from
  // it.
  const reviews = composeSessionReviews(host, { ledgers, content, resources, workspaces, root, environment, report });
  // From this assignment on, the callbacks above can reach `sessions`. Calling one earlier would
  // throw a ReferenceError.
  const sessions: AgentSessionComposition = createAgentSessionIpcComposition({
    root,
    ledger: bridge,
    opening: ledgers.opening,
    isAlive: (instanceId) => host.instances.isAlive(instanceId),
    content: new TaskContentReader(content.store),
    admission: createSessionAdmission({
      manifestFor,
      nativeProfile,
      environment,
      execute,
      routeConfiguration: (caller) => caller.run(() => routeConfiguration(caller)),
    }),
    createTransport: (request) => transports.createTransport(request),
    host: { transcript, images, instanceId: host.instances.id, report },
    search,
    native: {
      terminals: ({ sender, ownerId }) => plugins.terminalPrograms(sender, ownerId),
      openSessions: (providerId, processIds) =>
        openSessions(providerId, processIds, { probe: fileHolder, home: host.homeDirectory }),
      read: (identity, window) => readNativeSessionUsage(identity, window, { home: host.homeDirectory }),
    },
    attention,
    orchestration: reviews.orchestration,
    joinNativeWorkstream: reviews.joinNativeWorkstream,
    // Null stands for work that runs with no window as its sender.
    currentWindowId: () => contexts.sender()?.id ?? null,
  });
  // Subscribed last, so that a ledger change cannot arrive before there are sessions to update.
  ledgers.onChanged(() => sessions.updateAttention());

  // Release and revoke differ in reach: closing a window retires what belongs to that window,
  // while withdrawing a plugin stops that plugin's sessions in the one window.
  return {
    sessions,
    search,
    capture: root.capture,
    release: { agentSessions: ({ page }) => sessions.retireWindow(page.id) },
    revoke: { agentSessions: ({ page, pluginId }) => sessions.host.stopWindowOwner(pluginId, page.id) },
    shutdown: { lifecycle: () => sessions.close() },
  };
}
