/*
 * Exchanges a configuration file with its staged replacement through a short-lived helper process,
 * and can reverse that. Publish and restore follow the same path: check that the volume is proven,
 * compare both files with the recorded identities, run the helper, then read both files back. The
 * slot beside the target holds the staged file before the step and the displaced one after it.
 * Proven volumes are remembered for the whole module, so several publishers share them. Cleanup
 * may run at any stage of a change, but tidy must wait until it is settled, since it also deletes
 * the old file that a rollback needs.
 */
import { lstatSync } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, realpath, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../../filesystem/durable/limits.ts';
import { makePrivateDirectory } from '../../recovery/private-directory.ts';
import { capturePluginConfigRecoveryImage, matchesPluginConfigRecoveryImageIdentity } from '../capture.ts';
import { ABSENT, imageIdentity, type PluginConfigImageIdentity, samePluginConfigRecoveryIdentity } from '../images.ts';
import type {
  PluginConfigNativeEffectReceipt,
  PluginConfigRecoveryIntentReceipt,
  PluginConfigRecoveryRecord,
} from '../receipts.ts';
import { mintPluginConfigSlotRevision, pluginConfigNativeSlotPath, PROBE_NAMES } from '../staged-file.ts';
import {
  collectHelperResponse,
  isConfigFilePublisherPlatform,
  resolveConfigFilePublisherExecutable,
  type SpawnConfigFilePublisher,
  spawnConfigFilePublisher,
  verifiedHelperDigest,
} from './helper-process.ts';
import {
  type ConfigFileOperation,
  type ConfigFilePublisherRequest,
  type ConfigFilePublisherResponse,
  decodeConfigFilePublisherResponse,
  encodeConfigFilePublisherRequest,
} from './wire-answers.ts';

const DEFAULT_TIMEOUT_MS = 10_000;
const ABANDONED_MS = 60_000;

export interface ConfigFilePublisherOptions {
  readonly executable: string;
  /** SHA-256 in hexadecimal digits, as the build knew it. */
  readonly expectedDigest: string;
  /** Where each run gets an empty working directory. */
  readonly privateRoot: string;
  readonly platform?: string;
  readonly spawnProcess?: SpawnConfigFilePublisher;
  readonly timeoutMs?: number;
}

/**
 * With 'not-applied' the caller may take the target as unchanged. With 'unknown' the step may have
 * happened, so target and slot both have to be looked at before anything else is done.
 */
export type ConfigFilePublication =
  | { readonly ok: true; readonly effect: PluginConfigNativeEffectReceipt }
  | {
      readonly ok: false;
      readonly certainty: 'not-applied' | 'unknown';
      readonly code: 'unsupported' | 'stale' | 'io' | 'recovery_required';
    };

export interface ConfigFileRestoration {
  readonly record: PluginConfigRecoveryRecord;
  readonly effect: PluginConfigNativeEffectReceipt;
}

/**
 * The first operation of each pair publishes, and the second undoes it.
 */
const OPERATIONS: Record<PluginConfigRecoveryRecord['primitive'], readonly [ConfigFileOperation, ConfigFileOperation]> =
  {
    exchange: ['exchange', 'restore-exchange'],
    'displace-no-replace': ['displace', 'restore-displace'],
    'create-no-replace': ['create', 'restore-create'],
  };

/** Device numbers on which the exchange has worked, with the publisher's digest and the process. */
const provenVolumes = new Set<string>();

const notApplied = (code: 'unsupported' | 'stale' | 'io'): ConfigFilePublication => ({
  ok: false,
  certainty: 'not-applied',
  code,
});
const UNKNOWN: ConfigFilePublication = { ok: false, certainty: 'unknown', code: 'recovery_required' };

/**
 * Turns the refusal of an unsuitable directory into false, so that invoke can answer null.
 */
export function ensurePrivateRoot(directory: string): boolean {
  try {
    makePrivateDirectory(directory, 'config-file publisher directory is unsafe');
    return true;
  } catch {
    return false;
  }
}

/**
 * Puts a staged file in its target's place in one step, and keeps the old one in the slot until the change is settled.
 * Nothing is published on a volume where that step hasn't been tried.
 */
export class PluginConfigFilePublisher {
  readonly #options: ConfigFilePublisherOptions;
  readonly #platform: string;

  constructor(options: ConfigFilePublisherOptions) {
    this.#options = options;
    this.#platform = options.platform ?? process.platform;
  }

  async publish(
    record: PluginConfigRecoveryRecord,
    intent: PluginConfigRecoveryIntentReceipt,
    onDispatchedEffect?: () => void,
  ): Promise<ConfigFilePublication> {
    const { targetPath, primitive } = record;
    const slot = pluginConfigNativeSlotPath(targetPath, record.slot);
    // Comes before any comparison, because the probe may itself run the helper and take time in
    // which the files change.
    if (!slot || !(await this.availableOn(targetPath))) return notApplied('unsupported');
    const [before, staged] = [imageIdentity(record.before), imageIdentity(record.staged)];
    // The target must still be what was recorded, and the slot must still hold what was staged. An
    // identity that can't be derived counts as stale too.
    if (!before || !staged || !(await holds(targetPath, before)) || !(await holds(slot, staged))) {
      return notApplied('stale');
    }
    // The last point at which the caller can stop the change: if this throws, the helper isn't
    // started and publish rejects.
    onDispatchedEffect?.();
    const response = await this.invoke({ operation: OPERATIONS[primitive][0], target: targetPath, slot }, targetPath);
    // Null covers a helper that never started as well as one that was killed halfway, so the
    // outcome stays open.
    if (!response) return UNKNOWN;
    if (response.status === 'stale' || response.status === 'unsupported') return notApplied(response.status);
    if (response.status !== 'ok') return response.uncertain ? UNKNOWN : notApplied('io');
    // An 'ok' from the helper isn't enough; the effect records what is found on disk. After a
    // creation the displaced side is the absent state, which is an identity and not null.
    const [target, displaced] = [await identityAt(targetPath), await identityAt(slot)];
    if (!target || !displaced) return UNKNOWN;
    // A file written between the check and the exchange now lies in the slot and differs from
    // expectedBefore. The answer is then unknown, and that file stays where it is.
    const isWhole =
      samePluginConfigRecoveryIdentity(target, intent.staged) &&
      samePluginConfigRecoveryIdentity(displaced, intent.expectedBefore);
    if (!isWhole) return UNKNOWN;
    const { installationId, mutationRevision, targetId } = intent;
    const effect = freezeTree({
      schemaVersion: 2,
      installationId,
      mutationRevision,
      targetId,
      primitive: intent.primitive,
      slot: intent.slot,
      actualTarget: target,
      actualDisplaced: displaced,
    } as const);
    return { ok: true, effect };
  }

  /** Gives the target what the slot holds, which is what the effect displaced. */
  async restore({ record, effect }: ConfigFileRestoration): Promise<'restored' | 'stale' | 'unavailable'> {
    const { targetPath, primitive } = record;
    const slot = pluginConfigNativeSlotPath(targetPath, record.slot);
    if (!slot || !(await this.availableOn(targetPath))) return 'unavailable';
    const { actualTarget, actualDisplaced } = effect;
    // If either file has changed since the publication, the undo would overwrite a later edit or
    // bring back the wrong content.
    if (!(await holds(targetPath, actualTarget)) || !(await holds(slot, actualDisplaced))) return 'stale';
    const response = await this.invoke({ operation: OPERATIONS[primitive][1], target: targetPath, slot }, targetPath);
    if (!response || response.status === 'unsupported' || response.status === 'io') return 'unavailable';
    if (response.status !== 'ok') return 'stale';
    // The two have traded places again. Undoing a creation, for example, leaves the target absent
    // and the staged file in the slot.
    const isBack = (await holds(targetPath, actualDisplaced)) && (await holds(slot, actualTarget));
    return isBack ? 'restored' : 'stale';
  }

  async rollback(
    record: PluginConfigRecoveryRecord,
    effect: PluginConfigNativeEffectReceipt,
  ): Promise<'rolled-back' | 'recovery-required'> {
    return (await this.restore({ record, effect })) === 'restored' ? 'rolled-back' : 'recovery-required';
  }

  /** Removes the working directories that dead processes have left. A run takes seconds. */
  async sweep(): Promise<void> {
    const { privateRoot } = this.#options;
    for (const name of await readdir(privateRoot).catch(() => [])) {
      const directory = path.join(privateRoot, name);
      const status = lstatSync(directory, { throwIfNoEntry: false });
      // A directory last changed 61 seconds ago goes, one of 59 seconds stays. As rmdir takes only
      // empty directories, one with something in it is kept.
      if (status && Date.now() - status.mtimeMs > ABANDONED_MS) await rmdir(directory).catch(() => {});
    }
  }

  /** The live proof that must stand before a change is shown to the person. */
  probe(targetPath: string, announce?: (directory: string) => void): Promise<boolean> {
    return this.availableOn(targetPath, announce);
  }

  /** Removes the staged file, and never what a change displaced. */
  async cleanup(record: PluginConfigRecoveryRecord): Promise<void> {
    // Once an exchange is done the slot holds the old file, which doesn't match the staged
    // identity, so this leaves it alone.
    await removeSlot(record, [imageIdentity(record.staged)]);
  }

  /** After a change is settled: removes what lies in the slot if it is one of the two files that were recorded. */
  async tidy(record: PluginConfigRecoveryRecord): Promise<void> {
    await removeSlot(record, [imageIdentity(record.staged), imageIdentity(record.before)]);
  }

  /** `announce` hears of the folder in which a new volume is tried out, so that it goes even if this process dies. */
  async availableOn(target: string, announce?: (directory: string) => void): Promise<boolean> {
    if (!isConfigFilePublisherPlatform(this.#platform) || !path.isAbsolute(target)) return false;
    // Asked before the remembered volumes, so a script that was altered later is refused even
    // where the exchange once worked.
    if (!(await this.#isGenuine())) return false;
    const key = this.#volumeKey(target);
    if (key === null) return false;
    if (provenVolumes.has(key)) return true;
    const works = await this.probeVolume(path.dirname(target), target, announce);
    // Only success is remembered. A volume that failed is tried again at the next call.
    if (works) provenVolumes.add(key);
    else provenVolumes.delete(key);
    return works;
  }

  /**
   * Tries out a creation and an exchange in a new folder beside the target, where the real step
   * would take place. The first file moves to the target name and leaves its slot empty; then the
   * second trades places with it.
   */
  async probeVolume(
    directory: string,
    targetForInvalidation: string,
    announce: (directory: string) => void = () => {},
  ): Promise<boolean> {
    const probe = path.join(directory, `.vorn-config-probe-${mintPluginConfigSlotRevision()}`);
    try {
      // Announced before it exists, so a crash right after mkdir can't leave a folder that nobody
      // has heard of.
      announce(probe);
      await mkdir(probe, { mode: PRIVATE_DIRECTORY_MODE });
    } catch {
      return false;
    }
    const [first, second, target] = PROBE_NAMES.map((name) => path.join(probe, name)) as [string, string, string];
    // Identities of the files written here. They decide both whether the exchange gave back the
    // right files and what may be deleted afterwards.
    const known: PluginConfigImageIdentity[] = [];
    const isKnown = (found: PluginConfigImageIdentity): boolean =>
      known.some((identity) => samePluginConfigRecoveryIdentity(identity, found));
    try {
      for (const file of [first, second]) {
        const identity = await this.#writeProbe(file);
        if (!identity) return false;
        known.push(identity);
      }
      const created = await this.invoke({ operation: 'create', target, slot: first }, targetForInvalidation);
      if (created?.status !== 'ok' || created.slot.state !== 'absent') return false;
      const exchanged = await this.invoke({ operation: 'exchange', target, slot: second }, targetForInvalidation);
      return exchanged?.status === 'ok' && isKnown(exchanged.target) && isKnown(exchanged.slot);
    } catch {
      return false;
    } finally {
      // Looks at all three names, as a failure can leave the files under any of them. A file that
      // isn't one of ours stays, and rmdir then leaves the folder as well.
      for (const file of [first, second, target]) {
        const found = await identityAt(file);
        if (found?.state === 'present' && isKnown(found)) await rm(file, { force: true }).catch(() => {});
      }
      await rmdir(probe).catch(() => {});
    }
  }

  /** Null when nobody knows what happened. */
  async invoke(
    { operation, target, slot }: ConfigFilePublisherRequest,
    targetForInvalidation?: string,
  ): Promise<ConfigFilePublisherResponse | null> {
    const { executable, privateRoot, spawnProcess = spawnConfigFilePublisher, timeoutMs } = this.#options;
    // The digest is computed anew for each run, since the script may have changed after
    // availableOn looked at it.
    if (!(await this.#isGenuine()) || !ensurePrivateRoot(privateRoot)) return null;
    // Both names are joined to one resolved directory below, so a slot from elsewhere would
    // silently become another file.
    if (slot !== undefined && path.dirname(slot) !== path.dirname(target)) return null;
    const directory = await realpath(path.dirname(target)).catch(() => null);
    if (directory === null) return null;
    // Links in the directory's path are resolved, but the file name is kept as it is, so a target
    // that is itself a link isn't followed here.
    const inDirectory = (file: string): string => path.join(directory, path.basename(file));
    const cwd = await mkdtemp(path.join(privateRoot, 'publisher-'));
    try {
      const request = encodeConfigFilePublisherRequest({
        operation,
        target: inDirectory(target),
        ...(slot === undefined ? {} : { slot: inDirectory(slot) }),
      });
      // The empty environment keeps variables such as NODE_OPTIONS from changing how the runtime
      // starts.
      const child = spawnProcess(executable, {
        cwd,
        env: {},
        shell: false,
        detached: false,
        windowsHide: true,
        stdio: ['pipe', 'pipe', 'pipe'],
      });
      const output = await collectHelperResponse(child, request, timeoutMs ?? DEFAULT_TIMEOUT_MS);
      const response = decodeConfigFilePublisherResponse(output);
      // The helper's own word outweighs the earlier proof: the volume is forgotten and probed
      // again before the next change.
      if (response?.status === 'unsupported' && targetForInvalidation !== undefined) {
        const key = this.#volumeKey(targetForInvalidation);
        if (key !== null) provenVolumes.delete(key);
      }
      return response;
    } catch {
      return null;
    } finally {
      await rm(cwd, { recursive: true, force: true }).catch(() => {});
    }
  }

  async #isGenuine(): Promise<boolean> {
    const { executable, expectedDigest } = this.#options;
    // The pattern refuses an empty or shortened digest before the file is read. A script that
    // fails verification yields null, which equals no digest.
    return (
      /^[0-9a-f]{64}$/.test(expectedDigest) &&
      (await verifiedHelperDigest(executable, this.#platform)) === expectedDigest
    );
  }

  /**
   * The device number stands for the volume, and with the digest in the key another build of the
   * helper has to prove it again. Null when the folder can't be examined.
   */
  #volumeKey(target: string): string | null {
    try {
      const { dev } = lstatSync(path.dirname(target), { bigint: true });
      return [process.pid, this.#options.expectedDigest, dev].join('\0');
    } catch {
      return null;
    }
  }

  async #writeProbe(file: string): Promise<PluginConfigImageIdentity | null> {
    // The flag 'wx' fails on a name that is taken, so nothing is overwritten. Each file holds its
    // own name as content.
    const handle = await open(file, 'wx', 0o600);
    try {
      await handle.writeFile(path.basename(file));
      await handle.sync();
    } finally {
      await handle.close();
    }
    return identityAt(file);
  }
}

const holds = matchesPluginConfigRecoveryImageIdentity;

/**
 * Null means that the file couldn't be captured. A missing file that was captured as such gives
 * the absent identity, and callers treat the two differently.
 */
async function identityAt(file: string): Promise<PluginConfigImageIdentity | null> {
  const capture = await capturePluginConfigRecoveryImage(file);
  return capture.ok ? imageIdentity(capture.image) : null;
}

async function removeSlot(
  record: PluginConfigRecoveryRecord,
  ours: readonly (PluginConfigImageIdentity | null)[],
): Promise<void> {
  const slot = pluginConfigNativeSlotPath(record.targetPath, record.slot);
  const found = slot && (await identityAt(slot));
  // An empty slot ends it here, so an absent identity among ours, as in a removal, never leads to
  // a deletion.
  if (!found || found.state === ABSENT.state) return;
  if (ours.some((identity) => identity && samePluginConfigRecoveryIdentity(identity, found))) {
    await rm(slot, { force: true }).catch(() => {});
  }
}

/** Put in by the build. */
declare const CONFIG_FILE_PUBLISHER_DIGEST: string | undefined;

/** None on a platform without the system call, and in sources that run without a build. */
export function defaultConfigFilePublisher(
  userDataDirectory: string,
  built: string,
  expectedDigest = typeof CONFIG_FILE_PUBLISHER_DIGEST === 'undefined' ? null : CONFIG_FILE_PUBLISHER_DIGEST,
): PluginConfigFilePublisher | null {
  const executable = resolveConfigFilePublisherExecutable(built);
  // Without a digest there is nothing to compare the script with, so no publisher is made and the
  // caller has to cope with null.
  if (!executable || !expectedDigest) return null;
  const privateRoot = path.join(userDataDirectory, 'plugin-config-native');
  return new PluginConfigFilePublisher({ executable, expectedDigest, privateRoot });
}
