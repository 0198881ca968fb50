/** What a window asks in a plugin's name about its roots, snapshots, streams and chosen files. The principal comes last. */
import { isPluginOpaqueRef, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import {
  GENERATED_RESOURCE_CHUNK_BYTES,
  MAX_PLUGIN_TARGET_WRITE_BYTES,
  type PluginResourceTextOpened,
  type PluginRootLocation,
  type PluginRootTextWriteOptions,
  type PluginTextStreamPage,
} from '../../../plugin-api/resources/records.ts';
import { PLUGIN_ROOT_FACT_LIMITS, isPluginRootFactNames } from '../../../plugin-api/resources/root-facts.ts';
import { FILE_ENCODINGS } from '../../files/encodings.ts';
import { MAX_TEXT_FILE_BYTES } from '../../files/limits.ts';
import { bulkRequest, request } from '../channel.ts';
import {
  bytes,
  flag,
  having,
  longText,
  oneOf,
  optional,
  record,
  recordOf,
  text,
  wholeNumber,
  type Check,
} from '../checks.ts';
import { filePath, lineEnding, publishBefore } from '../file-arguments.ts';
import type { LongText } from '../long-text.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const ref: Check<PluginRef> = (value, field) => (isPluginOpaqueRef(value) ? null : `${field} must be a ref`);
/** Whether it stays inside its root is the root's question. */
const location = text({ max: 32_767 });
const ticket = text({ min: 1, max: 64 });
const count = wholeNumber({ min: 0 });
const facts = having(
  recordOf(ref, { maxKeys: PLUGIN_ROOT_FACT_LIMITS.facts, maxKeyLength: 64 }),
  (bound) => isPluginRootFactNames(Object.keys(bound)),
  'has a name that no fact may have',
);

/** Idempotent, and answered also when the window has left its project or the plugin has been switched off. */
function closing(name: string) {
  return request<(ref: PluginRef, principal: Principal) => void>(name, [ref, principal], { binding: 'window' });
}

export const pluginRootChannels = {
  /** A directory that the plugin's manifest declares below the home directory. */
  admitProductRoot: request<(declaredPath: string, principal: Principal) => PluginRef>('root-fs:product-root', [
    filePath,
    principal,
  ]),
  /** A folder that the person dropped on the plugin's view, as a read-only root. */
  adoptDroppedRoot: request<(path: string, principal: Principal) => PluginRef>('root-fs:adopt-dropped', [
    filePath,
    principal,
  ]),
  closeDroppedRoot: closing('root-fs:close-dropped'),
  locateInRoots: request<(path: string, principal: Principal) => PluginRootLocation | null>('root-fs:locate', [
    filePath,
    principal,
  ]),
  /** A host path, for the window alone: never hand it to the plugin. */
  workspaceRootLocation: request<(root: PluginRef, principal: Principal) => string>('root-fs:root-location', [
    ref,
    principal,
  ]),
  /** The same of a place inside the root. */
  resolveInWorkspaceRoot: request<(root: PluginRef, relativePath: string, principal: Principal) => string>(
    'root-fs:resolve',
    [ref, location, principal],
  ),
  writeTextInRoot: bulkRequest<
    (
      root: PluginRef,
      relativePath: string,
      text: LongText,
      options: PluginRootTextWriteOptions | undefined,
      principal: Principal,
    ) => void
  >('root-fs:write-text', [
    ref,
    location,
    longText(MAX_TEXT_FILE_BYTES),
    optional(
      record({
        encoding: optional(oneOf(...FILE_ENCODINGS)),
        eol: optional(lineEnding),
        publishBefore: optional(publishBefore),
        secret: optional(flag),
        facts: optional(facts),
      }),
    ),
    principal,
  ]),
};

export const pluginResourceChannels = {
  snapshotResource: request<(root: PluginRef, relativePath: string, principal: Principal) => PluginRef>(
    'resource:snapshot',
    [ref, location, principal],
  ),
  closeResource: closing('resource:close'),
  /** Answers a ticket. Append chunks of at most `GENERATED_RESOURCE_CHUNK_BYTES` from 0 on; abort on any failure. */
  beginEditorSnapshot: request<(bytes: number, principal: Principal) => string>('resource:editor-begin', [
    count,
    principal,
  ]),
  appendEditorSnapshot: request<(ticket: string, sequence: number, bytes: Uint8Array, principal: Principal) => void>(
    'resource:editor-append',
    [ticket, count, bytes(GENERATED_RESOURCE_CHUNK_BYTES), principal],
  ),
  /** The digest is "sha256:" and 64 hexadecimal digits. */
  sealEditorSnapshot: request<(ticket: string, digest: string, principal: Principal) => PluginRef>(
    'resource:editor-seal',
    [ticket, text({ max: 128 }), principal],
  ),
  abortEditorSnapshot: request<(ticket: string, principal: Principal) => void>(
    'resource:editor-abort',
    [ticket, principal],
    { binding: 'window' },
  ),
  readResourceBase64: bulkRequest<(resource: PluginRef, principal: Principal) => LongText>('resource:read-base64', [
    ref,
    principal,
  ]),

  openResourceText: request<(resource: PluginRef, principal: Principal) => PluginResourceTextOpened>(
    'resource:text-open',
    [ref, principal],
  ),
  /** At least one line, and fewer than were asked where they are long. */
  readResourceTextLines: request<(stream: PluginRef, start: number, count: number, principal: Principal) => string[]>(
    'resource:text-lines',
    [ref, count, count, principal],
  ),
  closeResourceText: closing('resource:text-close'),

  /** Puts a PNG that the host has drawn for the plugin on the clipboard. */
  copyResourceImage: request<(resource: PluginRef, principal: Principal) => void>('resource:copy-image', [
    ref,
    principal,
  ]),

  textStreamRead: request<(stream: PluginRef, cursor: number, principal: Principal) => PluginTextStreamPage>(
    'text-stream:read',
    [ref, count, principal],
  ),
  /** Whether there is text beyond the cursor, or will be none; false when the time ran out. */
  textStreamWait: request<(stream: PluginRef, cursor: number, timeoutMs: number, principal: Principal) => boolean>(
    'text-stream:wait',
    [ref, count, count, principal],
  ),
  textStreamClose: closing('text-stream:close'),
};

/** The window spends the person's gesture before it asks for a dialog. Both dialogs answer null when cancelled. */
export const pluginTargetChannels = {
  pickFileTarget: request<(principal: Principal) => PluginRef | null>('targets:pick-file', [principal]),
  /** A file that the person dropped on the plugin's view, as if they had picked it. */
  adoptDroppedFile: request<(path: string, principal: Principal) => PluginRef>('targets:adopt-dropped', [
    filePath,
    principal,
  ]),
  describePickedFile: request<(picked: PluginRef, principal: Principal) => { readonly displayName: string }>(
    'targets:describe-picked',
    [ref, principal],
  ),
  pickSaveTarget: request<(suggestedName: string, principal: Principal) => PluginRef | null>('targets:pick-save', [
    text({ max: 1024 }),
    principal,
  ]),
  /** Spends the target and answers the saved location. Close both. */
  writeSaveTarget: bulkRequest<(target: PluginRef, text: LongText, principal: Principal) => PluginRef>(
    'targets:write',
    [ref, longText(MAX_PLUGIN_TARGET_WRITE_BYTES), principal],
  ),
  /** The same with the bytes of a snapshot. */
  writeResourceToTarget: request<(target: PluginRef, resource: PluginRef, principal: Principal) => PluginRef>(
    'targets:write-resource',
    [ref, ref, principal],
  ),
  /** Shows the person where a save landed. */
  revealSavedLocation: request<(saved: PluginRef, principal: Principal) => void>('targets:reveal-saved', [
    ref,
    principal,
  ]),
  closeFileTarget: closing('targets:close'),
};
