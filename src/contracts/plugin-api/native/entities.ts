/** Something that a tool listed, such as a context or a project. The plugin holds a ref; its coordinates stay hidden. */
import { isNativeEntityDisplayName } from '../agents/native-entity-names.ts';
import { freezeTree } from '../contracts/freeze-tree.ts';
import { ownRow } from '../contracts/own.ts';
import { isMintedPluginRefHandle, isPluginRefRevision } from '../contracts/refs.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { matching, recordOf, shape, text, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_NATIVE_ENTITY_LIMITS = Object.freeze({
  /** Compose files of one project. */
  files: 8,
  displayNameLength: 256,
  hiddenFields: 12,
  hiddenLength: 16_384,
});

export type PluginNativeEntityType = 'docker.context' | 'docker.compose-project' | 'kubernetes.context';

export interface PluginNativeEntityTypeRow {
  /** What a projector calls an entity of this type. */
  readonly kind: string;
  /** Those that list it. */
  readonly projectors: readonly string[];
  /** What its generation is computed from, so that one that has changed since it was listed is noticed. */
  readonly source: 'docker-context' | 'docker-compose' | 'kubeconfig';
  /** The type of the entity within which it is listed. */
  readonly scopedBy?: PluginNativeEntityType;
}

export const PLUGIN_NATIVE_ENTITY_TYPES: Readonly<Record<PluginNativeEntityType, PluginNativeEntityTypeRow>> =
  freezeTree({
    'docker.context': { kind: 'context', projectors: ['docker.contexts@1'], source: 'docker-context' },
    'docker.compose-project': {
      kind: 'compose-project',
      projectors: ['docker.compose-projects@1'],
      source: 'docker-compose',
      scopedBy: 'docker.context',
    },
    'kubernetes.context': { kind: 'context', projectors: ['kubernetes.contexts@1'], source: 'kubeconfig' },
  });

export function isNativeEntityType(value: unknown): value is PluginNativeEntityType {
  return ownRow(PLUGIN_NATIVE_ENTITY_TYPES, value) !== undefined;
}

export function nativeEntityTypeOfProjector(projectorId: string, kind: string): PluginNativeEntityType | null {
  const types = Object.entries(PLUGIN_NATIVE_ENTITY_TYPES);
  const [type] = types.find(([, row]) => row.kind === kind && row.projectors.includes(projectorId)) ?? [];
  return isNativeEntityType(type) ? type : null;
}

const MAX_KIND_LENGTH = 48;
const NEVER_SHOWN = ['generation', 'context'];

/** Absolute, so that no file can be read as an option or as standard input. */
const isComposeFile = textLike(/^(?:\/|[A-Za-z]:[\\/]|\\\\)\P{Cc}+$/u, 4096);

const isEntityName = textLike(/^(?!-)\P{Cc}+$/u, PLUGIN_NATIVE_ENTITY_LIMITS.displayNameLength);

export const isLocalDependencyId = text(1, 128);
export const isNativeEntityKind = text(1, MAX_KIND_LENGTH);

export const isNativeEntityRef = shape({
  handle: isMintedPluginRefHandle,
  localDependencyId: isLocalDependencyId,
  entityKind: isNativeEntityKind,
  displayName: isNativeEntityDisplayName,
  revision: isPluginRefRevision,
});
export type NativeEntityRef = Tested<typeof isNativeEntityRef>;

/** What the window puts in the place of a ref before the host sees the call. */
export const isNativeEntityBindingPayload = shape({
  projector: text(1, 80),
  kind: isNativeEntityKind,
  hidden: recordOf(
    matching(/^[A-Za-z_]\w{0,63}$/),
    text(0, PLUGIN_NATIVE_ENTITY_LIMITS.hiddenLength),
    PLUGIN_NATIVE_ENTITY_LIMITS.hiddenFields,
  ),
});
export type NativeEntityBindingPayload = Tested<typeof isNativeEntityBindingPayload>;

/** The files that a Compose project's hidden fields list, or null when they are no valid list. */
export function pluginNativeComposeFiles(hidden: unknown): readonly string[] | null {
  const listed = isRecord(hidden) ? hidden['configFiles'] : undefined;
  const files = (typeof listed === 'string' ? listed : '')
    .split(',')
    .map((file) => file.trim())
    .filter(Boolean);
  const valid = files.length > 0 && files.length <= PLUGIN_NATIVE_ENTITY_LIMITS.files && files.every(isComposeFile);
  return valid ? files : null;
}

/** The arguments that name an entity. Each value shares one argument with its option, so none is read as another. */
export function pluginNativeEntityArgv(type: string, hidden: unknown): readonly string[] | null {
  const name = isRecord(hidden) ? hidden['name'] : undefined;
  if (!isEntityName(name)) return null;
  if (type === 'docker.context' || type === 'kubernetes.context') return [`--context=${name}`];
  const files = type === 'docker.compose-project' ? pluginNativeComposeFiles(hidden) : null;
  return files && [...files.map((file) => `--file=${file}`), `--project-name=${name}`];
}

/** What the window may draw of one hidden field. */
export function pluginNativeEntityDisplayText(projector: string, hidden: unknown, field: string): string | null {
  if (!isRecord(hidden) || !Object.hasOwn(hidden, field) || NEVER_SHOWN.includes(field)) return null;
  if (field === 'configFiles' && PLUGIN_NATIVE_ENTITY_TYPES['docker.compose-project'].projectors.includes(projector)) {
    return pluginNativeComposeFiles(hidden)?.join(' · ') ?? '';
  }
  const value = ownRow(hidden, field);
  return typeof value === 'string' ? value : null;
}
