/** Turns a request for a declared operation into something that can be started. It trusts the declaration alone. */
import {
  pluginNativeOutputCeiling,
  pluginNativeTerminalMayBackground,
} from '#contracts/plugin-api/native/operations/materialisation.ts';
import type { PluginNativeOutput } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { NativeRunResult } from '#contracts/plugin-api/native/results.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { SignedTerminalLaunch } from '../../../terminal/launch-contract.ts';
import type { PreparedNativeLaunch } from '../../../language-services/plugins/contract.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { PluginTextStreamProducer } from '../../resources/streams/text-stream.ts';
import type { NativeProfile } from '../sidecars/launch/admission.ts';
import { assertBindings, entityTokens, materializeBindings, type Cleanups } from './bindings.ts';
import {
  PluginNativeRunError,
  type NativeChildLaunch,
  type NativeOperationName,
  type NativeRequest,
  type NativeRunnerPorts,
  type PreparedNativeOperation,
} from './contract.ts';
import {
  deadlineOf,
  declarationOf,
  renderOperation,
  stdinOf,
  workingDirectoryOf,
  type Declared,
} from './declaration.ts';
import { supervisePluginNativeExec } from './exec-supervision.ts';
import { PluginNativeExecTurns, type ExecTurn } from './launch/exec-turns.ts';
import { prepareNativeLaunch } from './launch/plan.ts';
import {
  agentSessionRegistryEnvironment,
  prepareAgentSessionLaunch,
  type AgentSessionPermit,
} from './launch/session-admission.ts';
import { foldForOutput } from './output/fold.ts';
import { foldingStreamProducer } from './output/stream-fold.ts';

/**
 * What an agent session adds to a preparation. Its presence makes the streams endless, adds the
 * registry variables and selects the session's own way to build the launch.
 */
export interface NativeSession {
  readonly permit: AgentSessionPermit;
  readonly resolution: NativeProfile;
  /** Throws when the agent's executable is no longer the admitted one. */
  readonly assertExecutable: () => unknown;
  readonly readGatewayToken?: (() => Buffer) | undefined;
}

export type NativeTerminalLaunch = SignedTerminalLaunch & { readonly backgroundOnClose: boolean };

const UNCERTAIN = 'private_file_cleanup_uncertain';

/** Newest first, each once; one that fails keeps no other from running. */
async function runCleanups(cleanups: Cleanups): Promise<typeof UNCERTAIN | undefined> {
  let outcome: typeof UNCERTAIN | undefined;
  // Emptying the list first means that a second call finds nothing to do, so callers may clean up
  // more than once.
  for (const step of cleanups.splice(0).toReversed()) {
    // `Promise.try` also catches a step that throws at once rather than rejecting.
    await Promise.try(step).catch((error: unknown) => {
      console.error('[process] native operation cleanup failed', error);
      outcome = UNCERTAIN;
    });
  }
  return outcome;
}

/**
 * Repeated after waits, since the request may be cancelled or its principal replaced in the
 * meantime.
 */
function assertWanted({ signal, assertCurrent }: NativeRequest): void {
  if (signal.aborted) throw new PluginNativeRunError('cancelled');
  assertCurrent?.();
}

export class PluginNativeOperationRunner {
  readonly #ports: NativeRunnerPorts;
  readonly #turns = new PluginNativeExecTurns();

  constructor(ports: NativeRunnerPorts) {
    this.#ports = ports;
  }

  /**
   * Prepares, waits for a turn, then hands both to the supervision. The preparation comes first,
   * so its slot and files are held while it waits.
   */
  async run(request: NativeRequest): Promise<NativeRunResult> {
    const prepared = await this.prepare(request);
    let turn: ExecTurn | undefined;
    let result: NativeRunResult;
    try {
      turn = await this.#turns.wait(request.signal, deadlineOf(prepared.operation, request.timeoutMs), this.#ports.now);
      assertWanted(request);
      await request.beforeDispatch?.();
      assertWanted(request);
      const handedOver = turn;
      // From here the supervision holds the turn. Clearing the variable keeps the catch below from
      // releasing it a second time.
      turn = undefined;
      result = await supervisePluginNativeExec(this.#ports, request, prepared, handedOver);
    } catch (error) {
      turn?.release();
      // A cleanup that failed outranks the first error, because something private may have been
      // left behind.
      throw (await prepared.cleanup()) ? new PluginNativeRunError(UNCERTAIN) : error;
    }
    await prepared.cleanup();
    return result;
  }

  /** For a run, or for a process. A preparation that fails keeps nothing. */
  prepare(request: NativeRequest): Promise<PreparedNativeOperation> {
    // Passes no session, so the branches for sessions can't be reached from here.
    return this.#prepare(request);
  }

  /** The only way to an agent session's process. */
  async prepareSession(request: NativeRequest, session: NativeSession): Promise<PreparedNativeOperation> {
    const { sessionAdmission } = this.#ports;
    if (!sessionAdmission) throw new PluginNativeRunError('agent_session_admission_required');
    sessionAdmission.assert(session.permit);
    // Checked while nothing is taken yet; `#prepare` calls this function only after the files and
    // bindings exist.
    if (typeof session.assertExecutable !== 'function') throw new PluginNativeRunError('tool_binding_changed');
    return await this.#prepare(request, session);
  }

  /** Takes nothing and writes nothing, so a private file's place holds no path yet. */
  prepareTerminal(request: NativeRequest): Omit<NativeTerminalLaunch, 'release'> {
    const declared = this.#declared(request, 'pty');
    const { tool, operation } = declared;
    assertBindings(operation, request.bindings);
    // Rendered with tokens in place of private paths. `prepareTerminalLaunch` renders the
    // arguments again once the real paths are known.
    const { argv, literalEnv } = renderOperation(
      declared,
      request.params,
      entityTokens(this.#ports, operation, request.bindings),
    );
    const cwd = workingDirectoryOf(operation, request);
    const { profile } = operation;
    const backgroundOnClose = pluginNativeTerminalMayBackground(operation);
    return {
      command: tool.command,
      args: argv,
      literalEnv,
      backgroundOnClose,
      ...(cwd && { cwd }),
      ...(profile && { profile }),
    };
  }

  /** With its secrets. Whoever ends the terminal, or drops the launch, calls `release`. */
  async prepareTerminalLaunch(request: NativeRequest): Promise<NativeTerminalLaunch> {
    const ports = this.#ports;
    // Runs the checks that need no files first, so a request refused by them writes nothing.
    const launch = this.prepareTerminal(request);
    const declared = this.#declared(request, 'pty');
    const cleanups: Cleanups = [];
    // Calling it again is harmless, as the list is empty by then. It rejects when a step failed,
    // so the caller learns that something may remain.
    const release = async (): Promise<void> => {
      if (await runCleanups(cleanups)) throw new PluginNativeRunError(UNCERTAIN);
    };
    try {
      const bound = await materializeBindings(ports, request, declared.operation, cleanups, { attended: true });
      const { argv } = renderOperation(declared, request.params, bound.paths);
      ports.admitNetwork(
        request.pluginId,
        request.operationId,
        launch.command,
        argv,
        launch.profile ?? 'terminal.launch',
      );
      // Without a search path only a pinned file is found: the terminal looks for a command itself.
      const command = await ports.commandOf(request, declared.tool, {});
      // The files and the command took time to prepare, so the request must still be wanted before
      // its secrets are handed out.
      assertWanted(request);
      // The real arguments replace the tokens, and the secret variables stay apart from the
      // literal ones.
      return { ...launch, command, args: argv, secretEnv: bound.env, release };
    } catch (error) {
      // The outcome is only logged here, so the caller sees the error that caused the failure.
      await runCleanups(cleanups);
      throw error;
    }
  }

  /** What `prepareChild`, which can't wait, needs to know ahead. */
  async childCommand(name: NativeOperationName): Promise<string> {
    return await this.#ports.commandOf(
      name,
      this.#declared(name, 'child').tool,
      this.#ports.environment(undefined, {}),
    );
  }

  /** Only for a sidecar's native child: no channel leads here. */
  prepareChild(name: NativeOperationName, command?: string): NativeChildLaunch {
    const ports = this.#ports;
    const declared = this.#declared(name, 'child');
    const { tool, operation } = declared;
    const { argv, literalEnv } = renderOperation(declared, {});
    ports.admitNetwork(name.pluginId, operation.id, tool.command, argv, operation.profile);
    // Reserved after the network check, so a refused child takes no slot. From here every way out
    // must release it.
    const slot = ports.quota.reserve(name.ownerId, name.installationId);
    try {
      const launch = this.#launchOf(name, declared, undefined, ports.environment(undefined, literalEnv), literalEnv);
      let cleaned: Promise<void> | undefined;
      // Repeated calls share one promise, so the launch is disposed of once. The slot is released
      // even when that fails.
      const cleanup = (): Promise<void> => (cleaned ??= launch.dispose().finally(() => slot.release()));
      return { command: command ?? tool.command, argv, launch, stopGraceMs: operation.stopGraceMs ?? 0, cleanup };
    } catch (error) {
      slot.release();
      throw error;
    }
  }

  /**
   * Looks the declaration up anew for each call and for one kind, so a terminal operation can't be
   * prepared as a run or as a child.
   */
  #declared(name: NativeOperationName, kind: 'exec' | 'pty' | 'child'): Declared {
    return declarationOf(this.#ports.manifestFor(name.pluginId), name, kind);
  }

  #launchOf(
    { pluginId }: NativeOperationName,
    { operation }: Declared,
    cwd: string | undefined,
    env: Environment,
    literal: Environment,
  ): PreparedNativeLaunch {
    const launch = this.#ports.prepareLaunch?.(pluginId, operation.id, cwd, env, literal, operation.profile);
    // Without a prepared launch the directory and environment pass through unchanged, and
    // `dispose` has nothing to do.
    return launch ?? { cwd, env, dispose: () => Promise.resolve() };
  }

  /**
   * Checks first, then takes. All that is taken goes on `cleanups` at once, so a failure at any
   * later step can undo what came before it.
   */
  async #prepare(request: NativeRequest, session?: NativeSession): Promise<PreparedNativeOperation> {
    const ports = this.#ports;
    const { pluginId, ownerId, installationId } = request;
    const declared = this.#declared(request, 'exec');
    const { tool, operation } = declared;
    assertBindings(operation, request.bindings);
    // Once with placeholders, so that nothing is taken for a request that is refused anyway.
    renderOperation(declared, request.params);
    const stdin = stdinOf(operation, request.stdin);
    const cwd = workingDirectoryOf(operation, request);
    const slot = ports.quota.reserve(ownerId, installationId);
    // Cleanups run newest first, so the slot, being the first entry, is released last, when
    // nothing of this operation is held any more.
    const cleanups: Cleanups = [() => slot.release(), () => stdin?.fill(0)];
    // Read when the cleanup runs, not when the stream opens: a published stream outlives the
    // cleanup, an unpublished one is closed by it.
    let isPublished = false;
    const openStream = (output: PluginNativeOutput | undefined): PluginTextStreamProducer | undefined => {
      if (output?.mode !== 'text-stream-log' && output?.mode !== 'text-stream-data') return undefined;
      // A declared ceiling below the smallest allowed cap is raised to that cap.
      const capBytes = Math.max(PLUGIN_TEXT_STREAM_LIMITS.minCapBytes, pluginNativeOutputCeiling(output));
      // A session talks for as long as the person wants it to.
      const isEndless = session !== undefined;
      // Only a data stream outside a session carries a cap.
      const data = isEndless ? { mode: 'data' } : { mode: 'data', capBytes };
      const declaration = output.mode === 'text-stream-log' ? { mode: 'log' } : data;
      const producer = ports.textStreams.open(ownerId, installationId, declaration, { isEndless });
      cleanups.push(() => isPublished || ports.textStreams.close(ownerId, installationId, producer.ref));
      const fold = foldForOutput(output, request.foldOutput);
      return fold ? foldingStreamProducer(producer, fold) : producer;
    };
    try {
      // Gets the cleanup list itself, so what it has made is undone even if it fails halfway.
      const bound = await materializeBindings(ports, request, operation, cleanups, {
        readGatewayToken: session?.readGatewayToken,
      });
      const { argv, literalEnv } = renderOperation(declared, request.params, bound.paths);
      ports.admitNetwork(pluginId, operation.id, tool.command, argv, operation.profile);
      const derived = cwd === undefined ? undefined : await ports.developerEnvironment?.(cwd);
      // The command is looked up without the operation's own variables, so these can't change
      // which file is found.
      const command = await ports.commandOf(request, tool, ports.environment(derived, {}));
      // Asked as late as possible, after the waits above, so that a change of the executable
      // during them is noticed.
      await session?.assertExecutable();
      assertWanted(request);
      const registry = session ? agentSessionRegistryEnvironment(session.permit) : {};
      // Later entries win: a name set in all three gets the value from `bound.env`, and a declared
      // literal overrides the registry.
      const literal = { ...registry, ...literalEnv, ...bound.env };
      const env = ports.environment(derived, literal);
      const launch = session
        ? prepareAgentSessionLaunch({ ...session, operationId: operation.id, cwd, env, prepare: prepareNativeLaunch })
        : this.#launchOf(request, declared, cwd, env, literal);
      // Registered before the streams open below, so those that stay unpublished are closed before
      // the launch is disposed of.
      cleanups.push(() => launch.dispose());
      return {
        operation,
        command,
        argv,
        launch,
        stdin: bound.stdin ?? stdin,
        secrets: [...bound.secrets, ...Object.values(registry)],
        producers: { stdout: openStream(operation.stdout), stderr: openStream(operation.stderr) },
        publish: () => void (isPublished = true),
        // Shared by every holder of the preparation: the first call does the work, later ones find
        // the list empty.
        cleanup: () => runCleanups(cleanups),
      };
    } catch (error) {
      await runCleanups(cleanups);
      throw error;
    }
  }
}
