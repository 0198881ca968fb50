/** Something that a tool listed, such as a context or a project. The plugin holds a ref; its coordinates stay hidden. */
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

/** Each type of entity, with the projectors that list it. */
export const PLUGIN_NATIVE_ENTITY_TYPES = Object.freeze({
  'docker.context': Object.freeze({ projectors: Object.freeze(['docker.contexts@1']) }),
  'docker.compose-project': Object.freeze({ projectors: Object.freeze(['docker.compose-projects@1']) }),
  'kubernetes.context': Object.freeze({ projectors: Object.freeze(['kubernetes.contexts@1']) }),
});

const MAX_KIND_LENGTH = 48;
const NEVER_SHOWN = ['generation', 'context'];

/** Absolute, so that no file can be read as an option or as standard input. */
const isComposeFile = textLike(/^(?:\/|[A-Za-z]:[\\/]|\\\\)\P{Cc}+$/u, 4096);

export const isNativeEntityRef = shape({
  handle: isMintedPluginRefHandle,
  localDependencyId: text(1, 128),
  entityKind: text(1, MAX_KIND_LENGTH),
  displayName: textLike(/^\P{Cc}+$/u, PLUGIN_NATIVE_ENTITY_LIMITS.displayNameLength),
  revision: isPluginRefRevision,
});
export type NativeEntityRef = Tested<typeof isNativeEntityRef>;

/** What the window puts in the place of a ref before the host sees the call. */
export const isNativeEntityBindingPayload = shape({
  projector: text(1, 80),
  kind: text(1, MAX_KIND_LENGTH),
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

/** What the window may draw of one hidden field. */
export function pluginNativeEntityDisplayText(projector: string, hidden: unknown, field: string): string | null {
  if (!isRecord(hidden) || !Object.hasOwn(hidden, field) || NEVER_SHOWN.includes(field)) return null;
  if (field === 'configFiles' && PLUGIN_NATIVE_ENTITY_TYPES['docker.compose-project'].projectors.includes(projector)) {
    return pluginNativeComposeFiles(hidden)?.join(' · ') ?? '';
  }
  const value = ownRow(hidden, field);
  return typeof value === 'string' ? value : null;
}
