/** What a manifest keeps for the whole machine and not for each project, and who may ask for that. */
import type { InfrastructureCredential } from '../../shared/product/policy.ts';
import { freezeTree } from '../contracts/freeze-tree.ts';
import type { PluginTrustTier } from '../contracts/identity.ts';
import { asText } from '../contracts/own.ts';
import { pluginDataScope, pluginMachineSettingKeys } from './contributions/settings.ts';
import { manifestContribution, manifestProperty, manifestRows, type PluginManifestRecord } from './manifest-reading.ts';
import type { PluginDataScope } from './manifest.ts';

/**
 * The order matters: `findingOf` walks the lists in this sequence and reports the first id it
 * meets.
 */
const LISTS = ['settings', 'secretSlots', 'backgroundTasks', 'writePaths'] as const;
type MachineList = (typeof LISTS)[number];

export interface PluginMachineDeclarations extends Readonly<Record<MachineList, readonly string[]>> {
  readonly dataScope: PluginDataScope;
}

export interface PluginMachineScopeFinding {
  readonly surface: MachineList | 'dataScope';
  readonly id: string;
}

/**
 * Only rows that are records count, so malformed lists come out empty and a write path given as a
 * bare string is left out, in keeping with its default scope of 'project'. Background tasks are
 * picked by the scope 'profile', the other lists by 'machine'.
 */
export function pluginMachineDeclarations(manifest: unknown): PluginMachineDeclarations {
  const named = (rows: unknown, scope: string, name: string): string[] =>
    manifestRows(rows).flatMap((row) => (row['scope'] === scope ? [asText(row[name])] : []));
  return freezeTree({
    dataScope: pluginDataScope(manifest),
    settings: named(manifestContribution(manifest, 'settings'), 'machine', 'key'),
    secretSlots: named(manifestProperty(manifest, 'secretSlots'), 'machine', 'id'),
    backgroundTasks: named(manifestContribution(manifest, 'backgroundTasks'), 'profile', 'id'),
    writePaths: named(manifestProperty(manifest, 'writePaths'), 'machine', 'path'),
  });
}

/** The rule of admission. The composition passes the product's reviewed credentials. */
export function pluginMachineScopeIssue(
  manifest: unknown,
  tier: PluginTrustTier,
  credentials: readonly InfrastructureCredential[] = [],
): PluginMachineScopeFinding | null {
  return findingOf(manifest, tier, (slot) => isReviewedInfrastructureSecret(manifest, slot, credentials));
}

/** The same while a package is being written, when nobody can have reviewed its slots yet. */
export function pluginMachineScopeAuthoringIssue(
  manifest: unknown,
  tier: PluginTrustTier,
): PluginMachineScopeFinding | null {
  return findingOf(manifest, tier, () => true);
}

/**
 * Both entry points end here and differ only in when a secret slot counts as reviewed. Null means
 * admitted.
 */
function findingOf(
  manifest: unknown,
  tier: PluginTrustTier,
  isReviewed: (slotId: string) => boolean,
): PluginMachineScopeFinding | null {
  const declared = pluginMachineDeclarations(manifest);
  // A machine-wide data scope settles the answer before the lists are considered: the product tier
  // passes, any other is refused.
  if (declared.dataScope === 'machine') return tier === 'product' ? null : { surface: 'dataScope', id: 'machine' };
  const unreviewed = declared.secretSlots.filter((slot) => !isReviewed(slot));
  // The product tier is excused its settings, write paths and reviewed slots, but not its
  // background tasks. With a machine setting and a 'profile' task `sync`, it gets { surface:
  // 'backgroundTasks', id: 'sync' }, while another tier is refused for the setting first.
  const refused =
    tier === 'product' ? { ...declared, settings: [], secretSlots: unreviewed, writePaths: [] } : declared;
  for (const surface of LISTS) for (const id of refused[surface]) return { surface, id };
  return null;
}

/**
 * Plugin id and slot id must both match one credential, and the manifest must then declare what
 * that credential lists: the slot's members, the machine settings and a host descriptor. Without
 * credentials the answer is false.
 */
export function isReviewedInfrastructureSecret(
  manifest: unknown,
  slotId: string,
  credentials: readonly InfrastructureCredential[] = [],
): boolean {
  const pluginId = manifestProperty(manifest, 'id');
  const reviewed = credentials.find(({ id, slot }) => id === pluginId && slot.id === slotId);
  const slot = manifestRows(manifestProperty(manifest, 'secretSlots')).find(({ id }) => id === slotId);
  if (!reviewed || !slot || !carries(slot, reviewed.slot)) return false;
  const keys = pluginMachineSettingKeys(manifest);
  // A manifest that answers 'all' is refused even if the credential lists no settings.
  if (keys === 'all' || !reviewed.machineSettings.every((key) => keys.includes(key))) return false;
  return manifestRows(manifestProperty(manifest, 'hostDescriptors')).some((row) => carries(row, reviewed.descriptor));
}

/**
 * Compares by strict equality and ignores further members of the row.
 */
function carries(row: PluginManifestRecord, members: InfrastructureCredential['descriptor']): boolean {
  return Object.entries(members).every(([name, value]) => manifestProperty(row, name) === value);
}
