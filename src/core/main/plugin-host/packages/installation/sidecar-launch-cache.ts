/** A sidecar starts from a private copy of its script, pinned by identity and digest, and not once it keeps crashing. */
import { hash, randomUUID } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, lstatSync, mkdirSync, openSync, readFileSync } from 'node:fs';
import { link, open, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pluginSidecarRestartDelayMs } from '#contracts/plugin-api/packages/artifacts/sidecar-entries.ts';
import { pluginSidecarQuarantine } from '#contracts/plugin-api/sidecars/quarantine.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { SAFE_READ_FLAGS } from '../../../filesystem/reads/authorized-open.ts';
import type { SidecarLaunchLease } from '../../../language-services/plugins/contract.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { openedArtifactDigest } from '../admission/builtins/inventory-files.ts';
import type { FileIdentity } from '../admission/cache/contract.ts';
import { isRunnableLauncher } from '../admission/cache/protection/native-launcher.ts';
import { identityOf, isSameIdentity } from '../admission/cache/reads/entries.ts';
import { statusIfPresent } from '../admission/cache/reads/file-steps.ts';

/**
 * The code is for callers to tell a changed script from a quarantined sidecar; the message is for
 * people.
 */
export class PluginSidecarLaunchError extends Error {
  override readonly name = 'PluginSidecarLaunchError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export interface SidecarLaunchCachePorts {
  readonly cacheDir: string;
  readonly now?: () => number;
  readonly pause?: (ms: number) => Promise<unknown>;
  /** On Windows the native launcher publishes the copy. */
  readonly windows?: { launcher(): string; readonly executeProcess: ExecuteProcess };
}

/**
 * What a script and its folder were when the lease was given. The identities reveal a replacement
 * that has the same bytes.
 */
interface Pin extends Pick<SidecarLaunchLease, 'scriptPath' | 'digest'> {
  readonly size: number;
  readonly root: FileIdentity;
  readonly file: FileIdentity;
}

const NATIVE_PUBLISH_MS = 3000;
/** While another instance publishes a script, it has two links for a moment. */
const PUBLICATION_SETTLE_MS = 100;

/** A folder that only this user can enter, or a file under one name that nobody may write. */
export function privateEntry(status: BigIntStats, isDirectory: boolean): boolean {
  // A second link would be another name through which the same file can be reached, so exactly one
  // is allowed.
  if (isDirectory ? !status.isDirectory() : !status.isFile() || status.nlink !== 1n) return false;
  // Windows has no user id here, and its mode bits don't describe who has access.
  if (process.platform === 'win32') return true;
  // A file may not be writable even for its owner: 0o600 & 0o222 leaves 0o200 and fails, 0o400
  // leaves 0. A folder of mode 0o700 has none of the bits in 0o077.
  return Number(status.uid) === process.getuid?.() && (status.mode & (isDirectory ? 0o077n : 0o222n)) === 0n;
}

export function inspectSidecarCacheRoot(root: string): FileIdentity {
  // The mode applies only to a new folder. One that exists with wider permissions is refused
  // below, not corrected.
  if (!statusIfPresent(root)) mkdirSync(root, { recursive: true, mode: 0o700 });
  // Doesn't follow a symbolic link, so a link in place of the folder is refused as well.
  const status = lstatSync(root, { bigint: true });
  if (!privateEntry(status, true)) throw new Error('package_cache_untrusted: cache root is not private');
  return identityOf(status);
}

/** Null unless the path is a private file with exactly these bytes, before and after they are read. */
export function inspectSidecarScript(path: string, size: number, digest: string): FileIdentity | null {
  let descriptor: number | undefined;
  try {
    // This first look is the reference to which the later ones are compared.
    const named = lstatSync(path, { bigint: true });
    const isIt = (status: BigIntStats): boolean =>
      privateEntry(status, false) && status.size === BigInt(size) && isSameIdentity(status, named);
    if (!isIt(named)) return null;
    descriptor = openSync(path, SAFE_READ_FLAGS);
    // The name may have come to mean another file between the look and the opening.
    if (!isIt(fstatSync(descriptor, { bigint: true }))) return null;
    const bytes = readFileSync(descriptor);
    // Looks at both the open file and the name again, so a change during the read doesn't go
    // unnoticed.
    const stands = isIt(fstatSync(descriptor, { bigint: true })) && isIt(lstatSync(path, { bigint: true }));
    return stands && bytes.length === size && hash('sha256', bytes) === digest ? identityOf(named) : null;
  } catch {
    // A missing file ends here too; to the caller it is the same as a wrong one.
    return null;
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

export async function publishWindowsSidecarCacheEntry(
  temporary: string,
  target: string,
  digest: string,
  launcher: string,
  executeProcess: ExecuteProcess,
): Promise<void> {
  if (!isRunnableLauncher(launcher)) throw new Error('package_cache_untrusted: native publisher unavailable');
  const { code } = await executeProcess(
    launcher,
    ['--publish-cache-source', temporary, '--publish-cache-target', target, '--publish-cache-digest', digest],
    { timeoutMs: NATIVE_PUBLISH_MS, stdio: 'ignore', requirePhysicalClose: true, nativeExecutable: true },
  );
  // 2: it was there already.
  if (code !== 0 && code !== 2) throw new Error('package_cache_untrusted: native publisher refused');
}

export class PluginSidecarLaunchCache {
  readonly #ports: SidecarLaunchCachePorts;
  readonly #exits = new Map<string, readonly number[]>();
  readonly #quarantined = new Set<string>();
  /**
   * Keyed by the lease object itself, so a copy with equal fields has no pin. An entry goes away
   * with its lease.
   */
  readonly #pins = new WeakMap<SidecarLaunchLease, Pin>();

  constructor(ports: SidecarLaunchCachePorts) {
    this.#ports = ports;
  }

  /** `bytes` are the verified bytes of the package's file `entry`. A sidecar that has crashed of late waits first. */
  async prepare(pluginId: string, sidecarId: string, entry: string, bytes: Buffer): Promise<SidecarLaunchLease> {
    // Asked again before the lease is given, because a quarantine may begin during the waits in
    // between.
    this.#assertAllowed(pluginId, sidecarId);
    const { cacheDir, pause: wait = pause } = this.#ports;
    // Counts from the noted exits and the present time, so time that has already passed since a
    // crash shortens the wait.
    const delay = pluginSidecarRestartDelayMs(this.#exits.get(`${pluginId}/${sidecarId}`), this.#now());
    if (delay > 0) await wait(delay);
    // The digest becomes the file's name, so plugins with the same script and ending share one
    // copy.
    const digest = await openedArtifactDigest(bytes);
    // The ending tells the runtime which kind of module it is.
    const scriptPath = join(cacheDir, digest + extname(entry));
    const root = inspectSidecarCacheRoot(cacheDir);
    const inspect = (): FileIdentity | null => inspectSidecarScript(scriptPath, bytes.length, digest);
    let file = inspect();
    // The first attempt publishes without removing anything, and an existing file stays. If the
    // path still fails the inspection after the settling time, the second attempt removes it and
    // publishes again. This gives another instance's half-finished publication the chance to
    // become valid.
    for (let attempt = 0; !file && attempt < 2; attempt += 1) {
      if (attempt > 0) await rm(scriptPath, { force: true });
      await this.#publish(scriptPath, bytes, digest);
      // Uses the real timer and not the port's pause, since it waits for the file system.
      file = inspect() ?? (await pause(PUBLICATION_SETTLE_MS).then(inspect));
    }
    if (!file) throw new Error('package_cache_untrusted: cached script is not the admitted one');
    this.#assertAllowed(pluginId, sidecarId);
    const lease = Object.freeze({ pluginId, sidecarId, scriptPath, digest });
    // Keeps the identities out of the lease, where the caller would see them.
    this.#pins.set(lease, { scriptPath, digest, size: bytes.length, root, file });
    return lease;
  }

  /** For the last moment before a start, and the first after it. */
  recheck(lease: SidecarLaunchLease): void {
    const { pluginId, sidecarId } = lease;
    // Whatever keeps the check from succeeding counts as a change, be it a read error or a lease
    // that this cache didn't give.
    if (this.#holds(lease)) return;
    this.#quarantined.add(`${pluginId}/${sidecarId}`);
    const message = `${sidecarId} no longer matches the digest it was admitted under`;
    throw new PluginSidecarLaunchError('sidecar_digest_changed', message);
  }

  /** Only for an exit that nobody asked for. Answers whether it has quarantined the sidecar. */
  noteUnexpectedExit(pluginId: string, sidecarId: string): boolean {
    const key = `${pluginId}/${sidecarId}`;
    const now = this.#now();
    // The new exit is added first, and the list that comes back replaces the old one.
    const { exits, quarantined } = pluginSidecarQuarantine([...(this.#exits.get(key) ?? []), now], now);
    this.#exits.set(key, exits);
    // Only adds. A later exit that doesn't quarantine lifts nothing; that takes forget.
    if (quarantined) this.#quarantined.add(key);
    return quarantined;
  }

  isQuarantined(pluginId: string, sidecarId: string): boolean {
    return this.#quarantined.has(`${pluginId}/${sidecarId}`);
  }

  forget(pluginId: string): void {
    // A Map and a Set both have keys and delete, and both allow deleting while they are walked.
    for (const known of [this.#exits, this.#quarantined]) {
      // The slash belongs to the test: without it, forgetting "a" would also clear "ab/server".
      for (const key of known.keys()) if (key.startsWith(`${pluginId}/`)) known.delete(key);
    }
  }

  #now(): number {
    return this.#ports.now?.() ?? Date.now();
  }

  #assertAllowed(pluginId: string, sidecarId: string): void {
    if (!this.isQuarantined(pluginId, sidecarId)) return;
    const message = `${sidecarId} is quarantined until the plugin is switched off and on`;
    throw new PluginSidecarLaunchError('sidecar_quarantined', message);
  }

  #holds(lease: SidecarLaunchLease): boolean {
    const pin = this.#pins.get(lease);
    // Compares with the pin before the disk is touched.
    if (!pin || pin.scriptPath !== lease.scriptPath || pin.digest !== lease.digest) return false;
    try {
      const file = inspectSidecarScript(pin.scriptPath, pin.size, pin.digest);
      const root = inspectSidecarCacheRoot(this.#ports.cacheDir);
      return file !== null && isSameIdentity(file, pin.file) && isSameIdentity(root, pin.root);
    } catch {
      return false;
    }
  }

  /** Never replaces what is there: another instance may have pinned it. */
  async #publish(target: string, bytes: Buffer, digest: string): Promise<void> {
    const { cacheDir, windows } = this.#ports;
    // Lies in the same folder because a hard link can't cross file systems. The random name keeps
    // parallel publications apart.
    const temporary = join(cacheDir, `.${randomUUID()}.tmp`);
    try {
      // The block closes the file before it is published. It is synced first, so that its bytes
      // are written out before the final name exists.
      {
        // Read-only from the start; the handle that created it can still write.
        await using file = await open(temporary, 'wx', 0o400);
        await file.writeFile(bytes);
        await file.sync();
      }
      // A link fails if the target exists, where a rename would replace it.
      if (process.platform !== 'win32') await link(temporary, target);
      else if (!windows) throw new Error('package_cache_untrusted: native publisher unavailable');
      else await publishWindowsSidecarCacheEntry(temporary, target, digest, windows.launcher(), windows.executeProcess);
    } catch (error) {
      // Somebody else was first. Whether that file is the right one is for the caller's inspection
      // to tell.
      if (errorCode(error) !== 'EEXIST') throw error;
    } finally {
      // Also removes the second link. Until then the published file has two names and fails the
      // inspection.
      await rm(temporary, { force: true });
    }
  }
}
