/*
 * Turns an enclosure into rows that pair each host folder with the name it gets inside, and
 * answers questions about those rows. Building the table checks every root and throws on the first
 * bad one, so the lookups can compare paths without cleaning them again. A lookup picks the
 * innermost row, and the contained name of a file follows from that row.
 */
import { isInsideFsPath, isSameFsPath, pathForPlatform } from '../../../platform/paths/comparable-path.ts';
import type { Enclosure } from '../../../platform/containment/contract.ts';
import { containedVirtualPaths } from '../launch/virtual-paths.ts';
import { ContainmentBackendError, type MountRow, refuseEnclosure } from './contract.ts';

/**
 * With the `u` flag a proper surrogate pair is one character and passes; only a lone half is
 * caught, beside control characters.
 */
const UNPRINTABLE = /[\p{Cc}\p{Cs}]/u;

/** Absolute, printable, and without a step up. */
export function isTrustedPath(target: string, platform: NodeJS.Platform): boolean {
  // The search for two dots is plain text, so a folder named `a..b` is refused as well.
  return pathForPlatform(platform).isAbsolute(target) && !target.includes('..') && !UNPRINTABLE.test(target);
}

/** The folders of an enclosure and the names they get; those inside the workspace last. */
export function containmentMountTable(enclosure: Enclosure, platform: NodeJS.Platform): readonly MountRow[] {
  const { workspaceRoot, ephemeralHome, privateTemp, runtimeClosure, sealedInputs = [] } = enclosure;
  const { workspace, home, temp, runtime, inputs } = containedVirtualPaths(platform);
  const { sep } = pathForPlatform(platform);
  // Only closure rows mark where programs start from, so a table without one would have no place
  // for the program.
  if (runtimeClosure.length === 0) refuseEnclosure('the enclosure names no runtime closure');
  const rows: readonly MountRow[] = [
    ...runtimeClosure.map((host, index): MountRow => ({
      host,
      virtual: `${runtime}${sep}${index}`,
      writable: false,
      closure: true,
    })),
    ...sealedInputs.map((host, index) => ({ host, virtual: `${inputs}${sep}${index}`, writable: false })),
    { host: workspaceRoot, virtual: workspace, writable: enclosure.readOnlyWorkspace !== true },
    { host: ephemeralHome, virtual: home, writable: true },
    { host: privateTemp, virtual: temp, writable: true },
    ...overlayRows(enclosure, platform),
  ];
  // Runtime, inputs, workspace and overlays all pass through here, so no kind of row escapes the
  // check of its root.
  return Object.freeze(
    rows.map((row) => {
      const host = withoutTrailingSeparator(row.host, platform);
      if (!isCanonicalRoot(host, platform)) refuseEnclosure(`root ${row.host} is not canonical`);
      return Object.freeze({ ...row, host });
    }),
  );
}

/**
 * With the workspace at `/w`, the folder `/w/.git` gets the contained workspace path plus `/.git`,
 * so the overlay lands exactly on the folder it covers.
 */
function overlayRows({ workspaceRoot, readOnlyWithin = [] }: Enclosure, platform: NodeJS.Platform): MountRow[] {
  const { sep } = pathForPlatform(platform);
  const root = withoutTrailingSeparator(workspaceRoot, platform);
  return readOnlyWithin.map((given) => {
    const host = withoutTrailingSeparator(given, platform);
    // The separator keeps siblings out: for the root `/w`, both `/w2/x` and `/w` itself are
    // refused.
    if (!host.startsWith(root + sep)) refuseEnclosure(`read-only root ${given} is not inside the isolated workspace`);
    const virtual = containedVirtualPaths(platform).workspace + host.slice(root.length);
    return { host, virtual, writable: false, overlay: true };
  });
}

/**
 * A lone `/` stays as it is, so that the check of the root can still recognise and refuse it.
 */
function withoutTrailingSeparator(target: string, platform: NodeJS.Platform): string {
  const { sep } = pathForPlatform(platform);
  return target.length > 1 && target.endsWith(sep) ? target.slice(0, -1) : target;
}

/** The root of a file system is none: it would show the whole machine. */
function isCanonicalRoot(host: string, platform: NodeJS.Platform): boolean {
  const rules = pathForPlatform(platform);
  return isTrustedPath(host, platform) && rules.normalize(host) === host && rules.dirname(host) !== host;
}

/** The innermost folder that holds a host path. */
export function owningRow(rows: readonly MountRow[], target: string, platform: NodeJS.Platform): MountRow | undefined {
  // All rows left here hold the target, so the longest host is the deepest: for `/w/.git/config`,
  // `/w/.git` beats `/w`. The sort is stable, so of two rows with equally long hosts the earlier
  // one wins.
  return rows
    .filter(({ host }) => isInsideFsPath(target, host, platform))
    .toSorted((left, right) => right.host.length - left.host.length)[0];
}

/** The name under which a contained program sees a host path. */
export function virtualPath(rows: readonly MountRow[], target: string, platform: NodeJS.Platform): string {
  const row = owningRow(rows, target, platform);
  if (row === undefined) refuseOutside(target);
  // The rest of the path keeps its leading separator: `/usr/bin/node` in a row for `/usr` becomes
  // the virtual name plus `/bin/node`.
  return isSameFsPath(target, row.host) ? row.virtual : row.virtual + target.slice(row.host.length);
}

export function refuseOutside(file: string): never {
  throw new ContainmentBackendError('containment_backend_path_outside_enclosure', `${file} is not in the closure`);
}
