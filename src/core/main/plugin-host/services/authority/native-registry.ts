/** Says under which profile a plugin's native operation is launched, or why there is none. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import {
  PLUGIN_NATIVE_PROFILE_LIMITS,
  type PluginNativeProfile,
} from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { pluginNativeProfilesIssue } from '#contracts/plugin-api/native/profiles.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { manifestProperty, manifestValues } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { hostRefusal, type PluginHostRefusal } from '#contracts/plugin-api/services/refusal.ts';
import {
  declaredText,
  GenerationTable,
  LIMIT_KEY,
  listOfRows,
  PackageGenerations,
  type LoadSummary,
} from './generation-tables.ts';

/**
 * Turns the native profiles of a package's manifest into frozen bindings and finds the one for an
 * operation on a platform. Loading puts each row through the declaration rule, computes its digest
 * anew and holds the outcome per package and generation. Resolving reads only what was held and
 * answers with a binding or with a refusal that tells how far the lookup got. Nothing is launched
 * here.
 */
export const MAX_RETAINED_NATIVE_GENERATIONS = 3;
/**
 * The order ranks the codes. If one key gets a malformed row and one with a wrong digest, the
 * mismatch is kept, whichever came first. The ambiguous code must stay at the front, since the
 * table bars further rows from a key rejected with the first code.
 */
const REJECTION_CODES = [
  'native_profile_ambiguous',
  'native_profile_digest_mismatch',
  'native_profile_malformed',
] as const;
type RejectionCode = (typeof REJECTION_CODES)[number];
/**
 * Issue keys of the declaration rule that are reported as a digest mismatch; other keys count as
 * malformed.
 */
const DIGEST_ISSUES: readonly string[] = ['nativeProfileDigest', 'nativeProfileDigestMissing'];

export interface NativeProfileBinding {
  readonly pluginId: string;
  readonly generation: number;
  readonly operationId: string;
  readonly platform: PluginNativeProfile['platform'];
  readonly surface: PluginNativeProfile['surface'];
  readonly authorityDigest: string;
  readonly authority: PluginNativeProfile['profile'];
}
export type NativeProfileResolution = (NativeProfileBinding & { readonly ok: true }) | PluginHostRefusal;

export interface NativeProfileRejection {
  readonly operationId: string;
  readonly platform: string;
  readonly code: RejectionCode;
  readonly detail: string;
}

type Table = GenerationTable<NativeProfileBinding, NativeProfileRejection>;

/**
 * Encoding the pair as JSON keeps its parts distinct. With a plain colon between them, `a:b` with
 * `c` and `a` with `b:c` would share one key.
 */
function keyOf(operationId: string, platform: string): string {
  return JSON.stringify([operationId, platform]);
}

export class PluginNativeRegistry {
  readonly #held = new PackageGenerations<Table>(MAX_RETAINED_NATIVE_GENERATIONS);

  load(pluginId: string, generation: number, manifest: unknown): LoadSummary<NativeProfileRejection> {
    const table: Table = new GenerationTable(generation, REJECTION_CODES);
    const rows = manifestValues(manifestProperty(manifest, 'nativeProfiles'));
    const max = PLUGIN_NATIVE_PROFILE_LIMITS.profiles;
    // Too many rows admit none at all, and the package gets one rejection in place of one per row.
    if (rows.length > max) {
      const detail = `a package declares at most ${max} native profiles and this one declares ${rows.length}`;
      table.reject(LIMIT_KEY, { operationId: '', platform: '', code: 'native_profile_malformed', detail });
    } else {
      // Read once from the whole manifest, because the rows are later checked singly and the rule
      // needs the capabilities beside them.
      const capabilities = pluginDeclaredCapabilities(manifest);
      for (const [index, row] of rows.entries()) admitRow(table, pluginId, row, index, capabilities);
    }
    // Held even when nothing was admitted; otherwise `resolve` would call the package unknown
    // instead of giving the reason for the rejected rows.
    this.#held.hold(pluginId, table);
    return table.summary(pluginId);
  }

  revoke(pluginId: string, generation?: number): number {
    return this.#held.revoke(pluginId, generation);
  }

  resolve(
    pluginId: string,
    operationId: string,
    platform: string = process.platform,
    generation?: number,
  ): NativeProfileResolution {
    if (!this.#held.packages.has(pluginId)) {
      return hostRefusal('native_profile_package_unknown', `no native profiles are held for ${pluginId}`);
    }
    const table = this.#held.tableOf(pluginId, generation);
    if (!table) {
      return hostRefusal(
        'native_profile_generation_revoked',
        `generation ${generation} of ${pluginId} is no longer held`,
      );
    }
    const key = keyOf(operationId, platform);
    // Looked up before the rejections because a key can have both: a malformed row and a good one
    // may share operation and platform, and the good one then counts.
    const binding = table.admitted.get(key);
    if (binding) return Object.freeze({ ok: true, ...binding });
    const rejection = table.rejected.get(key);
    if (rejection) return hostRefusal(rejection.code, rejection.detail);
    // Tells a wrong platform from a missing operation. If the operation is admitted for `darwin`
    // only, asking for `win32` gives the platform code. Rejected rows don't count, so an operation
    // whose other rows all failed is reported as undeclared.
    return listOfRows(table.admitted).some((other) => other.operationId === operationId)
      ? hostRefusal('native_profile_platform_absent', `${pluginId} declares ${operationId} on no ${platform} profile`)
      : hostRefusal('native_profile_undeclared', `${pluginId} declares no native profile for ${operationId}`);
  }

  liveGeneration(pluginId: string): number | null {
    return this.#held.liveGeneration(pluginId);
  }

  profilesOf(pluginId: string, generation?: number): readonly NativeProfileBinding[] {
    return listOfRows(this.#held.tableOf(pluginId, generation)?.admitted);
  }

  rejectionsOf(pluginId: string, generation?: number): readonly NativeProfileRejection[] {
    return listOfRows(this.#held.tableOf(pluginId, generation)?.rejected);
  }

  /**
   * Sums over each held generation, not just the newest: a package held in two generations adds 1
   * to `packages`, 2 to `generations` and the rows of both to `admitted`.
   */
  counts() {
    const tables = [...this.#held.packages.values()].flatMap((generations) => [...generations.values()]);
    const rejections = tables.flatMap((table) => listOfRows(table.rejected));
    // Built from the list of codes, so a code without rejections still appears, with 0.
    const byCode = REJECTION_CODES.map((code) => [code, rejections.filter((row) => row.code === code).length]);
    return Object.freeze({
      packages: this.#held.packages.size,
      generations: tables.length,
      admitted: tables.reduce((sum, table) => sum + table.admitted.size, 0),
      duplicates: tables.reduce((sum, table) => sum + table.duplicates, 0),
      rejected: rejections.length,
      byCode: Object.freeze(Object.fromEntries(byCode) as Record<RejectionCode, number>),
    });
  }
}

function admitRow(table: Table, pluginId: string, row: unknown, index: number, capabilities: readonly string[]): void {
  const operationId = declaredText(manifestProperty(row, 'id'));
  const platform = declaredText(manifestProperty(row, 'platform'));
  // Both parts are needed for a real key. A row that lacks either is filed by position, the first
  // as `#0`, where no lookup by operation and platform finds it.
  const key = operationId && platform ? keyOf(operationId, platform) : `#${index}`;
  const rejection = (code: RejectionCode, detail: string) => ({ operationId, platform, code, detail });

  const issue = pluginNativeProfilesIssue({ id: pluginId, capabilities, nativeProfiles: [row] });
  if (issue) {
    const code = DIGEST_ISSUES.includes(issue.key) ? 'native_profile_digest_mismatch' : 'native_profile_malformed';
    return table.reject(key, rejection(code, `the declaration rule refused this row: ${issue.key}`));
  }
  // The cast rests on the rule having found no issue just above; moved before that check, it would
  // vouch for unchecked input.
  const declared = row as PluginNativeProfile;
  const authorityDigest = pluginNativeAuthorityDigest(declared);
  // The digest is computed from the row itself, so a declared value that doesn't fit the content
  // stops the row here. Past this point both are equal, and the binding carries the computed one.
  if (declared.authorityDigest !== authorityDigest) {
    const detail = 'the declared digest is not the digest of the content';
    return table.reject(key, rejection('native_profile_digest_mismatch', detail));
  }
  // The profile is cloned so that freezing doesn't reach into the manifest, and a later change to
  // the manifest doesn't reach the binding.
  const binding: NativeProfileBinding = freezeTree({
    pluginId,
    generation: table.generation,
    operationId,
    platform: declared.platform,
    surface: declared.surface,
    authorityDigest,
    authority: structuredClone(declared.profile),
  });
  // Equal digests make the second row a mere repeat: the first binding stays and `duplicates`
  // grows by 1. With different digests the held binding is removed as well, and neither can be
  // resolved.
  table.admit(key, binding, ({ authorityDigest: held }) =>
    held === authorityDigest
      ? null
      : rejection('native_profile_ambiguous', `two profiles claim this operation: ${held} and ${authorityDigest}`),
  );
}
