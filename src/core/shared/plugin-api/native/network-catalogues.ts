/** The product's lists of the launches whose network addresses the host can read. */
import { parseJsonObject } from '#contracts/plugin-api/sidecars/json-object.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { admitCatalogue } from './catalogue-rows.ts';
import { PROCESS_EXTRACTORS, SIDECAR_EXTRACTORS, type NativeLaunchParameter } from './launch-parameters.ts';

export interface NativeNetworkSidecarRow {
  readonly packageId: string;
  readonly sidecarId: string;
  readonly operation: string;
  readonly extractor: keyof typeof SIDECAR_EXTRACTORS;
}

export interface NativeNetworkProcessRow {
  readonly packageId: string;
  readonly executable: string;
  readonly extractor: keyof typeof PROCESS_EXTRACTORS;
}

const code = 'native_network_catalogue_invalid';
const catalogueText = textLike(/^[A-Za-z0-9][\w.:/+-]*$/, 128);
/**
 * Accepts the names of a table's extractors, so one added to the table can be named by a row
 * without a change here.
 */
const keyOf = <Table extends object>(table: Table) => oneOf(...(Object.keys(table) as (keyof Table & string)[]));

export function admitNativeNetworkSidecarCatalogue(rows?: readonly unknown[]): readonly NativeNetworkSidecarRow[] {
  const members = {
    packageId: catalogueText,
    sidecarId: catalogueText,
    operation: catalogueText,
    extractor: keyOf(SIDECAR_EXTRACTORS),
  };
  return admitCatalogue(rows, { code, members: () => members, key: ['packageId', 'sidecarId', 'operation'] });
}

export function admitNativeNetworkProcessCatalogue(rows?: readonly unknown[]): readonly NativeNetworkProcessRow[] {
  const members = { packageId: catalogueText, executable: catalogueText, extractor: keyOf(PROCESS_EXTRACTORS) };
  return admitCatalogue(rows, { code, members: () => members, key: ['packageId', 'executable'] });
}

/** None for a call that is not listed or can't be read. A `sidecarId` of null stands for any of the package. */
export function nativeSidecarCallParameters(
  packageId: string,
  sidecarId: string | null,
  body: unknown,
  catalogue: readonly NativeNetworkSidecarRow[] = [],
): NativeLaunchParameter[] {
  const rows = catalogue.filter(
    (row) => row.packageId === packageId && (sidecarId === null || row.sidecarId === sidecarId),
  );
  // The body is parsed only when the catalogue has rows for this package and sidecar. A null
  // envelope leaves the operation undefined, which matches no row.
  const envelope = rows.length > 0 ? parseJsonObject(body) : null;
  // With a `sidecarId` of null, rows of several sidecars may share an operation; the first in the
  // catalogue then decides the extractor.
  const row = rows.find(({ operation }) => operation === envelope?.['operation']);
  return row ? SIDECAR_EXTRACTORS[row.extractor](membersOf(envelope?.['payload'])) : [];
}

/**
 * Gives the last segment of the path: '/usr/bin/git' becomes 'git'. On Windows both kinds of slash
 * separate, case is dropped and so is a final '.exe', so 'C:\Tools\Git.EXE' becomes 'git' too.
 */
export function executableName(command: string, platform: string): string {
  if (platform !== 'win32') return command.slice(command.lastIndexOf('/') + 1);
  return (command.split(/[\\/]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '');
}

/** Null when no rule applies to the package. One that has rows may launch only what they list. */
export function nativeProcessLaunchParameters(
  packageId: string,
  command: string,
  args: readonly string[],
  platform: string,
  catalogue: readonly NativeNetworkProcessRow[] = [],
): NativeLaunchParameter[] | 'unreadable' | null {
  const rows = catalogue.filter((row) => row.packageId === packageId);
  if (rows.length === 0) return null;
  // The comparison is exact, so a row meant to match on Windows must name its executable in lower
  // case.
  const row = rows.find(({ executable }) => executable === executableName(command, platform));
  // An unlisted executable and an extractor's null both end as 'unreadable'. An empty list is
  // kept: `git status` gives [], while ssh with neither a destination nor a jump host is
  // unreadable.
  return (row && PROCESS_EXTRACTORS[row.extractor](args)) ?? 'unreadable';
}
