/** What the folders say about an update that a crash interrupted. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { InstallationRow, PluginUpdateCandidate } from './rules/candidates.ts';
import { decidePluginUpdateCandidateSet } from './rules/plans.ts';

export interface ResumeEvidence {
  readonly staged: boolean;
  readonly candidate: PluginUpdateCandidate | null;
  readonly previous: PluginUpdateCandidate | null;
}

export interface OperationFolders {
  readonly target: string | null;
  readonly staging: string | null;
  readonly retired: string | null;
}

export function pluginUpdateResumeEvidenceAt(
  record: OperationFolders,
  read: (directory: string) => PluginUpdateCandidate | null,
): ResumeEvidence {
  const present = (path: string | null): string | null => (path !== null && existsSync(path) ? path : null);
  const [target, staging, retired] = [present(record.target), present(record.staging), present(record.retired)];
  const candidateAt = retired ? (target ?? staging) : staging;
  const previousAt = retired ?? (staging && target);
  const candidate = candidateAt ? read(candidateAt) : null;
  return { staged: candidate !== null, candidate, previous: previousAt ? read(previousAt) : null };
}

/** The digest that a person would have to acknowledge for this update today; null when it needs none or can't pass. */
export function recomputePluginUpdateDisclosure(
  pluginId: string,
  { candidate, previous }: Partial<ResumeEvidence>,
  rows: readonly InstallationRow[],
): string | null {
  if (candidate?.pluginId !== pluginId || previous?.pluginId !== pluginId) return null;
  const row = rows.find((each) => each.pluginId === pluginId);
  const { offers = [], needs = [], schema } = previous;
  // The data has not been migrated yet: its versions are those of the row, whichever package that was made from.
  const before: InstallationRow = {
    ...(row ?? { pluginId, installationId: pluginId }),
    offers,
    needs,
    ...(schema && { schema: { ...schema, stored: row?.schema?.stored } }),
  };
  const installed = [...rows.filter((each) => each !== row), before];
  const decision = decidePluginUpdateCandidateSet({ candidates: [candidate], installed });
  return decision.ok ? null : (decision.impact?.digest ?? null);
}

/** Installation rows from the folder alone, for when no plugin manager is there to answer them. */
export function installedDirectoryGraph(directory: string, generation: number | string): InstallationRow[] {
  const names = unlessUnreadable(() => readdirSync(directory)) ?? [];
  return names.flatMap((name) => {
    const manifest = !name.startsWith('.') && unlessUnreadable(() => statSync(join(directory, name, 'plugin.json')));
    if (!manifest) return [];
    const activeDigest = `${manifest.mtimeMs}:${manifest.size}`;
    return [{ pluginId: name, installationId: name, activeDigest, catalogGeneration: generation }];
  });
}

function unlessUnreadable<Answer>(read: () => Answer): Answer | null {
  try {
    return read();
  } catch {
    return null;
  }
}
