/** Runs the agent runtime for plugins: at most one for each plugin in each window. */
import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, lstatSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { PluginNativeListener } from '#contracts/plugin-api/native/listeners.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { ManagedRuntimeStart } from '#contracts/shared/product/managed-runtime.ts';
import type { ManagedRuntimeIdentity } from '#core/main/ipc/plugins/packages/package-contract.ts';
import { childEnd } from '#core/main/platform/process/child-end.ts';
import { killProcessTree } from '#core/main/platform/process/process-tree.ts';
import type { SupervisedChild } from '#core/main/platform/process/supervised-child.ts';
import type { PluginPrivateListenerSupervisor } from '#core/main/plugin-host/runtime/listeners/supervisor.ts';
import { ServiceRedactionSet } from '#core/main/plugin-host/runtime/sidecars/output/redaction.ts';
import type {
  ManagedAgentRuntimeHost,
  ManagedRuntimeOwner,
  ManagedRuntimeStatus,
  PrepareRuntimeSecrets,
  ResolveRuntimeSecret,
} from '#core/main/plugin-host/services/calls/managed-runtime.ts';
import { managedOpencodeConfigDocument, managedOpencodeConfigIssue } from './configuration.ts';
import { killAndJoin, type KillTree, withStopDeadline } from './ending.ts';
import { ManagedOpencodeError } from './errors.ts';
import { type LaunchPorts, launchRuntime } from './launch.ts';
import { MANAGED_OPENCODE_POLICY as POLICY, MANAGED_OPENCODE_VERSION } from './limits.ts';
import { ManagedOpencodeListener } from './listener.ts';
import { mergeRegistryRuntimeServers, type RegistryProjection } from './registry.ts';
import {
  managedOpencodeLayout,
  recoverRuntimeRoot,
  STALE_MARK,
  staleRecoveryRoot,
  sweepManagedRuntimeLegacyKeys,
} from './retired-trees.ts';
import { managedRuntimeStartSecrets } from './start-secrets.ts';
import { isManagedOpencodeOwner, isManagedProfileId, managedOpencodeStartIssue } from './start-request.ts';
import { createManagedRuntimeState, type ManagedRuntimeRecord, type PresentEntry } from './state.ts';

/**
 * What the host needs from outside. The last three ports are optional, and the constructor puts
 * the real process kill, platform and clock in their place. `platform` is left out of the launch
 * ports because it is required there, and the host passes its own resolved value on.
 */
export interface ManagedOpencodeHostPorts extends Omit<LaunchPorts, 'platform'> {
  /**
   * Null counts as not installed, and so does a version other than the one the host expects.
   */
  readonly identity: () => Promise<ManagedRuntimeIdentity | null>;
  /**
   * Asked only for owners of scope `attempt`. Null means that the request's configuration is used
   * as it came.
   */
  readonly registry: (
    owner: ManagedRuntimeOwner,
    spec: ManagedRuntimeStart,
  ) => RegistryProjection | null | Promise<RegistryProjection | null>;
  /** How the runtime may listen under the plugin's signed profile; nothing when that does not admit the start. */
  readonly nativeProfile: (
    pluginId: string,
    config: unknown,
    environmentNames: readonly string[],
  ) => PluginNativeListener | undefined | Promise<PluginNativeListener | undefined>;
  readonly privateListeners: Pick<PluginPrivateListenerSupervisor, 'reserve'>;
  /** Where the plugin keeps its runtimes' state. */
  readonly root: (pluginId: string) => string;
  readonly killTree?: KillTree;
  readonly platform?: NodeJS.Platform;
  readonly now?: () => number;
}

type Runtime = ManagedRuntimeRecord<ManagedRuntimeStatus>;

/**
 * The id ends up as a command-line argument in `present`. The fixed start and the plain letters
 * and digits keep it from being read as an option or as several words.
 */
const SESSION_ID = /^ses_[A-Za-z0-9]{1,64}$/;
/** What the runtime would load from a folder, and run, whatever it is told. */
const RUNTIME_OWN_ENTRIES = ['.opencode', 'opencode.json', 'opencode.jsonc'];

function refusal(code: string, message: string): ManagedOpencodeError {
  return new ManagedOpencodeError(code, message);
}

/** Drops the entries that were made first until there is room for one more. */
function makeRoom(entries: Map<string, unknown>, most: number): void {
  // A map iterates in the order of insertion, and deleting during the walk is allowed. With three
  // entries and `most` 3, the first is dropped, the size is 2, and the walk ends.
  for (const oldest of entries.keys()) {
    if (entries.size < most) return;
    entries.delete(oldest);
  }
}

/** A project that was made for this very runtime could have it start programs, and read the secrets it was given. */
export function assertNoRuntimeConfiguration(directory: string): void {
  const found = RUNTIME_OWN_ENTRIES.find((name) => {
    // `lstat` does not follow links, so a link that leads nowhere counts as an entry too. Only a
    // missing entry gives undefined; other errors are thrown.
    return lstatSync(path.join(directory, name), { throwIfNoEntry: false }) !== undefined;
  });
  if (found === undefined) return;
  const message = `the project holds ${found}, with which it could run programs under the runtime; remove it to work here`;
  throw refusal('runtime_project_configured', message);
}

/**
 * Each owner has one record that carries all its state. A child with an empty `baseUrl` is still
 * starting; a child with an address is serving; no child means stopped. The generation rises at
 * every spawn and every stop, so a replacement moves it by two. Whatever ends a runtime goes
 * through `stopRuntime`, which keeps these fields in step.
 */
export class ManagedOpencodeHost implements ManagedAgentRuntimeHost {
  readonly runtimes = new Map<string, Runtime>();
  /**
   * Deletions that outlive the `retireRoot` call that began them. `dispose` waits for them.
   */
  readonly pendingRemovals = new Set<Promise<void>>();
  readonly #ports: ManagedOpencodeHostPorts;
  readonly #killTree: KillTree;
  readonly #platform: NodeJS.Platform;
  readonly #now: () => number;
  /** Each plugin's folder is tidied once, before its first start. */
  readonly #recovered = new Map<string, Promise<void>>();
  /**
   * Set by `dispose` and never taken back.
   */
  #closed = false;

  constructor(ports: ManagedOpencodeHostPorts) {
    this.#ports = ports;
    this.#killTree = ports.killTree ?? ((child) => killProcessTree(child));
    this.#platform = ports.platform ?? process.platform;
    this.#now = ports.now ?? Date.now;
  }

  status(owner: ManagedRuntimeOwner): ManagedRuntimeStatus {
    return this.#statusOf(this.runtimes.get(keyOf(owner)));
  }

  /** Answers once the runtime serves. A start of the same configuration that is under way is joined. */
  async start(
    owner: ManagedRuntimeOwner,
    spec: unknown,
    resolveSecret: ResolveRuntimeSecret,
    onDispatchedEffect: () => void = () => {},
    prepareSecrets?: PrepareRuntimeSecrets,
  ): Promise<ManagedRuntimeStatus> {
    const issue = managedOpencodeStartIssue(spec);
    if (issue !== null) throw refusal('runtime_request_invalid', `managed runtime start refused: ${issue}`);
    if (this.#closed) throw refusal('agent_server_cancelled', 'the application is ending');
    const request = spec as ManagedRuntimeStart;
    const record = this.runtimeOf(owner);
    // There is no await between this check and the assignment of `record.starting`, so two calls
    // in a row cannot both get past it.
    if (record.starting) {
      if (record.startingConfigurationId === request.configurationId) return await record.starting;
      throw refusal('runtime_configuration_busy', 'managed runtime configuration is changing');
    }
    const cancel = new AbortController();
    record.startingConfigurationId = request.configurationId;
    record.cancelStart = cancel;
    // The detour through a resolved promise delays the work until `record.starting` is set. Called
    // directly, its first part would run while the record still looked idle.
    const flight = Promise.resolve().then(() =>
      this.#prepareRuntime(owner, record, request, cancel.signal, {
        resolveSecret,
        onDispatchedEffect,
        prepareSecrets,
      }),
    );
    record.starting = flight;
    try {
      return await flight;
    } finally {
      // Only the start that still owns these fields clears them, so the fields of a later one are
      // left alone.
      if (record.starting === flight) {
        Object.assign(record, {
          starting: null,
          startingConfigurationId: null,
          startingRegistryGeneration: null,
          cancelStart: null,
        });
      }
    }
  }

  async stop(owner: ManagedRuntimeOwner, onDispatchedEffect: () => void = () => {}): Promise<ManagedRuntimeStatus> {
    const record = this.runtimes.get(keyOf(owner));
    // With nothing running or starting, no effect is reported and the generation stays. An owner
    // without a record gets a status with generation 0.
    if (record && (record.child || record.starting)) {
      onDispatchedEffect();
      await this.#cancelAndStop(record);
    }
    return this.#statusOf(record);
  }

  /** Also drops the tokens that were given out. */
  async forget(owner: ManagedRuntimeOwner): Promise<void> {
    const key = keyOf(owner);
    const record = this.runtimes.get(key);
    if (!record) return;
    record.leases.clear();
    // The record leaves the map before the wait. A start that comes in meanwhile gets a new record
    // and not the one that is being ended.
    this.runtimes.delete(key);
    await this.#cancelAndStop(record);
  }

  async forgetWindow(ownerId: string): Promise<void> {
    // The separator belongs to the prefix, so the window `win` does not match `window\0agents`.
    // For that key and the window `window`, the slice from 7 gives `agents`. The keys are copied
    // first because `forget` deletes from the map.
    const keys = [...this.runtimes.keys()].filter((key) => key.startsWith(`${ownerId}\0`));
    await allOf(keys.map((key) => this.forget({ ownerId, pluginId: key.slice(ownerId.length + 1) })));
  }

  /** For the application's end: nothing starts any more, and nothing is left. */
  async dispose(): Promise<void> {
    // Set before anything is awaited, so no new start slips in while the old records are being
    // stopped.
    this.#closed = true;
    const records = [...this.runtimes.values()];
    this.runtimes.clear();
    await allOf([...records.map((record) => this.#cancelAndStop(record)), ...this.pendingRemovals]);
  }

  async retire(
    { pluginId }: ManagedRuntimeOwner,
    request: unknown,
    onDispatchedEffect: () => void = () => {},
  ): Promise<void> {
    // Anything but a plain object becomes an empty one, which then fails the owner check instead
    // of throwing a type error here.
    const { owner, profileId, instance } = isPlainRecord(request) ? request : {};
    if (!isManagedOpencodeOwner(owner) || !isManagedProfileId(profileId)) {
      throw refusal('runtime_request_invalid', 'managed runtime retire refused');
    }
    const layout = managedOpencodeLayout(this.#ports.root(pluginId), profileId, owner, this.#platform);
    // With `instance` only that one folder goes; without it, the whole scope with every instance
    // in it.
    await this.retireRoot(instance ? layout.instanceRoot : layout.scopeRoot, onDispatchedEffect);
  }

  /** The tree is out of the way when this answers. Its removal goes on, and is finished at the next start if need be. */
  async retireRoot(root: string, onDispatchedEffect: () => void): Promise<void> {
    if (!existsSync(root)) return;
    onDispatchedEffect();
    // The mark comes first: if the process dies before the tree is gone, the recovery at a later
    // start can tell that it was given up. A failed write is ignored, since the move may still
    // succeed.
    await writeFile(path.join(root, STALE_MARK), 'stale\n').catch(() => undefined);
    const aside = staleRecoveryRoot(root);
    // Moving aside is one quick step, while deleting a large tree is not. If the name is taken or
    // the move fails, the tree is deleted where it stands.
    const isAside =
      !existsSync(aside) &&
      (await rename(root, aside).then(
        () => true,
        () => false,
      ));
    const removal = rm(isAside ? aside : root, { recursive: true, force: true }).catch(() => undefined);
    this.pendingRemovals.add(removal);
    void removal.then(() => this.pendingRemovals.delete(removal));
  }

  /** Answers what stands for the directory in a plugin's requests. The plugin never learns where it is. */
  bindLeaseDirectory(owner: ManagedRuntimeOwner, leaseId: string, directory: string): string {
    if (!path.isAbsolute(directory)) throw refusal('runtime_request_invalid', 'a lease directory is absolute');
    // The lookbehind keeps the first character: `/work/a//` becomes `/work/a`, but `/` stays `/`.
    const folder = directory.replace(/(?<=.)[/\\]+$/, '');
    // Runs before known leases are looked up, because a project can gain such a file after it was
    // first bound.
    assertNoRuntimeConfiguration(folder);
    const { leases } = this.runtimeOf(owner);
    // A known lease gets its token back before room is made, so binding it again never pushes out
    // another lease.
    const known = [...leases].find(([, lease]) => lease.leaseId === leaseId);
    if (known) return known[0];
    makeRoom(leases, POLICY.leaseTokens);
    const token = `lease-directory:${randomBytes(24).toString('hex')}`;
    leases.set(token, { leaseId, directory: folder });
    return token;
  }

  /** Answers a token for one terminal that shows one session. */
  present(owner: ManagedRuntimeOwner, request: unknown): string {
    // A missing id becomes the text `undefined`, which the pattern refuses like any other wrong
    // id.
    const sessionId = isPlainRecord(request) ? String(request['sessionId']) : '';
    if (!SESSION_ID.test(sessionId)) throw refusal('runtime_request_invalid', 'a session id is required');
    const record = this.runtimes.get(keyOf(owner));
    // The child alone is not enough: during a start it is already set while the address is still
    // empty.
    if (!record?.child || record.baseUrl === '' || record.executable === '') {
      throw refusal('agent_server_not_running', 'the managed runtime is not running');
    }
    const { presents, executable, baseUrl, password } = record;
    const now = this.#now();
    // Expired tokens go first, so that `makeRoom` drops one that could still be used only when the
    // limit really demands it.
    for (const [token, { expiresAt }] of presents) if (expiresAt <= now) presents.delete(token);
    makeRoom(presents, POLICY.presentTokens);
    // The password goes into the environment and not among the arguments, which process listings
    // show. Freezing keeps a holder of the launch from changing it.
    const launch = Object.freeze({
      command: executable,
      args: Object.freeze(['attach', baseUrl, '--session', sessionId]),
      cwd: path.dirname(executable),
      env: Object.freeze({ OPENCODE_SERVER_PASSWORD: password }),
    });
    const token = `managed-agent-view:${randomUUID()}`;
    presents.set(token, { launch, expiresAt: now + POLICY.presentTtlMs });
    return token;
  }

  /** A token is spent even when it is refused. With an owner, only that owner's tokens are looked at. */
  consumeRunToken(token: string, owner?: ManagedRuntimeOwner): PresentEntry['launch'] | null {
    for (const record of this.runtimes.values()) {
      const entry = record.presents.get(token);
      if (!entry || (owner && record.key !== keyOf(owner))) continue;
      // Deleted before it is judged, so an expired token cannot be tried twice. A token whose
      // `expiresAt` equals the present time is already refused, in line with the clean-up in
      // `present`.
      record.presents.delete(token);
      const isUsable = entry.expiresAt > this.#now() && record.child !== null && record.baseUrl !== '';
      return isUsable ? entry.launch : null;
    }
    return null;
  }

  /**
   * Makes the record on first use, so leases can be bound before any start. `status`, `stop` and
   * `present` read the map directly and create nothing.
   */
  runtimeOf(owner: ManagedRuntimeOwner): Runtime {
    const key = keyOf(owner);
    const record = this.runtimes.get(key) ?? createManagedRuntimeState(key, this.#ports.fetch);
    this.runtimes.set(key, record);
    return record;
  }

  /**
   * Clears the record and then ends the process. It does not cancel a start that is under way;
   * callers from outside go through `#cancelAndStop` for that.
   */
  async stopRuntime(record: Runtime): Promise<void> {
    const { child, listener } = record;
    let failure: unknown;
    if (child && record.baseUrl !== '') {
      // Sessions can only be restored while the runtime still serves. A failure is kept and thrown
      // at the very end, so it cannot prevent the process from being killed.
      await record.sessions.restore().catch((error: unknown) => (failure = error));
    }
    // Another stop may have been faster while the sessions ended.
    if (record.child !== child) return;
    // From here to the kill nothing is awaited. The runtime counts as stopped at once, and when
    // the process then ends, `#endedByItself` finds another child in the record and does nothing.
    record.generation += 1;
    Object.assign(record, {
      child: null,
      listener: null,
      baseUrl: '',
      password: '',
      hidden: new ServiceRedactionSet(),
      configurationId: null,
      registryGeneration: null,
    });
    // These tokens carry the old address and password. The leases stay, so directory tokens remain
    // valid across a restart.
    record.presents.clear();
    if (child) {
      // A function and not a promise, so the kill does not begin until the listener calls for it,
      // or the next line does when there is no listener.
      const end = (): Promise<boolean> => withStopDeadline(child, killAndJoin(child, this.#killTree, this.#platform));
      await (listener ? listener.stop(end) : end());
    } else await listener?.close(true);
    if (failure !== undefined) throw failure;
  }

  async #cancelAndStop(record: Runtime): Promise<void> {
    // The reason given here is what `throwIfAborted` throws, so whoever waits for the start sees
    // this code.
    record.cancelStart?.abort(refusal('agent_server_cancelled', 'the managed runtime was stopped while it started'));
    // The start has to settle first. Stopping earlier could find no child, and the start would
    // then add one that nobody ends. Its error belongs to the caller of `start`, so it is dropped
    // here.
    await record.starting?.catch(() => undefined);
    await this.stopRuntime(record);
  }

  /**
   * The order protects the running process: profile, identity, listener, secrets and recovery all
   * come before the old runtime is stopped, so a refusal in any of them leaves it serving.
   */
  async #prepareRuntime(
    owner: ManagedRuntimeOwner,
    record: Runtime,
    request: ManagedRuntimeStart,
    signal: AbortSignal,
    callbacks: {
      readonly resolveSecret: ResolveRuntimeSecret;
      readonly onDispatchedEffect: () => void;
      readonly prepareSecrets: PrepareRuntimeSecrets | undefined;
    },
  ): Promise<ManagedRuntimeStatus> {
    const { pluginId } = owner;
    const ports = this.#ports;
    const registry = request.owner.scope === 'attempt' ? await ports.registry(owner, request) : null;
    // The registry may change during any wait, so this is asked again after the secrets are
    // resolved and once more after the old runtime has stopped.
    registry?.assertCurrent();
    record.startingRegistryGeneration = registry?.generation ?? null;
    const { environmentNames = [] } = registry ?? {};
    const config = registry
      ? { ...request.config, mcp: mergeRegistryRuntimeServers(request.config['mcp'], registry) }
      : request.config;
    // Only a merged configuration is checked here; without a registry `issue` is null.
    const issue = registry && managedOpencodeConfigIssue(config, environmentNames);
    if (issue) throw refusal('mcp_registry_runtime_config_invalid', issue);

    const descriptor = await ports.nativeProfile(pluginId, config, environmentNames);
    if (!descriptor) throw refusal('native_profile_refused', 'signed native authority unavailable');
    signal.throwIfAborted();
    // Both registry generations are null for owners outside an attempt, and so equal. A match
    // returns before any secret is resolved or any listener reserved.
    const isSame =
      record.child !== null &&
      record.baseUrl !== '' &&
      record.configurationId === request.configurationId &&
      record.registryGeneration === record.startingRegistryGeneration;
    if (isSame) return this.#statusOf(record);

    const identity = await ports.identity();
    // A null identity has no version and already fails the first comparison, so its `executable`
    // is not read.
    if (identity?.version !== MANAGED_OPENCODE_VERSION || !path.isAbsolute(identity.executable)) {
      throw refusal('runtime_missing', 'the managed runtime is not installed');
    }
    signal.throwIfAborted();
    const supervised = { packageId: pluginId, windowId: owner.ownerId };
    // Reserved directly before the `try`, so that every later failure passes the `catch`, which
    // gives it up.
    const listener = ManagedOpencodeListener.reserve(ports.privateListeners, supervised, descriptor);
    try {
      const missing = (name: string): never => {
        throw refusal('secret_missing', `the ${name} credential is unavailable`);
      };
      const { prepareSecrets } = callbacks;
      const prepare = prepareSecrets && (() => prepareSecrets(request));
      const secrets = await managedRuntimeStartSecrets(request, callbacks.resolveSecret, missing, prepare);
      registry?.assertCurrent();
      // Registry values are copied last and win over secrets of the same name. Without a registry
      // nothing is copied.
      Object.assign(secrets, registry?.materializeEnvironment());
      const root = ports.root(pluginId);
      await this.#recover(root);
      signal.throwIfAborted();
      // The last point at which a cancelled start has changed nothing for the running process; the
      // effect is reported just before that process is stopped.
      callbacks.onDispatchedEffect();
      if (record.child) await this.stopRuntime(record);
      registry?.assertCurrent();
      signal.throwIfAborted();
      // Set only after the old runtime is stopped. Earlier, `stopRuntime` would have taken the new
      // listener for the old one and ended it.
      record.listener = listener;
      const { instanceRoot } = managedOpencodeLayout(root, request.profileId, request.owner, this.#platform);
      const whole = { ...request, config };
      return await this.#spawnRuntime(record, identity, whole, secrets, instanceRoot, listener, signal);
    } catch (error) {
      if (record.listener === listener) record.listener = null;
      listener.fail();
      throw error;
    }
  }

  async #spawnRuntime(
    record: Runtime,
    identity: ManagedRuntimeIdentity,
    request: ManagedRuntimeStart,
    secrets: Readonly<Record<string, string>>,
    root: string,
    listener: ManagedOpencodeListener,
    signal: AbortSignal,
  ): Promise<ManagedRuntimeStatus> {
    record.generation += 1;
    const { config, instructions, imageInput } = request;
    const launched = await launchRuntime(
      {
        identity,
        root,
        instructions,
        secrets,
        signal,
        document: (instructionsPath) => managedOpencodeConfigDocument(config, instructionsPath, imageInput),
      },
      { ...this.#ports, platform: this.#platform },
    );
    const { child, password, hidden, log } = launched;
    // Recorded before it is ready, so that a failed or cancelled start can be cleaned up by
    // `stopRuntime`. With the address still empty, the status keeps saying that it is not running.
    Object.assign(record, { child, password, hidden, log, executable: identity.executable });
    try {
      const baseUrl = await launched.ready;
      listener.ready(baseUrl);
      // The address makes the runtime count as serving. It is set together with the two values
      // that later starts are compared with, without a wait in between.
      record.baseUrl = baseUrl;
      record.configurationId = request.configurationId;
      record.registryGeneration = record.startingRegistryGeneration;
    } catch (error) {
      // Ends the process that was launched but never got ready. An error from this is dropped so
      // that the caller learns why the start failed.
      await this.stopRuntime(record).catch(() => undefined);
      throw error;
    }
    // Not awaited, since it lasts as long as the process does.
    void childEnd(child).then(() => this.#endedByItself(record, child));
    return this.#statusOf(record);
  }

  /** It may have left commands behind, and its record must not look like that of a running one. */
  async #endedByItself(record: Runtime, child: SupervisedChild): Promise<void> {
    // After an ordinary stop or a replacement the record no longer holds this child, and there is
    // nothing left to do.
    if (record.child !== child) return;
    await killProcessTree(child, 'SIGKILL');
    await this.stopRuntime(record).catch(() => undefined);
  }

  #recover(root: string): Promise<void> {
    const known = this.#recovered.get(root);
    if (known) return known;
    const recovery = Promise.all([recoverRuntimeRoot(root), sweepManagedRuntimeLegacyKeys(root)]).then(() => undefined);
    // The promise is stored and not its result, so starts that arrive together for one root wait
    // for the same recovery.
    this.#recovered.set(root, recovery);
    return recovery;
  }

  #statusOf(record: Runtime | undefined): ManagedRuntimeStatus {
    // A snapshot, not a view: later changes to the record do not show in it. The loose comparison
    // covers both a missing record and a null child.
    return Object.freeze({
      running: record?.child != null && record.baseUrl !== '',
      generation: record?.generation ?? 0,
      configurationId: record?.configurationId ?? null,
      version: MANAGED_OPENCODE_VERSION,
      log: (record?.log ?? []).slice(-4).join(' · '),
    });
  }
}

function keyOf({ ownerId, pluginId }: ManagedRuntimeOwner): string {
  // The separator keeps pairs apart that would otherwise run together, such as `a` with `bc` and
  // `ab` with `c`. `forgetWindow` takes the key apart again at the same place.
  return `${ownerId}\0${pluginId}`;
}

/** Every one is waited for, and then the first failure is thrown. */
async function allOf(tasks: readonly Promise<unknown>[]): Promise<void> {
  // `find` goes by the order of the list and not by time, and further failures are not reported.
  const failed = (await Promise.allSettled(tasks)).find((outcome) => outcome.status === 'rejected');
  if (failed) throw failed.reason;
}
