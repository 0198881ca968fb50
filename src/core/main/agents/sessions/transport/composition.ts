/** Makes the transports of native agent sessions out of what the host has. */
import { realpath } from 'node:fs/promises';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { failuresIn } from '#core/shared/lifecycle/settle-all.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { admitAgentSessionLaunch } from '../../../plugin-host/runtime/native/launch/session-admission.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import { discoverClaudePermissionModes } from '../providers/admission/claude-modes.ts';
import { createSessionExecutableAdmission, createSessionExecutableCache } from '../providers/admission/executables.ts';
import { resolveAgentStructuredSessionProfile } from '../providers/admission/profiles.ts';
import type { ProviderRecord } from '../providers/contract.ts';
import type { AgentSessionTransport, NativeSessionPorts, SessionTransportRequest } from './contract.ts';
import { createSessionCurrency, readSessionRuntime } from './currency.ts';
import { bindsGatewayToken, completedLaunch, sessionLaunchOf } from './launch.ts';
import { createNativeAgentSessionTransport } from './native-transport.ts';
import { openSessionToolGateway, type SessionToolGateway } from './tool-gateway.ts';

export interface AgentSessionNativeComposition {
  /** Throws the code of what does not fit. Nothing runs yet. */
  createTransport(request: SessionTransportRequest): AgentSessionTransport;
}

export function createAgentSessionNativeComposition(ports: NativeSessionPorts): AgentSessionNativeComposition {
  // Shared by all transports of this composition, so their executable checks use one cache.
  const probe = createSessionExecutableCache();

  return {
    // Resolves the profile, the launch and the runtime at once, so what does not fit throws here.
    // The gateway, the permit and the process launch wait for `prepare`, which the transport is
    // given as a callback.
    createTransport(request) {
      const { binding, caller, resumeSessionId } = request;
      // Mind the names: the caller's `ownerId` is the plugin, and its `windowOwnerId` becomes
      // `ownerId` here. The launch permit below takes `binding.ownerId` instead.
      const { ownerId: pluginId, windowOwnerId: ownerId, installationId, cwd } = caller;
      const { profile, reasonCode } = resolveAgentStructuredSessionProfile(
        binding.providerId,
        binding.transportVersion,
      );
      if (!profile) throw new Error(reasonCode);
      const declared = sessionLaunchOf(ports, binding, caller);
      const { profileId } = declared;
      // A function, so that `current` can read the runtime again and hold it against `captured`
      // from this first read.
      const readRuntime = () => readSessionRuntime(ports, binding, profileId);
      const runtime = readRuntime();
      const resolution = ports.nativeProfile(pluginId, profileId);
      // Its own, since the session's scope is already ending when it stops this transport.
      const scope = createResourceScope(`main:agent-session-native:${binding.windowId}`);
      // The request, the caller, the session's scope or this transport's own scope can each end
      // the work.
      const signal = AbortSignal.any([request.signal, caller.signal, request.scope.signal, scope.signal]);
      // Set only in `prepare`, and only for a launch that binds a gateway token. `current` gets a
      // function for it, because the value does not exist yet when `current` is made.
      let session: SessionGateway | undefined;
      const current = createSessionCurrency({
        binding,
        caller,
        signals: [signal],
        readRuntime,
        captured: runtime.captured,
        resolution,
        liveProfile: () => ports.nativeProfile(pluginId, profileId),
        gateway: () => session,
        assertRouteCurrent: ports.assertRouteCurrent,
      });

      let environment: ReturnType<NativeSessionPorts['environment']> | undefined;
      // Asked for at first need and then kept, so the executable check and the search for
      // permission modes see the same environment.
      const environmentOnce = () => (environment ??= ports.environment(cwd));
      /** Whatever the tool's name leads to by now, the file that was bound is the one that runs. */
      async function assertExecutable(): Promise<string> {
        const admit = createSessionExecutableAdmission(
          {
            providerId: binding.providerId,
            version: binding.transportVersion,
            expectedPath: runtime.path,
            cwd,
            environment: await environmentOnce(),
            execute: ports.execute,
            assertCurrent: current,
          },
          probe,
        );
        // The path is the one read when the transport was made, not a newly resolved one.
        return await admit(runtime.path);
      }

      // The order matters: the gateway opens first because its URL goes into the launch, the
      // launch gives the permit its `operationId`, and the runner needs both. The path of the
      // prepared command can be compared only after that.
      async function prepare(relay: (call: ProviderRecord) => void) {
        let gateway: SessionToolGateway | undefined;
        try {
          // Without a token to bind, `session` and `gateway` stay undefined: the launch gets a
          // null URL, the runner no token reader, and the permission endpoint's check does
          // nothing.
          if (bindsGatewayToken(declared)) {
            if (!ports.captureGateway) throw new Error('agent_session_gateway_not_ready');
            session = await ports.captureGateway(caller, binding);
            gateway = await openSessionToolGateway({ session, relay });
          }
          // Whatever is absent goes in as null rather than undefined, be it the gateway or the
          // server configuration.
          const launch = completedLaunch(declared, {
            resumeSession: resumeSessionId,
            gatewayUrl: gateway?.url ?? null,
            mcpConfig: ports.serverConfiguration?.(binding) ?? null,
          });
          const { registryEnvironment, routeRules } = ports;
          const { projectKey, taskId, attemptId, windowId, generation } = binding;
          const permit = await admitAgentSessionLaunch({
            identity: { ownerId: binding.ownerId, projectKey, taskId, attemptId, windowId, generation },
            operationId: launch.operationId,
            scope,
            permissionEndpoint: { assertCurrent: () => session?.assertCurrent() },
            assertCurrent: current,
            assertOwned: ports.assertOwned,
            ...(registryEnvironment && { registryEnvironment: () => registryEnvironment(binding) }),
            ...(binding.route && { modelRoute: { providerId: binding.providerId, route: binding.route } }),
            ...(routeRules && { routeRules }),
          });
          const prepared = await ports.runner.prepareSession(
            {
              ownerId,
              installationId,
              pluginId,
              ...launch,
              // These stand after the spread of `launch`, so no field of the same name in it can
              // replace them.
              resolveCwd: () => cwd,
              signal,
              assertCurrent: current,
            },
            {
              permit,
              resolution,
              assertExecutable,
              readGatewayToken: session && (() => session!.readToken()),
            },
          );
          // Both sides are resolved, so a link and its target count as the same file: a bound
          // `/usr/local/bin/tool` that links to `/opt/tool/tool` matches a command of
          // `/opt/tool/tool`. A path that can't be resolved is compared as it stands.
          const admitted = await realpath(runtime.path).catch(() => runtime.path);
          const found = await realpath(prepared.command).catch(() => prepared.command);
          if (!isSameFsPath(found, admitted)) {
            // The prepared launch is not handed out in this case, and the `catch` below disposes
            // only of the gateway, so it has to be cleaned up here.
            await prepared.cleanup();
            throw new Error('agent_session_executable_changed');
          }
          return { launch: prepared, gateway };
        } catch (error) {
          // Undefined if the failure came before the gateway was open. On success it is left open
          // and passes to the transport with the launch.
          await gateway?.dispose();
          throw error;
        }
      }

      // `prepare` and the search for permission modes are handed over as functions, so neither
      // runs here. The search exists only for the `claude` protocol and checks the executable
      // through the same `assertExecutable`.
      const transport = createNativeAgentSessionTransport({
        binding,
        caller,
        profile,
        resumeSessionId,
        events: request.events,
        ports,
        current,
        prepare,
        permissionModes:
          profile.protocol === 'claude'
            ? async () =>
                await discoverClaudePermissionModes({
                  command: runtime.path,
                  cwd,
                  env: await environmentOnce(),
                  signal,
                  assertExecutable,
                  assertCurrent: current,
                  execute: ports.execute,
                })
            : undefined,
        threadConfiguration: ports.threadConfiguration?.(binding),
      });
      let stopped: Promise<void> | undefined;
      async function stop(reason: string): Promise<void> {
        // The transport stops first, while the scope that its launch was admitted under still
        // stands. Its failure is collected rather than thrown, so the scope is disposed of in any
        // case.
        const outcomes = await Promise.allSettled([transport.stop(reason)]);
        outcomes.push(...(await Promise.allSettled([scope.dispose(reason)])));
        const failures = failuresIn(outcomes);
        // A single failure is thrown as it is, so its code reaches the caller. Only several are
        // wrapped.
        if (failures.length === 1) throw failures[0];
        if (failures.length > 1) throw new AggregateError(failures, 'agent_session_native_cleanup_failed');
      }
      // The first call starts the stop and later ones get the same promise, with its outcome. A
      // reason given later has no effect.
      return { ...transport, stop: (reason) => (stopped ??= stop(reason)) };
    },
  };
}
