/*
 * Prepares configuration changes up to the point of publication and checks them again later. For a
 * plain target, `stage` resolves the request, reads the current file, plans the new text and has
 * it laid beside the target with a recovery record. What the stage was derived from is held under
 * the stage object, so `revalidate` can derive it once more and compare, and `cleanup` can let it
 * go. Questions and stages with an entry go to the owned-directory staging instead, which exists
 * when `owned` is given. The last function builds the ports and planner over one catalogue.
 */
import { isDeepStrictEqual } from 'node:util';
import { decodeConfigText } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type {
  ConfigHostSources,
  ConfigOperationPlans,
  ConfigParser,
  ConfigTargetLocation,
  ConfigTargetPorts,
  PreparedConfigRequest,
} from '../../catalog/contract.ts';
import type { PluginConfigTargetCatalogue } from '../../catalog/catalogue.ts';
import type { PluginConfigHostSourceRegistry } from '../../catalog/host-sources.ts';
import { PluginConfigOperationPlanner, PluginConfigOperationResolver } from '../../catalog/operations.ts';
import {
  createSignedConfigTargetPorts,
  type PublishConfigText,
  type SignedConfigTargetPorts,
} from '../../catalog/target-ports.ts';
import { matchesPluginConfigRecoveryImage } from '../capture.ts';
import { type ConfigPreparationPorts, type ConfigStage, configTargetRefusal } from '../contract.ts';
import { planConfigEdit } from '../edit-plan.ts';
import { createOwnedDirectoryStaging, hasStagedFile, type OwnedDirectories } from './owned-directories.ts';
import { STAGED_FILE_PORTS, type StagedFilePorts, stageText, targetBefore, unchangedStage } from './stage-file.ts';

export type { ConfigHostSources };

interface HeldStage {
  readonly request: PreparedConfigRequest;
  readonly location: ConfigTargetLocation;
}

const UNAVAILABLE = configTargetRefusal('config_target_unavailable');

/** Lays each requested change beside its target, and checks it again before it is published. */
export function createPluginConfigApplyManyPreparationPorts(
  ports: Pick<ConfigTargetPorts, 'resolve' | 'resolveInspect'>,
  planner: ConfigOperationPlans,
  parser: ConfigParser,
  files: StagedFilePorts = STAGED_FILE_PORTS,
  owned?: OwnedDirectories,
): ConfigPreparationPorts {
  const directories = owned && createOwnedDirectoryStaging(ports, planner, owned, files);
  // Keyed by the identity of the stage object: a copy of a stage isn't found here, and
  // `revalidate` answers false for it. The weak keys let the record go with a stage that nobody
  // cleans up.
  const held = new WeakMap<ConfigStage, HeldStage>();
  return {
    ...(directories ? { expand: directories.expand } : {}),

    async stage(question) {
      if (question.entry) return directories ? directories.stage(question) : UNAVAILABLE;
      const { context, manifest, request } = question;
      const { pluginId, installationId } = context;
      const target = pluginConfigTargetById(manifest, request.localId);
      const prepared = await planner.prepare(installationId, pluginId, manifest, request);
      if (!prepared.ok) return prepared;
      const location = target && ports.resolve(pluginId, target, request.operationId, prepared.request);
      // A location with an owned directory is refused here, because the steps below treat `handle`
      // as a single file. Such targets are reached through an entry.
      if (!location || location.ownedDirectory) return UNAVAILABLE;
      const before = await targetBefore(location.handle, location.maxCurrentBytes);
      if (!before.ok) return before;
      const { image } = before;
      let text: string;
      try {
        // An absent file is planned as if it were empty. The image still tells the two apart when
        // the file is staged.
        text = image.state === 'present' ? decodeConfigText(image.bytes) : '';
      } catch {
        // Written back, the bytes that aren't UTF-8 would be lost.
        return UNAVAILABLE;
      }
      const plan = await planConfigEdit(parser, location, pluginId, prepared.request, text);
      // The limit counts UTF-8 bytes, not characters. With a limit of 2048, a text of 1025
      // two-byte characters has 2050 bytes and is refused.
      if (!plan.ok || utf8Length(plan.text) > location.maxStagedBytes) return UNAVAILABLE;
      const label = ports.resolveInspect(pluginId, target)?.label ?? request.localId;
      const preview = { localId: request.localId, label, change: plan.change, secret: plan.secret };
      // The text is compared too, since a plan may report an edit and still return the same text.
      // This case is chosen before the removal below, so an absent whole-file target whose plan is
      // empty stays unchanged.
      const isUnchanged = plan.outcome === 'unchanged' || plan.text === text;
      // Null asks `stageText` for a removal. A target that is only part of a file keeps its file,
      // even when the text becomes empty.
      const isEmptied = location.wholeFile === true && plan.text === '';
      const answer = isUnchanged
        ? ({ ok: true, stage: unchangedStage(question, { ...preview, change: 'unchanged' }, image) } as const)
        : await stageText(question, location.handle, isEmptied ? null : plan.text, preview, image, files);
      // Held under the very object that is returned, and for unchanged stages as well, so both
      // kinds can be revalidated.
      if (answer.ok) held.set(answer.stage, { request: prepared.request, location });
      return answer;
    },

    async revalidate(subject) {
      const { context, manifest, stage } = subject;
      if (stage.entry) return directories ? directories.revalidate(subject) : false;
      const record = held.get(stage);
      const target = pluginConfigTargetById(manifest, stage.request.localId);
      if (!record || !target) return false;
      const prepared = await planner.prepare(context.installationId, context.pluginId, manifest, stage.request);
      // Preparing again yields new objects, so the comparison is by value. If the planner now
      // gives another value for the same request, the staged text no longer stands for it.
      if (!prepared.ok || !isDeepStrictEqual(prepared.request, record.request)) return false;
      const location = ports.resolve(context.pluginId, target, stage.request.operationId, prepared.request);
      // The target must still resolve to the same place, the file must still match the image taken
      // at staging, and the staged file must still be there. The location is compared first, so a
      // target that has moved costs no file access.
      return (
        isDeepStrictEqual(location, record.location) &&
        (await matchesPluginConfigRecoveryImage(record.location.handle, stage.before)) &&
        (await hasStagedFile(stage.recovery))
      );
    },

    announce: (subject) => directories?.announce(subject),
    settled: (subject, end) => directories?.settled(subject, end),

    async cleanup(stage) {
      held.delete(stage);
      directories?.forget(stage);
    },
  };
}

/** The ports and the planner over the one catalogue. A target that waits for recovery resolves to nothing. */
export function createSignedConfigOwners(
  catalogue: PluginConfigTargetCatalogue,
  sources: PluginConfigHostSourceRegistry,
  admittedGenerationFor: (pluginId: string) => number | null,
  recoveryBlocked: (pluginId: string, targetId: string) => boolean,
  publish?: PublishConfigText,
): { readonly ports: SignedConfigTargetPorts; readonly planner: PluginConfigOperationPlanner } {
  const ports = createSignedConfigTargetPorts(catalogue, admittedGenerationFor, recoveryBlocked, publish);
  const resolver = new PluginConfigOperationResolver(sources.resolverPorts);
  // The planner resolves through the same ports that are returned, so both see one catalogue and
  // one state of recovery.
  const planner = new PluginConfigOperationPlanner(ports, resolver, (request) => sources.materialize(request));
  return { ports, planner };
}
