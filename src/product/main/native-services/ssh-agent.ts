/** Lets a plugin offer the person's keys to the system's agent. It sees their names, never the files. */
import { createHash, randomBytes } from 'node:crypto';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { SSH_AGENT_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { oneOf, shape, textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { errorCode, nullIfAbsent } from '#core/main/filesystem/file-errors.ts';
import { closeQuietly, openAuthorizedReadFile } from '#core/main/filesystem/reads/authorized-open.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import { codedError } from '#core/main/plugin-host/services/contract.ts';
import { ENTRY_TTL_MS, MAX_ENTRIES, MAX_KEY_BYTES } from './limits.ts';
import { rejected, settled } from './outcomes.ts';
import { executableFor, type RunSshAdd } from './ssh-add.ts';

/**
 * Who calls, and what limits the call. The installation and the digest bind handles to the caller;
 * the hooks let the service ask again, after each wait, whether the call may go on.
 */
export interface SshAgentCall {
  readonly installationId: string;
  readonly packageDigest: string;
  readonly signal: AbortSignal;
  readonly assertCurrent?: (() => void) | undefined;
  /**
   * Without it assertCurrent counts 1 ms as left, so no deadline applies.
   */
  readonly remainingMs?: (() => number) | undefined;
  readonly onDispatchedEffect?: (() => void) | undefined;
}

export interface SshAgentPorts {
  readonly homeDir: string;
  readonly runSshAdd: RunSshAdd;
  readonly now?: () => number;
  readonly platform?: NodeJS.Platform;
}

/**
 * What a handle stands for: whose it is, and the file as lstat saw it. addKey compares these facts
 * with the file it opens.
 */
interface ListedKey {
  readonly installationId: string;
  readonly packageDigest: string;
  readonly path: string;
  readonly displayName: string;
  readonly dev: number;
  readonly ino: number;
  readonly size: number;
  readonly mtimeMs: number;
  readonly expiresAt: number;
}

/** What finishes a stopped add in a terminal, where the person types the pass phrase. */
export interface SshAddContinuation {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
}

/** The other files of that folder are no keys. */
const SAFE_KEY_NAME = /^(?!(?:config|environment|rc)$|known_hosts|authorized_keys)[A-Za-z0-9_][\w.@+-]{0,127}$/;

/**
 * A handle is 24 random bytes, which make exactly 32 base64url characters without padding.
 */
export const isLocationEntryRef = shape({
  type: oneOf('LocationEntryRef'),
  handle: textLike(/^[A-Za-z0-9_-]{32}$/, 32),
});

export class PluginSshAgentHostService {
  readonly #ports: SshAgentPorts;
  readonly #now: () => number;
  readonly #entries = new Map<string, ListedKey>();
  /**
   * Holds one stopped add per installation; a later one replaces it.
   */
  readonly #continuations = new Map<string, { readonly path: string; readonly expiresAt: number }>();
  /**
   * The calls under way, which dispose waits for.
   */
  readonly #running = new Set<Promise<unknown>>();
  readonly #closing = new AbortController();
  #disposal: Promise<void> | undefined;

  constructor(ports: SshAgentPorts) {
    this.#ports = ports;
    this.#now = ports.now ?? Date.now;
  }

  async call(grant: HostServiceGrant, input: unknown, context: SshAgentCall): Promise<HostServiceCallOutcome> {
    // Joins the caller's signal with the service's own, so that dispose stops running calls and a
    // call made after it is refused by the check below.
    const call = { ...context, signal: AbortSignal.any([context.signal, this.#closing.signal]) };
    this.assertCurrent(call);
    const { coordinate, contractDigest, address, credential } = SSH_AGENT_CONTRACT;
    const isOurs =
      grant.catalog === coordinate &&
      grant.contractDigest === contractDigest &&
      grant.address === address &&
      grant.credential === credential;
    if (!isOurs) throw new Error('The resolved host-service grant has no SSH-agent dispatcher');
    const operations: Readonly<Record<string, () => Promise<HostServiceCallOutcome>>> = {
      listKeys: () => this.listKeys(input, call),
      addKey: () => this.addKey(input, call),
    };
    // The own-property test matters: a plain lookup of an id such as "constructor" would find an
    // inherited function.
    const operation = Object.hasOwn(operations, grant.operationId) ? operations[grant.operationId] : undefined;
    if (!operation) throw new Error('The resolved SSH-agent operation is unknown');
    const running = operation();
    this.#running.add(running);
    try {
      return await running;
    } finally {
      this.#running.delete(running);
    }
  }

  /**
   * Throws when the call may not go on. Revocation is checked before time, so a call that is both
   * revoked and late is reported as revoked.
   */
  assertCurrent(call: SshAgentCall, checkDeadline = true): void {
    if (call.signal.aborted) throw codedError('host_service_revoked');
    call.assertCurrent?.();
    if (checkDeadline && (call.remainingMs?.() ?? 1) <= 0) throw codedError('deadline_exceeded');
  }

  /** A new list ends the handles of the installation's last one. */
  async listKeys(input: unknown, call: SshAgentCall): Promise<HostServiceCallOutcome> {
    if (input !== null) throw new TypeError('SSH key listing takes no input');
    // Read once, so that all handles of one listing expire together.
    const now = this.#now();
    // Also drops expired handles of other installations. This comes before the folder is read, so
    // the old handles end even when the listing then fails.
    for (const [handle, { installationId, expiresAt }] of this.#entries) {
      if (installationId === call.installationId || expiresAt <= now) this.#entries.delete(handle);
    }
    const folder = path.join(this.#ports.homeDir, '.ssh');
    const names = await this.#namesIn(folder, call);
    // An array holds the names; anything else is already the finished answer.
    if (!Array.isArray(names)) return names;

    this.assertCurrent(call);
    const lines: string[] = [];
    const entries = [];
    // Sorted, so that neither the digest nor the cut at MAX_ENTRIES depends on the order in which
    // the folder is read.
    for (const displayName of names.toSorted()) {
      if (entries.length >= MAX_ENTRIES) break;
      // The pattern allows dots, so "id_rsa.pub" passes it and needs the second test. "config" is
      // refused but "config_work" passes, while "known_hosts.old" is refused by its beginning.
      if (!SAFE_KEY_NAME.test(displayName) || displayName.endsWith('.pub')) continue;
      const file = path.join(folder, displayName);
      const status = await lstat(file).catch(() => null);
      this.assertCurrent(call);
      // lstat does not follow links, so a symbolic link is no file here. A file with a second hard
      // link or another owner is skipped, as is one whose status can't be read.
      if (!status?.isFile() || status.nlink !== 1 || !isOwn(status)) continue;
      const { dev, ino, size, mtimeMs } = status;
      if (size === 0 || size > MAX_KEY_BYTES) continue;
      const handle = randomBytes(24).toString('base64url');
      const { installationId, packageDigest } = call;
      const expiresAt = now + ENTRY_TTL_MS;
      const identity = { dev, ino, size, mtimeMs };
      // The path stays in this map; the plugin gets just the handle and the name.
      this.#entries.set(handle, { installationId, packageDigest, path: file, displayName, ...identity, expiresAt });
      entries.push({ entryRef: { type: 'LocationEntryRef', handle }, displayName, encrypted: 'unknown' });
      lines.push([displayName, dev, ino, size, mtimeMs].join(':'));
    }
    // Covers the files' facts but not the random handles, so two listings that find the same
    // unchanged keys give the same revision.
    const digest = createHash('sha256')
      .update(`ssh-location-page@1:${lines.join('\n')}`)
      .digest('hex');
    return settled(`sha256:${digest}`, { entries });
  }

  async addKey(input: unknown, call: SshAgentCall): Promise<HostServiceCallOutcome> {
    if (!isLocationEntryRef(input)) throw new TypeError('SSH add-key requires a LocationEntryRef');
    const entry = this.#entries.get(input.handle);
    // Taken out before any check, so a handle serves one attempt. After a refusal or a failed add
    // the plugin must list again.
    this.#entries.delete(input.handle);
    // An unknown handle fails the first comparison. The expiry is strict: at expiresAt itself the
    // entry is already stale.
    const isUsable =
      entry?.installationId === call.installationId &&
      entry.packageDigest === call.packageDigest &&
      entry.expiresAt > this.#now();
    if (!isUsable) return rejected('location_entry_stale');
    try {
      const opened = await openAuthorizedReadFile(entry.path, (candidate) => {
        if (candidate !== entry.path) throw new Error('SSH key path changed');
        return candidate;
      });
      try {
        // These facts come from the opened file, not from a new look at the path. A key replaced
        // or rewritten since the listing differs in at least one of them and is stale.
        const { dev, ino, size, mtimeMs } = opened.stat;
        const isListed = dev === entry.dev && ino === entry.ino && size === entry.size && mtimeMs === entry.mtimeMs;
        if (!isListed) return rejected('location_entry_stale');
        this.assertCurrent(call);
        // The tool reads the very handle that was just compared, so it must stay open until the
        // tool has ended; the finally block closes it after that.
        const answer = await this.#ports.runSshAdd(opened.handle, entry.displayName, call);
        // The deadline is left out here: the tool has answered and the agent may hold the key, so
        // a late success is still told as one. A revoked call is refused all the same.
        this.assertCurrent(call, false);
        if (answer.outcome === 'rejected' && answer.code === 'interaction_required') {
          const expiresAt = this.#now() + ENTRY_TTL_MS;
          // Kept for takeContinuation, with a fresh lifetime, because the listed entry is already
          // gone.
          this.#continuations.set(call.installationId, { path: entry.path, expiresAt });
        }
        return answer;
      } finally {
        await closeQuietly(opened.handle);
      }
    } catch (error) {
      const code = errorCode(error);
      // Checked first, since an abort can surface as some other error. Errors besides revocation
      // and deadline share one code, and their messages, which may hold the path, are not passed
      // on.
      if (call.signal.aborted || code === 'host_service_revoked') return rejected('host_service_revoked');
      return rejected(code === 'deadline_exceeded' ? code : 'location_entry_unavailable');
    }
  }

  /** What the person is told of the key that a ref stands for; nothing for one that serves no more. */
  displayNameOf(input: unknown): string | undefined {
    // Just looks: the handle stays usable for addKey.
    return isLocationEntryRef(input) ? this.#entries.get(input.handle)?.displayName : undefined;
  }

  /** Serves once. */
  takeContinuation(installationId: string): SshAddContinuation | null {
    const continuation = this.#continuations.get(installationId);
    // Removed before the expiry is checked, so an expired one does not stay behind.
    this.#continuations.delete(installationId);
    if (!continuation || continuation.expiresAt <= this.#now()) return null;
    const { homeDir, platform = process.platform } = this.#ports;
    const args = [...(platform === 'darwin' ? ['--apple-use-keychain'] : []), continuation.path];
    return Object.freeze({ command: executableFor(platform), args: Object.freeze(args), cwd: homeDir });
  }

  dispose(): Promise<void> {
    // The first call starts the work and later ones get the same promise. The abort comes before
    // the wait, so that running calls can end early; allSettled lets the disposal finish even when
    // some of them fail.
    this.#disposal ??= (async () => {
      this.#closing.abort();
      this.#entries.clear();
      this.#continuations.clear();
      await Promise.allSettled(this.#running);
    })();
    return this.#disposal;
  }

  /** The folder's names, or the answer that there are none to read. */
  async #namesIn(folder: string, call: SshAgentCall): Promise<string[] | HostServiceCallOutcome> {
    // A missing folder is a success with no entries, not a refusal. A link or a plain file in its
    // place gives the same answer.
    const none = settled('ssh-keys:absent', { entries: [] });
    try {
      const status = await lstat(folder).catch(nullIfAbsent);
      this.assertCurrent(call);
      if (!status?.isDirectory()) return none;
      return isOwn(status) ? await readdir(folder) : rejected('ssh_location_not_owned');
    } catch {
      return rejected('ssh_location_unavailable');
    }
  }
}

/**
 * Where the platform has no user ids, as on Windows, every file counts as own.
 */
function isOwn({ uid }: { readonly uid: number }): boolean {
  const own = process.getuid?.();
  return own === undefined || uid === own;
}
