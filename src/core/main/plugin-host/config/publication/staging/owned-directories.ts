/*
 * Stages targets that are whole directories, file by file, and keeps the ledger of the host's own
 * files in step with the disk. A publication is first expanded into entries: files to write, and
 * files the ledger knows but the publication no longer names. Each entry is then compared with
 * disk and ledger, which decides between a change, no change and a refusal. Later calls find what
 * staging learned in a map keyed by the stage object, so they need that same object. The ledger
 * learns a new digest before the target is touched and is narrowed to the final one afterwards.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import { PLUGIN_CONFIG_CST_LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import { MAX_PLUGIN_CONFIG_APPLY_TARGETS } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type {
  ConfigHostSources,
  ConfigOperationPlans,
  ConfigTargetPorts,
  OwnedDirectoryPublication,
} from '../../catalog/contract.ts';
import { matchesPluginConfigRecoveryImage } from '../capture.ts';
import {
  type ConfigApplyContext,
  type ConfigPreparationPorts,
  type ConfigStage,
  configTargetRefusal,
  type OwnedDirectoryEntry,
} from '../contract.ts';
import { pluginConfigContentDigest } from '../images.ts';
import { ensureDirectories, pluginConfigNativeSlotPath } from '../staged-file.ts';
import { isOwnedFilePath, ownedDirectoryKey, type OwnedFilesLedger } from './ledger.ts';
import { STAGED_FILE_PORTS, type StagedFilePorts, stageText, targetBefore, unchangedStage } from './stage-file.ts';

const MAX_FILE_BYTES = PLUGIN_CONFIG_CST_LIMITS.bytes;
const UNAVAILABLE = configTargetRefusal('config_target_unavailable');

/** The host's sources with the record of what they have written. */
export interface OwnedDirectories {
  readonly sources: Pick<ConfigHostSources, 'ownedDirectoryPublication'>;
  readonly ledger: Pick<OwnedFilesLedger, 'paths' | 'expect' | 'settle'>;
}

interface Subject {
  readonly context: ConfigApplyContext;
  readonly manifest: unknown;
  readonly request: PluginConfigTargetRequest;
}

/**
 * What held at staging. Generation and directory are compared again before the change, `key` finds
 * the directory's row in the ledger, and `file` is the checked absolute path.
 */
interface HeldEntry {
  readonly generation: string;
  readonly directory: string;
  readonly key: string;
  readonly file: string;
}

/**
 * Without cleanup, because forgetting a stage drops only what is held for it here; it removes no
 * staged file.
 */
export type OwnedDirectoryStaging = Required<Omit<ConfigPreparationPorts, 'cleanup'>> & {
  forget(stage: ConfigStage): void;
};

/**
 * The hash gives an id of steady length however long the path is, and the local id keeps equal
 * paths of two targets apart.
 */
function entryId(localId: string, file: string): string {
  return `${localId}/${createHash('sha256').update(file).digest('hex').slice(0, 32)}`;
}

/** The files to write, or null for a publication that no directory could take as it is. */
function acceptedFiles({ files, prefixes }: OwnedDirectoryPublication): OwnedDirectoryPublication['files'] | null {
  const seen = new Set<string>();
  for (const { path: file, text } of files) {
    // Names are compared without case, since a file system may ignore it: "docs/A.md" and
    // "docs/a.md" could be one file there. Such a pair refuses the whole publication.
    const folded = file.toLowerCase();
    // A file outside the prefixes would never be removed later, because expand looks for leftovers
    // only beneath them.
    if (!isOwnedFilePath(file) || !prefixes.some((prefix) => file.startsWith(prefix))) return null;
    if (seen.has(folded) || utf8Length(text) > MAX_FILE_BYTES) return null;
    seen.add(folded);
  }
  return files;
}

/** Targets that are whole directories: one stage for each file, and none for a file that the host didn't write. */
export function createOwnedDirectoryStaging(
  ports: Pick<ConfigTargetPorts, 'resolve' | 'resolveInspect'>,
  planner: ConfigOperationPlans,
  { sources, ledger }: OwnedDirectories,
  files: StagedFilePorts = STAGED_FILE_PORTS,
): OwnedDirectoryStaging {
  // Weak, so an entry doesn't outlive its stage even if nobody calls forget.
  const held = new WeakMap<ConfigStage, HeldEntry>();

  const isOwnedDirectory = ({ context, manifest, request }: Subject): boolean => {
    const target = pluginConfigTargetById(manifest, request.localId);
    return !!target && ports.resolve(context.pluginId, target, request.operationId)?.ownedDirectory === true;
  };

  // Works everything out afresh on each call. Revalidation depends on that to notice a generation
  // or directory that has changed since staging.
  const resolveDirectory = async ({ context, manifest, request }: Subject) => {
    const target = pluginConfigTargetById(manifest, request.localId);
    const plan = await planner.prepare(context.installationId, context.pluginId, manifest, request);
    if (!target || !plan.ok) return null;
    const location = ports.resolve(context.pluginId, target, request.operationId, plan.request);
    const { adapterInput: generation } = plan.request;
    const materialization = planner.materializationFor(plan.request);
    if (!location?.ownedDirectory || !path.isAbsolute(location.handle) || generation === undefined) return null;
    // The directory is part of the key, so a target that moves starts with an empty record and the
    // files at the old place aren't taken for its own.
    const key = ownedDirectoryKey(context.installationId, target.catalog, location.handle);
    const label = ports.resolveInspect(context.pluginId, target)?.label ?? request.localId;
    return materialization && { target, directory: location.handle, generation, materialization, key, label };
  };

  return {
    async expand(subject) {
      // Null entries mean an ordinary target that isn't a directory; an empty list would mean a
      // directory with nothing to do.
      if (!isOwnedDirectory(subject)) return { ok: true, entries: null };
      const { request } = subject;
      const resolved = await resolveDirectory(subject);
      if (!resolved) return UNAVAILABLE;
      const publication = sources.ownedDirectoryPublication({
        materialization: resolved.materialization,
        generation: resolved.generation,
        catalogCoordinate: resolved.target.catalog,
        operationId: request.operationId,
        params: request.params,
      });
      if (!publication) return configTargetRefusal('config_target_stale');
      const accepted = acceptedFiles(publication);
      if (!accepted) return UNAVAILABLE;
      let known: readonly string[];
      try {
        known = Object.keys(ledger.paths(resolved.key));
      } catch {
        // Without the record nobody can tell which files have to go, so nothing is published.
        return UNAVAILABLE;
      }
      const kept = new Set(accepted.map((file) => file.path));
      // With "a/x", "a/y" and "b/z" known, and a publication of "a/x" under the prefix "a/", only
      // "a/y" is gone. "b/z" stays, as this publication doesn't speak for it.
      const gone = known.filter(
        (file) => !kept.has(file) && publication.prefixes.some((prefix) => file.startsWith(prefix)),
      );
      const entries: OwnedDirectoryEntry[] = [
        ...accepted.map(({ path: file, text }) => ({ id: entryId(request.localId, file), path: file, text })),
        ...gone.map((file) => ({ id: entryId(request.localId, file), path: file, text: null })),
      ];
      // Removals count too, so even a short publication can exceed the limit when many old files
      // have to go.
      if (entries.length > MAX_PLUGIN_CONFIG_APPLY_TARGETS) return configTargetRefusal('config_target_capacity');
      return { ok: true, entries: Object.freeze(entries.map((entry) => Object.freeze(entry))) };
    },

    async stage(question) {
      const { request, entry } = question;
      const resolved = entry && (await resolveDirectory(question));
      // Creates missing folders on the way, and gives null if one of them is a link.
      const file = resolved && (await ensureDirectories(resolved.directory, entry.path));
      if (!file) return UNAVAILABLE;
      const before = await targetBefore(file, MAX_FILE_BYTES);
      if (!before.ok) return before;
      const { image } = before;
      const { text } = entry;
      const isThere = image.state === 'present';
      // Any recorded digest will do. If the process died between announcing and settling, the disk
      // may hold the old or the new text, and both are recorded.
      const isOurs = isThere && (ledger.paths(resolved.key)[entry.path] ?? []).includes(image.identity.digest);
      const isSame = isThere
        ? text !== null && image.identity.digest === pluginConfigContentDigest(Buffer.from(text))
        : text === null;
      const preview = { localId: request.localId, label: resolved.label, secret: false };
      const { directory, generation, key } = resolved;
      const hold = (stage: ConfigStage): void => void held.set(stage, { directory, generation, key, file });
      // What somebody else wrote or changed stays, also when its time has come.
      if (isSame || (isThere && !isOurs && text === null)) {
        // A file that already has the wanted text lands here even if somebody else wrote it. It
        // isn't claimed by that: settling a present file as unchanged leaves the ledger alone.
        const stage = unchangedStage(question, { ...preview, change: 'unchanged' }, image);
        hold(stage);
        return { ok: true, stage };
      }
      // Somebody else's text is never overwritten. If the ledger knows D1 and D2 is wanted, a file
      // with D1 is updated, while one with D3 ends here.
      if (isThere && !isOurs) return UNAVAILABLE;
      const change = text === null ? 'remove' : isThere ? 'update' : 'add';
      const answer = await stageText(question, file, text, { ...preview, change }, image, files);
      if (answer.ok) hold(answer.stage);
      return answer;
    },

    // Asks again, right from the plan, whether all that staging relied on still holds. A directory
    // that no longer resolves fails the first comparison, as its generation is then undefined.
    async revalidate({ context, manifest, stage }) {
      const record = held.get(stage);
      const { entry, recovery } = stage;
      if (!entry || !record) return false;
      const resolved = await resolveDirectory({ context, manifest, request: stage.request });
      if (resolved?.generation !== record.generation || resolved.directory !== record.directory) return false;
      if ((await ensureDirectories(record.directory, entry.path)) !== record.file) return false;
      // The disk comes last: the target must still match its earlier image, and the staged file,
      // if the change has one, must be unaltered.
      return (await matchesPluginConfigRecoveryImage(record.file, stage.before)) && (await hasStagedFile(recovery));
    },

    // Has to run before the target is touched, or a crash after the change would leave a file
    // whose text the ledger doesn't know. A removal brings no new text, so the old digests simply
    // stay.
    announce({ stage: { entry, staged }, stage }) {
      const record = held.get(stage);
      if (record && entry && staged.state === 'present') ledger.expect(record.key, entry.path, staged.identity.digest);
    },

    settled({ stage }, end) {
      const record = held.get(stage);
      const { entry, before, staged } = stage;
      if (!record || !entry) return;
      // After an update from D1 to D2 the ledger holds both; 'applied' leaves only D2 and
      // 'rolled-back' only D1.
      const image = end === 'applied' ? staged : before;
      // Absent drops the file's row: after a removal, after an addition taken back, or when a
      // recorded file was already missing.
      if (image.state === 'absent') ledger.settle(record.key, entry.path, null);
      else if (end !== 'unchanged') ledger.settle(record.key, entry.path, image.identity.digest);
    },

    forget: (stage) => void held.delete(stage),
  };
}

/** Whether the staged file of a change is still the one that was made; true without one. */
export async function hasStagedFile(recovery: ConfigStage['recovery']): Promise<boolean> {
  // Removals and unchanged files have no staged file that could have been altered.
  if (recovery?.staged.state !== 'present') return true;
  const slot = pluginConfigNativeSlotPath(recovery.targetPath, recovery.slot);
  return slot !== null && matchesPluginConfigRecoveryImage(slot, recovery.staged);
}
