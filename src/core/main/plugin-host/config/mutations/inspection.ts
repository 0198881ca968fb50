/*
 * Reads each asked target, lets the parser judge the text, and gathers the answers under one
 * revision. A missing location, a failed read or a failed parser becomes the state of that one
 * target, so the others still get their answer. An undeclared id rejects the whole call.
 */
import { hash } from 'node:crypto';
import type {
  PluginConfigTargetInspection,
  PluginConfigTargetStatus,
} from '#contracts/plugin-api/configuration/inspection.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { codedError } from '../../services/contract.ts';
import type { ConfigInspectionFact, ConfigParser, ConfigTargetPorts } from '../catalog/contract.ts';
import { MAX_CONFIG_PARSER_PROCESSES } from '../catalog/limits.ts';

export type InspectionFacts = (pluginId: string) => readonly ConfigInspectionFact[];

/** Whether the plugin's entry is in each of these targets. Rejects only for one that the manifest doesn't declare. */
export async function inspectPluginConfigTargets(
  ports: Pick<ConfigTargetPorts, 'read'> & Partial<Pick<ConfigTargetPorts, 'resolveInspect'>>,
  parser: Pick<ConfigParser, 'inspect'>,
  pluginId: string,
  manifest: unknown,
  localIds: readonly string[],
  additionalFacts: InspectionFacts = () => [],
): Promise<PluginConfigTargetInspection> {
  // Asked for once, so that the targets of one answer all carry the same additional facts.
  const shared = additionalFacts(pluginId);

  async function inspect(localId: string): Promise<PluginConfigTargetStatus> {
    const target = pluginConfigTargetById(manifest, localId);
    if (!target) throw codedError('config_target_undeclared', `Config target ${localId} is undeclared`);
    const location = ports.resolveInspect?.(pluginId, target);
    const facts = [{ id: 'required', kind: 'boolean', value: target.required } as const, ...shared];
    // The hash is of the raw text, so a malformed file has one too. It is left out where no text
    // was read.
    const answer = (state: PluginConfigTargetStatus['state'], text?: string): PluginConfigTargetStatus => ({
      localId,
      label: location?.label ?? 'Config target',
      state,
      facts,
      ...(text === undefined || state === 'unavailable' ? {} : { identityRevision: hash('sha256', text, 'base64url') }),
    });
    if (!location) return answer('unavailable');
    let text: string | null;
    try {
      text = await ports.read(location);
    } catch (error) {
      return answer(errorCode(error) === 'EFBIG' ? 'too-large' : 'unavailable');
    }
    if (text === null) return answer('absent');
    const { adapterId, format, path } = location;
    const place = adapterId === undefined ? { format, path } : { adapterId };
    // A parser that fails costs only this target its state. `answer` then drops the hash, although
    // the text was read.
    const state = await parser.inspect({ text, owner: pluginId, ...place }).catch(() => 'unavailable' as const);
    return answer(state, text);
  }

  const targets = await mapWithConcurrency(localIds, MAX_CONFIG_PARSER_PROCESSES, inspect);
  // Covers labels, states, facts and hashes, so a file that goes from 'text' to 'text ' changes
  // the revision even if its state stays the same.
  const revision = hash('sha256', `vorn.config-targets.inspect.v1\0${JSON.stringify(targets)}`, 'base64url');
  return freezeTree({ revision, targets });
}
