/** Turns a plugin's declared target into a file to read, inspect or write. Whoever uses it never sees the catalogue. */
import { access } from 'node:fs/promises';
import { PLUGIN_CONFIG_CST_LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import { decodeConfigText } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { codedError } from '../../services/contract.ts';
import type { PluginConfigTargetCatalogue } from './catalogue.ts';
import type {
  CapturedConfigDescriptor,
  ConfigOperationContract,
  ConfigTargetLocation,
  ConfigTargetPorts,
  PluginConfigTarget,
} from './contract.ts';

/** Of every target, and of a location that names no ceiling of its own. */
const MAX_BYTES = PLUGIN_CONFIG_CST_LIMITS.bytes;

/**
 * What the ports know of one target. An empty `file` makes `resolve` answer null and an empty
 * `label` does the same for `resolveInspect`, so both strings count as conditions as well as data.
 */
export interface ResolvedConfigRow extends Pick<ConfigTargetLocation, 'format'> {
  readonly file: string;
  readonly adapterId?: string | undefined;
  readonly wholeFile: boolean;
  readonly ownedDirectory: boolean;
  readonly label: string;
  /**
   * Left out when the target offers nothing to inspect; its operations can still be resolved.
   */
  readonly inspectPath?: readonly string[] | undefined;
  readonly maxCurrentBytes: number;
  readonly maxStagedBytes: number;
  readonly operations: Readonly<
    Record<string, { readonly path: readonly string[]; readonly contract: ConfigOperationContract }>
  >;
}

/**
 * Asked anew for every question about a target, since the ports keep no row between calls. Null
 * means the plugin has no such target at present.
 */
export type ResolveConfigRow = (pluginId: string, target: PluginConfigTarget) => ResolvedConfigRow | null;
export type PublishConfigText = ConfigTargetPorts['writeAtomic'];

/** A text of the catalogue's targets is changed only through the publisher, which keeps what it displaces. */
export const unavailableDisplacedImagePublisher: PublishConfigText = async () => {
  // The function is async, so this arrives as a rejected promise. Ports built with this publisher
  // still resolve, inspect and read; only a write fails.
  throw codedError('config_target_publisher_unavailable');
};

/**
 * Splits the work in two: the resolving methods ask `resolveRow` and hand out a frozen location,
 * while `read`, `exists` and `writeAtomic` act on the location they are given and do not ask for
 * the row again.
 */
export function createResolvedConfigTargetPorts(
  resolveRow: ResolveConfigRow,
  publish: PublishConfigText,
): ConfigTargetPorts {
  // Looks at own keys only. Without `Object.hasOwn`, an operation id such as 'constructor' would
  // find a member inherited from `Object.prototype` and pass for an operation.
  const operationOf = (row: ResolvedConfigRow | null, operationId: string) =>
    row && Object.hasOwn(row.operations, operationId) ? row.operations[operationId] : undefined;
  // The part shared by locations for operations and for inspection. `adapterId` and `wholeFile`
  // are left out instead of being set to undefined or false, and the path is copied before it is
  // frozen, so the row's own array stays as it was.
  const placeOf = (row: ResolvedConfigRow, path: readonly string[]) => ({
    handle: row.file,
    format: row.format,
    ...(row.adapterId === undefined ? {} : { adapterId: row.adapterId }),
    ...(row.wholeFile ? ({ wholeFile: true } as const) : {}),
    path: Object.freeze([...path]),
    maxCurrentBytes: row.maxCurrentBytes,
    maxStagedBytes: row.maxStagedBytes,
  });
  return {
    resolve(pluginId, target, operationId) {
      const row = resolveRow(pluginId, target);
      const operation = operationOf(row, operationId);
      // One answer for three cases: no row, a row with an empty file, and an operation the row
      // does not list.
      if (!row?.file || !operation) return null;
      // Added here and not in `placeOf`, so a location meant for inspection does not carry it.
      const owned = row.ownedDirectory ? ({ ownedDirectory: true } as const) : {};
      return Object.freeze({ ...placeOf(row, operation.path), ...owned });
    },
    resolveOperationContract: (pluginId, target, operationId) =>
      operationOf(resolveRow(pluginId, target), operationId)?.contract ?? null,
    resolveInspect(pluginId, target) {
      const row = resolveRow(pluginId, target);
      // Needs no operation id: the path comes from the row itself, and the label goes along with
      // it.
      if (!row?.label || !row.inspectPath) return null;
      return Object.freeze({ ...placeOf(row, row.inspectPath), label: row.label });
    },
    async read({ handle, maxCurrentBytes = MAX_BYTES }) {
      let bytes: Uint8Array;
      try {
        // The handle is the file path from the row, and the callback passes it on unchanged. A
        // location without `maxCurrentBytes` is read under the general ceiling.
        ({ bytes } = await readAuthorizedFileBounded(handle, (path) => path, maxCurrentBytes));
      } catch (error) {
        // A file that does not exist yet is an ordinary state and reads as null. Other failures, a
        // denied permission for example, must reach the caller, or an unreadable file would look
        // like an absent one.
        if (isNotFound(error)) return null;
        throw error;
      }
      try {
        // Decoded in a `try` of its own, so that a failed read is not reported as an encoding
        // error, nor bad bytes as a failed read.
        return decodeConfigText(bytes);
      } catch {
        throw codedError('EILSEQ', 'The configuration file is not UTF-8');
      }
    },
    // Every failure of `access` counts as false, not only a missing file. `read` is stricter and
    // throws for the others.
    exists: ({ handle }) =>
      access(handle).then(
        () => true,
        () => false,
      ),
    async writeAtomic(location, text, change) {
      // Counts UTF-8 bytes, not characters: 'é' has a length of 1 but takes 2 bytes. A text of
      // exactly `maxStagedBytes` passes; a longer one is refused before the publisher is called.
      if (utf8Length(text) > location.maxStagedBytes) {
        throw codedError('EFBIG', 'Config target replacement exceeds its catalogue ceiling');
      }
      await publish(location, text, change);
    },
  };
}

export interface SignedConfigTargetPorts extends ConfigTargetPorts {
  providerForAdapter(adapterId: string): CapturedConfigDescriptor | null;
  adoptDescriptors: PluginConfigTargetCatalogue['adoptDescriptors'];
}

/**
 * Builds the ports over a catalogue. The generation and the block are looked up at each
 * resolution, so a change in either takes effect with the next call. Without a `publish` argument
 * every write within the ceiling is rejected.
 */
export function createSignedConfigTargetPorts(
  catalogue: PluginConfigTargetCatalogue,
  admittedGenerationFor: (pluginId: string) => number | null,
  isBlocked: (pluginId: string, targetId: string) => boolean = () => false,
  publish: PublishConfigText = unavailableDisplacedImagePublisher,
): SignedConfigTargetPorts {
  const resolveRow: ResolveConfigRow = (pluginId, target) => {
    // Comes before the catalogue is asked, so a blocked target looks just like one that does not
    // exist.
    if (isBlocked(pluginId, target.id)) return null;
    const resolution = catalogue.resolve({
      admittedGeneration: admittedGenerationFor(pluginId),
      coordinate: target.catalog,
      contractDigest: target.contractDigest,
      operations: target.operations,
    });
    // The catalogue's reason for refusing is dropped here; callers see only null.
    if (!resolution.ok) return null;
    const { entry, binding } = resolution;
    // Undefined when the binding has no descriptor; `wholeFile` and `ownedDirectory` are then both
    // false. At most one of them can be true.
    const ownership = binding.descriptor?.adapter.ownership;
    // Renames each selector to the path the ports use: `{ 'replace-owned': { selector: ['mcp',
    // 'vorn'], contract } }` becomes `{ 'replace-owned': { path: ['mcp', 'vorn'], contract } }`.
    // The selector is copied first, because freezing it directly would freeze the catalogue's
    // array.
    const operations = Object.entries(binding.operations).map(([id, { selector, contract }]) => [
      id,
      Object.freeze({ path: Object.freeze([...selector]), contract }),
    ]);
    return Object.freeze<ResolvedConfigRow>({
      file: binding.location,
      format: entry.format,
      adapterId: binding.adapterId,
      wholeFile: ownership === 'owned-file',
      ownedDirectory: ownership === 'owned-directory',
      label: entry.label,
      inspectPath: binding.inspectSelector ? [...binding.inspectSelector] : undefined,
      maxCurrentBytes: MAX_BYTES,
      maxStagedBytes: MAX_BYTES,
      operations: Object.freeze(Object.fromEntries(operations)),
    });
  };
  return {
    ...createResolvedConfigTargetPorts(resolveRow, publish),
    // Wrapped in a function so that the method still runs with the catalogue as its `this`.
    providerForAdapter: (adapterId) => catalogue.providerForAdapter(adapterId),
    adoptDescriptors: (sources, homeDir) => catalogue.adoptDescriptors(sources, homeDir),
  };
}

export interface ProtectedConfigSaveOwner {
  readonly installationId: string;
  readonly packageDigest: string;
  readonly catalogueDigest: string;
}

/** Who owns a target whose protected document is saved; null unless that file still holds the target. */
export function protectedConfigSaveOwner(
  catalogue: PluginConfigTargetCatalogue,
  admittedGenerationFor: (pluginId: string) => number | null,
  installationIdFor: (pluginId: string) => string | null,
  packageDigestFor: (pluginId: string) => string | null,
): (
  pluginId: string,
  localId: string,
  request: { readonly targetKey: string; readonly targetPath: string },
) => ProtectedConfigSaveOwner | null {
  // The local id is part of the signature but has no say in the answer.
  return (pluginId, _localId, { targetKey, targetPath }) => {
    // Checked before the ids are looked up: a target that has moved to another file has no owner
    // here, whatever the plugin's installation says.
    if (!catalogue.isCurrentLocation(targetKey, targetPath, admittedGenerationFor(pluginId))) return null;
    const installationId = installationIdFor(pluginId);
    const packageDigest = packageDigestFor(pluginId);
    const catalogueDigest = catalogue.digest();
    // An empty string counts as missing, just as null does. The owner is given whole or not at
    // all.
    if (!installationId || !packageDigest || !catalogueDigest) return null;
    return Object.freeze({ installationId, packageDigest, catalogueDigest });
  };
}
