/** A plugin asks for targets. A target that is a whole directory has a stage for each file, which are told as one. */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  PluginConfigMutationResult,
  PluginConfigTargetEffect,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import { type ConfigStage, type ConfigStagePreview, ownerOfStage } from './contract.ts';

type Requests = readonly { readonly localId: string }[];

/** From the mildest to what the person must hear of first. */
const SEVERITY: readonly PluginConfigTargetEffect['state'][] = [
  'unchanged',
  'applied',
  'not-attempted',
  'rolled-back',
  'failed',
  'recovery-required',
];
/**
 * Counted in code points, as the use of Array.from below shows, so a character outside the basic
 * plane counts once.
 */
const MAX_LABEL_LENGTH = 128;

export function mutationOutcomeOf(targets: readonly PluginConfigTargetEffect[]): PluginConfigMutationResult['outcome'] {
  // An empty list counts as 'applied', as nothing in it failed.
  return targets.every(({ state }) => state === 'unchanged' || state === 'applied') ? 'applied' : 'partial';
}

export function unchangedResult(requests: Requests): PluginConfigMutationResult {
  const targets = requests.map(({ localId }) => ({ localId, state: 'unchanged' }) as const);
  return { outcome: 'applied', mutationRevision: mintPluginRefHandle(), targets };
}

export function foldOwnedDirectoryResult(
  requests: Requests,
  result: PluginConfigMutationResult,
): PluginConfigMutationResult {
  const rows = result.targets;
  // Rows that already match the requests one to one, in order, need no folding, and the very same
  // object is returned.
  if (rows.length === requests.length && rows.every((row, index) => row.localId === requests[index]!.localId)) {
    return result;
  }
  const targets = requests.map(({ localId }): PluginConfigTargetEffect => {
    // A stage id such as "a/x" belongs to the request "a", so the rows "a/x" and "a/y" both land
    // here and become one row "a".
    const [first, ...others] = rows.filter((row) => ownerOfStage(row.localId) === localId);
    // A request without a row had no stage that could change anything, for instance an empty
    // directory.
    if (!first) return { localId, state: 'unchanged' };
    const isWorse = (row: PluginConfigTargetEffect, than: PluginConfigTargetEffect): boolean =>
      SEVERITY.indexOf(row.state) > SEVERITY.indexOf(than.state);
    // The worst row wins, and the first of equally bad ones: 'applied', 'failed', 'failed' gives
    // the second row. Its other members are kept, and only the id becomes the request's.
    return { ...others.reduce((worst, row) => (isWorse(row, worst) ? row : worst), first), localId };
  });
  return { outcome: mutationOutcomeOf(targets), mutationRevision: result.mutationRevision, targets };
}

export function foldOwnedDirectoryPreviews(stages: readonly ConfigStage[]): readonly ConfigStagePreview[] {
  const groups = new Map<string, ConfigStage[]>();
  for (const stage of stages) {
    const { localId } = stage.request;
    // A Map keeps the order in which keys were first set, so the previews follow the order of the
    // stages.
    groups.set(localId, [...(groups.get(localId) ?? []), stage]);
  }
  return [...groups.values()].map((group) => {
    // The cast holds because a group comes into being together with its first stage, and is never
    // empty.
    const [{ preview, entry }] = group as [ConfigStage];
    if (!entry) return preview;
    // The changes 'update', 'unchanged', 'update' leave two of three, so the label ends in 2/3 and
    // the change is 'update'. If none is left, the kind falls back to 'unchanged'; differing kinds
    // are told as 'update'.
    const changed = group.map((stage) => stage.preview.change).filter((change) => change !== 'unchanged');
    const [kind = 'unchanged'] = changed;
    const label = `${preview.label} · ${changed.length}/${group.length}`;
    return {
      ...preview,
      change: changed.every((change) => change === kind) ? kind : 'update',
      secret: group.some((stage) => stage.preview.secret),
      label: Array.from(label).length > MAX_LABEL_LENGTH ? preview.label : label,
    };
  });
}
