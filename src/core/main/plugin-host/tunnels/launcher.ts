/** Finds a provider's program, asks it, and starts it with the arguments that the provider's package has planned. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { HostCodec } from '../services/contract.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecutionResult } from '../../platform/process/execution.ts';
import type { ExternalToolBindings } from '../../platform/process/tools/external-tool-bindings.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { SpawnProcess } from '../../platform/process/supervised-child.ts';
import type { PrivateFileWriter } from '../runtime/native/contract.ts';
import type { TunnelOperation, TunnelProvider, TunnelRoute } from './catalogue.ts';
import { assertTunnelCurrent, TunnelError, type TunnelCurrency } from './errors.ts';
import { type IdentityPin, type ReadTunnelSecret, tunnelSecretBytes } from './identity.ts';
import { planTunnelArguments, type TunnelLaunchSelection } from './provider-tasks.ts';
import { awaitTunnelReady, observeTunnelReadiness, type TunnelReady } from './readiness.ts';
import type { ListenerOwnership } from './sockets.ts';
import { stopSupervisedTree, superviseTree, type TunnelStopOutcome } from './supervised-tree.ts';
import { temporaryPrefix } from '../../filesystem/temporary-folders.ts';

const IDENTITY = 'identity';
const LINE_BREAK = 10;

export interface TunnelLaunch {
  readonly ready: Promise<TunnelReady>;
  /** The program has ended, whoever ended it. */
  readonly exited: Promise<void>;
  stop(): Promise<TunnelStopOutcome>;
}

export interface TunnelLauncherPorts {
  readonly bindings: Pick<ExternalToolBindings, 'ensure' | 'recheck'>;
  readonly execute: ExecuteProcess;
  readonly environment: (kind: TunnelProvider['environment']) => Environment | Promise<Environment>;
  readonly tmpdir?: (() => string) | undefined;
  readonly spawn: SpawnProcess;
  readonly owns: ListenerOwnership;
  readonly privateFiles: PrivateFileWriter;
  readonly readSecret: ReadTunnelSecret;
}

export interface TunnelLaunchPlan {
  readonly provider: TunnelProvider;
  readonly codec: HostCodec;
  readonly operation: TunnelOperation;
  readonly route: TunnelRoute;
  readonly selection: TunnelLaunchSelection;
  /** The provider's own, from the resolution of its target. */
  readonly binding: unknown;
  readonly identity: IdentityPin | null;
  /** The provider's data directory: what its program writes there by a relative name stays with the package. */
  readonly directory: string;
}

/** All that such a program learns of the host's environment. */
export function minimalTunnelEnvironment(source: Environment, platform: NodeJS.Platform = process.platform) {
  const isWindows = platform === 'win32';
  const names = isWindows
    ? ['USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'USERNAME', 'SystemRoot', 'ProgramData', 'SSH_AUTH_SOCK']
    : ['HOME', 'USER', 'LOGNAME', 'SSH_AUTH_SOCK'];
  return {
    LANG: 'C',
    LC_ALL: 'C',
    ...Object.fromEntries(names.flatMap((name) => (source[name] ? [[name, source[name]]] : []))),
    ...(!isWindows && { PATH: '/usr/bin:/bin' }),
  } satisfies Environment;
}

export class TunnelProviderLauncher {
  readonly #ports: TunnelLauncherPorts;

  constructor(ports: TunnelLauncherPorts) {
    this.#ports = ports;
  }

  async query(
    provider: Pick<TunnelProvider, 'tool' | 'environment' | 'queryTimeoutMs'>,
    argv: readonly string[],
    signal: AbortSignal,
  ): Promise<ExecutionResult> {
    const currency = { signal };
    const program = await this.#admitTool(provider, currency);
    const { execute, environment } = this.#ports;
    const cwd = await mkdtemp(path.join(this.#ports.tmpdir?.() ?? tmpdir(), temporaryPrefix('tunnel-query')));
    try {
      const env = await environment(provider.environment);
      const result = await execute(program, argv, { cwd, env, timeoutMs: provider.queryTimeoutMs, signal });
      assertTunnelCurrent(currency);
      return result;
    } finally {
      await rm(cwd, { recursive: true, force: true });
    }
  }

  async launch(plan: TunnelLaunchPlan, currency: TunnelCurrency): Promise<TunnelLaunch> {
    const { provider, codec, operation, route, selection, binding, identity, directory } = plan;
    const { signal } = currency;
    const input = {
      operationId: operation.operationId,
      class: operation.class,
      route,
      selection,
      binding,
      resources: identity ? [IDENTITY] : [],
    };
    const [program, planned] = await Promise.all([
      this.#admitTool(provider, currency),
      planTunnelArguments(codec, input, signal, input.resources),
    ]);
    if (!planned.ok) throw new TunnelError(planned.code);
    const env = await this.#ports.environment(provider.environment);
    assertTunnelCurrent(currency);

    const file = identity && (await this.#writeIdentity(identity));
    let removal: Promise<unknown> | undefined;
    const release = (): Promise<unknown> => (removal ??= Promise.resolve(file?.remove()));
    try {
      assertTunnelCurrent(currency);
      const argv = planned.argv.map((argument) => (typeof argument === 'string' ? argument : (file?.path ?? '')));
      const child = this.#ports.spawn(program, argv, {
        cwd: directory,
        env,
        stdio: ['ignore', 'pipe'],
        detached: process.platform !== 'win32',
      });
      const tree = superviseTree(child, process.platform, () => void release());
      const { channel } = provider.readiness;
      child[channel === 'stdout' ? 'stderr' : 'stdout']?.resume();
      const watched = child[channel];
      const isByOutput = selection.readiness === 'output';
      if (!isByOutput) watched?.resume();
      const observation = isByOutput
        ? observeTunnelReadiness(watched, provider, codec, binding, signal, tree.exited)
        : undefined;
      // Whoever waits for the launch hears of it there.
      observation?.catch(() => undefined);

      let own: TunnelReady | undefined;
      const ready = (async () => {
        await child.started;
        const { owns } = this.#ports;
        own = await awaitTunnelReady({ ...currency, tree, selection, route, observation, owns });
        return own;
      })();
      ready.catch(() => undefined);
      return {
        ready,
        exited: tree.exited,
        async stop() {
          await child.started;
          // A port that was never proved to be the program's may be a stranger's.
          const { probeAddress: address } = selection;
          const port = own?.port;
          const outcome = await stopSupervisedTree(tree, address !== null && port ? { address, port } : undefined);
          await release();
          return outcome;
        },
      };
    } catch (error) {
      await release();
      throw error;
    }
  }

  async #admitTool({ tool }: Pick<TunnelProvider, 'tool'>, currency: TunnelCurrency): Promise<string> {
    const { bindings } = this.#ports;
    assertTunnelCurrent(currency);
    const ensured = await bindings.ensure({ ...tool, versionPattern: new RegExp(tool.versionPattern, 'u') });
    assertTunnelCurrent(currency);
    if (!ensured.ok) {
      throw new TunnelError(ensured.code === 'tool_not_installed' ? 'tunnel_tool_missing' : 'tunnel_tool_refused');
    }
    const checked = await bindings.recheck(ensured.value);
    assertTunnelCurrent(currency);
    if (!checked.ok) throw new TunnelError('tunnel_tool_refused');
    return ensured.value.realPath;
  }

  async #writeIdentity(identity: IdentityPin) {
    const { readSecret, privateFiles } = this.#ports;
    const key = tunnelSecretBytes(identity, readSecret);
    if (!key) throw new TunnelError('tunnel_identity_relink_required');
    // OpenSSH can't read a key whose last line has no end.
    const bytes = key.at(-1) === LINE_BREAK ? key : Buffer.concat([key, Buffer.of(LINE_BREAK)]);
    try {
      return await privateFiles.materialize(bytes, IDENTITY);
    } finally {
      key.fill(0);
      bytes.fill(0);
    }
  }
}
