/** What became of each update, for those who import a plugin's data while the update can still be undone. */
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import type { CandidateDecision } from './contract.ts';
import type { UpdateJournalState } from './journal-state.ts';
import { MAX_CANDIDATE_DECISIONS } from './limits.ts';
import type { HealthWindow } from './rules/health.ts';

type Rows = Pick<UpdateJournalState, 'windows' | 'candidateDecisions'>;

export function pluginIdsOf({ members }: HealthWindow): string[] {
  return members.map(({ pluginId }) => pluginId);
}

/**
 * Takes the imports over from the stored row of the same operation, so a change of state doesn't
 * lose them. An `isUntold` of that row is not carried along.
 */
function decisionOf(rows: Rows, window: HealthWindow, state: CandidateDecision['state']): CandidateDecision {
  const { opId, revision } = window;
  const imports = rows.candidateDecisions.get(opId)?.imports;
  return { opId, revision, pluginIds: pluginIdsOf(window), state, ...(imports && { imports }) };
}

/**
 * Adds at most one row, so dropping one is enough to get back to the limit. The lowest revision
 * goes, even if it is the row just added: of 4, 9 and 7 it is 4.
 */
function store({ candidateDecisions }: Rows, decision: CandidateDecision): void {
  candidateDecisions.set(decision.opId, decision);
  if (candidateDecisions.size <= MAX_CANDIDATE_DECISIONS) return;
  const oldest = candidateDecisions.values().reduce((one, other) => (other.revision < one.revision ? other : one));
  candidateDecisions.delete(oldest.opId);
}

export function isUnaskedReturn({ decision }: HealthWindow, state: CandidateDecision['state']): boolean {
  return state === 'rolled-back' && decision !== 'rollback';
}

/**
 * Replaces the operation's earlier row. `isUntold` is either true or absent.
 */
export function recordDecision(rows: Rows, window: HealthWindow, state: CandidateDecision['state']): void {
  const isUntold = isUnaskedReturn(window, state);
  store(rows, { ...decisionOf(rows, window, state), ...(isUntold && { isUntold }) });
}

/**
 * An open window outranks a stored row of its operation, which `recordImport` may have written
 * meanwhile. Without an `opId` each row is compared with itself and passes.
 */
export function newestCandidate(rows: Rows, pluginId: string, opId?: string): CandidateDecision | null {
  const open = [...rows.windows.values()].map((window) => decisionOf(rows, window, 'pending'));
  const closed = [...rows.candidateDecisions.values()].filter((decision) => !rows.windows.has(decision.opId));
  return newestOf(
    [...open, ...closed].filter((each) => each.opId === (opId ?? each.opId)),
    pluginId,
  );
}

/**
 * Of revisions 3, 8 and 5 it answers 8, and null when no decision names the plugin.
 */
export function newestOf(decisions: readonly CandidateDecision[], pluginId: string): CandidateDecision | null {
  const own = decisions.filter(({ pluginIds }) => pluginIds.includes(pluginId));
  return own.toSorted((one, other) => other.revision - one.revision)[0] ?? null;
}

export function recordImport(
  rows: Rows,
  { opId, revision }: Pick<CandidateDecision, 'opId' | 'revision'>,
  entry: NonNullable<CandidateDecision['imports']>[number],
): boolean {
  const { pluginId, sourceDigest, targetDigest } = entry;
  const window = rows.windows.get(opId);
  // A closed window has no revision to match, so it is refused here as well.
  if (window?.revision !== revision || !pluginIdsOf(window).includes(pluginId)) return false;
  if (!isPluginContractDigest(sourceDigest) || !isPluginContractDigest(targetDigest)) return false;
  const decision = decisionOf(rows, window, 'pending');
  const { imports = [] } = decision;
  const earlier = imports.find((each) => each.pluginId === pluginId);
  // The first import stands: repeating it answers true without a write, and other digests answer
  // false.
  if (earlier) return earlier.sourceDigest === sourceDigest && earlier.targetDigest === targetDigest;
  store(rows, { ...decision, imports: [...imports, entry] });
  return true;
}
