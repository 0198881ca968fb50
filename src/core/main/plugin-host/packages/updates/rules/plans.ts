/** May these candidates be applied to the installed set as it is now, and in which order? Nothing here changes state. */
import { planPluginDrain, type PluginDrainPlan, pluginScopedDrainNodes } from '../drain-plan.ts';
import { PLUGIN_UPDATE_SCHEMA_VERSION } from '../limits.ts';
import { refusal, shortDigest, type UpdateRefusal } from './basics.ts';
import {
  type CandidatesAgainstInstalled,
  pluginUpdatePresenceRows,
  resolvePluginUpdateCandidateSet,
} from './candidate-sets.ts';
import type { InstallationRow, PluginUpdateCandidate } from './candidates.ts';
import { soundNeeds, soundOffers } from './capabilities.ts';
import { pluginUpdateImpactReport, pluginUpdateSchemaReach, type SchemaReach, type UpdateImpact } from './impact.ts';

/**
 * What must not move under an admitted plan. Open dialogs and drafts are not among them: they are disclosed anew at
 * the barrier, and the drain itself closes them.
 */
const EPOCH_FIELDS = [
  'pluginId',
  'installationId',
  'activeDigest',
  'enabled',
  'consentGeneration',
  'selectionGeneration',
  'scheduleGeneration',
  'configAutomationGeneration',
  'catalogGeneration',
] as const;

type DrainPlan = Extract<PluginDrainPlan, { ok: true }>;

export interface PlannedInstallation {
  readonly installationId: string;
  /** Null for a package that is new. */
  readonly fromDigest: string | null;
}

/**
 * An admitted plan: the drain order, plus everything that must still hold when it is carried out.
 * admitPluginUpdatePlan later compares epoch and dataRevisions with fresh rows, so both must come
 * from the same reading of the installed set.
 */
export interface UpdatePlan extends DrainPlan {
  readonly epoch: string;
  /** By installation id. */
  readonly dataRevisions: ReadonlyMap<string, number>;
  /**
   * Plugin ids in the order of candidateRows; installations has that order too, so the three lists
   * can be read by index.
   */
  readonly candidates: readonly string[];
  /**
   * A deep copy, so a later change to the caller's rows doesn't reach the plan.
   */
  readonly candidateRows: readonly PluginUpdateCandidate[];
  readonly installations: readonly PlannedInstallation[];
  readonly impact: UpdateImpact;
  /** What a person has yet to acknowledge. */
  readonly question: UpdateImpact | null;
  /**
   * Null while a question is open, and also when the impact has no digest to acknowledge.
   */
  readonly acknowledged: string | null;
}

export type PlanRefusal = UpdateRefusal<{ impact?: UpdateImpact; consumers?: readonly string[] }>;
type PlanAdmission = { readonly ok: true; readonly epoch: string } | UpdateRefusal;

/**
 * Condenses the fields above to one digest. A missing value and null both become an empty text,
 * but false stays: enabled=false and enabled= give different epochs.
 */
export function pluginGraphEpoch(rows: readonly InstallationRow[]): string {
  const texts = rows.map((row) => EPOCH_FIELDS.map((field) => `${field}=${row[field] ?? ''}`).join(';'));
  // Rows are sorted as text, so the order in which they are listed doesn't move the epoch. The
  // schema version is hashed as well, so a plan of another format can't match.
  return shortDigest([`plugin-graph/${PLUGIN_UPDATE_SCHEMA_VERSION}`, texts.toSorted().join('\n')]);
}

/**
 * Compares a plan with the rows as they are now. A plan without an epoch is refused, since
 * undefined equals no digest.
 */
export function admitPluginUpdatePlan(
  plan: Partial<Pick<UpdatePlan, 'epoch' | 'dataRevisions'>>,
  rows: readonly InstallationRow[],
): PlanAdmission {
  const epoch = pluginGraphEpoch(rows);
  if (epoch !== plan.epoch) {
    return refusal('update_epoch_moved', { expected: plan.epoch ?? null, observed: epoch, recompose: true });
  }
  for (const { installationId, dataRevision: observed } of rows) {
    // Data revisions stay out of the epoch because they may grow while a plan waits. With 5
    // planned, 6 passes and 4 is refused. A row without a revision on either side is not compared.
    const planned = plan.dataRevisions?.get(installationId);
    if (planned !== undefined && observed !== undefined && observed < planned) {
      return refusal('data_revision_regressed', { installationId, planned, observed });
    }
  }
  return Object.freeze({ ok: true, epoch });
}

export interface DecisionInput extends CandidatesAgainstInstalled {
  readonly admission?: PlanAdmission;
  readonly reverse?: readonly SchemaReach[];
  readonly acknowledged?: string | null;
  readonly unverified?: readonly string[];
}

/**
 * Resolves the set, orders the drain, then looks at admission, schema reach and impact. The first
 * refusal is returned, so a set that can't be resolved or drained is reported as such even if the
 * epoch has moved too.
 */
export function decidePluginUpdateCandidateSet(
  input: DecisionInput,
): (DrainPlan & { readonly apply: readonly string[]; readonly impact: UpdateImpact }) | PlanRefusal {
  const { installed, admission, acknowledged, unverified = [] } = input;
  const resolution = resolvePluginUpdateCandidateSet(input);
  if (!resolution.ok) return resolution;
  // The drain is planned over offers and needs that went through soundOffers and soundNeeds, not
  // over the raw members of the rows.
  const rows = installed.map((row) => ({ ...row, offers: soundOffers(row), needs: soundNeeds(row) }));
  const drain = planPluginDrain(pluginScopedDrainNodes(resolution.members, rows));
  if (!drain.ok) return drain;
  if (admission?.ok === false) return admission;
  const reach = pluginUpdateSchemaReach(input);
  if (!reach.ok) return reach;
  // Findings that the caller brings come before those computed here; both count towards the one
  // impact report.
  const reverse = [...(input.reverse ?? []), ...reach.reverse];
  const presence = pluginUpdatePresenceRows(installed, drain.stop);
  const impact = pluginUpdateImpactReport({ resolution, reverse, unverified, presence });
  // An impact without a code needs no word from anyone. One with a code passes only if its own
  // digest was acknowledged; with a null digest it is refused whatever was acknowledged, even
  // null.
  if (impact.code !== null && (impact.digest === null || impact.digest !== acknowledged)) {
    return refusal(impact.code, { impact, consumers: impact.consumers });
  }
  return Object.freeze({ ...drain, apply: resolution.members, impact });
}

export interface AttemptInput {
  readonly candidateRows: readonly PluginUpdateCandidate[];
  readonly acknowledged: string | null;
  /**
   * A function rather than a list, because attempt reads the rows twice.
   */
  readonly installations: () => readonly InstallationRow[];
  readonly unverified?: readonly string[];
}

/** A plan with a `question` may go on only after it was composed again with that question's digest. */
export function attempt({
  candidateRows,
  acknowledged,
  installations,
  unverified = [],
}: AttemptInput): UpdatePlan | PlanRefusal {
  const installed = installations();
  // Epoch and data revisions are taken from the first reading, and the decision below uses that
  // same reading.
  const pinned = {
    epoch: pluginGraphEpoch(installed),
    dataRevisions: new Map(
      installed.flatMap(({ installationId, dataRevision }) =>
        dataRevision === undefined ? [] : [[installationId, dataRevision] as const],
      ),
    ),
  };
  // The second reading shows whether the rows moved since the first; if they did, the decision
  // carries this refusal unless an earlier check refuses first.
  const admission = admitPluginUpdatePlan(pinned, installations());
  const decide = (digest: string | null) =>
    decidePluginUpdateCandidateSet({
      candidates: candidateRows,
      installed,
      admission,
      unverified,
      acknowledged: digest,
    });

  const first = decide(acknowledged);
  // Only a refusal that carries an impact with a digest can become a question. The others have
  // nothing that a person could acknowledge and are returned as they are.
  const question = !first.ok && first.impact?.digest ? first.impact : null;
  // Decided again as if the question had been answered, because a refusal has no drain order and
  // the plan needs one. If the caller acknowledged digest a and the impact is now b, this run uses
  // b, and the plan leaves with b as its question and acknowledged null.
  const decision = question ? decide(question.digest) : first;
  if (!decision.ok) return decision;
  const { stop, resume, impact } = decision;
  return Object.freeze({
    ok: true,
    ...pinned,
    candidates: candidateRows.map(({ pluginId }) => pluginId),
    candidateRows: structuredClone(candidateRows),
    installations: candidateRows.map(({ pluginId }) => {
      // No row means a new package: its plugin id stands in for the installation id, and there is
      // no digest to come from.
      const row = installed.find((each) => each.pluginId === pluginId);
      return { installationId: row?.installationId ?? pluginId, fromDigest: row?.activeDigest ?? null };
    }),
    stop,
    resume,
    impact: question ?? impact,
    question,
    acknowledged: question === null && impact.digest !== null ? acknowledged : null,
  });
}
