/** Bytes that the window makes for a plugin go into the host's spool, and the plugin gets a ref. A failure leaves nothing. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginRefRegistry, PluginRefSpec } from '../ref-registry.ts';

/** A message of this size holds up no other. */
export const CHUNK_BYTES = 64 * 1024;

/** A plugin closes a resource in the host, and the window never hears of it: so only its latest snapshots are kept. */
const KEPT_SNAPSHOTS = 64;

/**
 * One upload is a begin, then its appends in sequence, then a seal or an abort; the ticket from
 * the begin ties them together.
 */
export interface GeneratedResourceApi {
  beginEditorSnapshot(byteLength: number, principal: PluginPrincipal): Promise<string>;
  appendEditorSnapshot(
    ticket: string,
    sequence: number,
    bytes: Uint8Array,
    principal: PluginPrincipal,
  ): Promise<unknown>;
  sealEditorSnapshot(ticket: string, digest: string, principal: PluginPrincipal): Promise<PluginRef>;
  abortEditorSnapshot(ticket: string, principal: PluginPrincipal): Promise<unknown>;
  closeResource(resource: PluginRef, principal: PluginPrincipal): Promise<unknown>;
}

type Bytes = Uint8Array<ArrayBuffer>;

/** Room is taken for `byteLength` before the bytes are made. */
export interface GeneratedSource {
  readonly byteLength: number;
  bytes(): Bytes | Promise<Bytes>;
}

/** Throws when what is being sealed has changed. */
type StillCurrent = () => void;

export interface ResourceOwner {
  readonly registry: PluginRefRegistry;
  readonly api: GeneratedResourceApi;
  readonly principal: PluginPrincipal;
}

/**
 * Serves as the handler for failures that must not hide an earlier one, and as the check for
 * callers that have nothing to compare.
 */
const ignore = (): void => undefined;

/**
 * The ticket in `open` is shared by `fill` and `abort`, and it is cleared once it is sealed or
 * given up. So a reservation can be filled once at most, and `abort` may be called at any time and
 * more than once.
 */
export async function reserveGeneratedResource(
  api: GeneratedResourceApi,
  byteLength: number,
  principal: PluginPrincipal,
) {
  let open: string | undefined = await api.beginEditorSnapshot(byteLength, principal);
  async function abort(): Promise<void> {
    const ticket = open;
    // Cleared before the await, so that a second call made meanwhile finds no ticket and does not
    // abort it again.
    open = undefined;
    if (ticket !== undefined) await api.abortEditorSnapshot(ticket, principal).catch(ignore);
  }
  async function fill(bytes: Bytes, stillCurrent: StillCurrent = ignore): Promise<PluginRef> {
    const ticket = open;
    if (ticket === undefined) throw new Error('spool_ticket_closed');
    try {
      // Bytes of another length than the one announced at the begin are refused before a chunk is
      // sent.
      if (bytes.length !== byteLength) throw new Error('spool_bytes_malformed');
      // `at` moves in whole chunks, so the division gives 0, 1, 2 and so on. For 150,000 bytes the
      // offsets are 0, 65,536 and 131,072, and the last chunk has 18,928 bytes. Zero bytes send no
      // chunk and go straight to the seal.
      for (let at = 0; at < byteLength; at += CHUNK_BYTES) {
        await api.appendEditorSnapshot(ticket, at / CHUNK_BYTES, bytes.slice(at, at + CHUNK_BYTES), principal);
      }
      // The appends took time, so the source is checked again before a digest is computed and
      // sealed.
      stillCurrent();
      const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
      const hex = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
      const sealed = await api.sealEditorSnapshot(ticket, `sha256:${hex}`, principal);
      // Cleared only after the seal has succeeded: the `finally` then does nothing, while a failed
      // seal still has its ticket aborted.
      open = undefined;
      return sealed;
    } finally {
      await abort();
    }
  }
  return { fill, abort };
}

export async function sealGeneratedResource(
  api: GeneratedResourceApi,
  source: GeneratedSource,
  principal: PluginPrincipal,
  stillCurrent?: StillCurrent,
): Promise<PluginRef> {
  const reservation = await reserveGeneratedResource(api, source.byteLength, principal);
  try {
    // The bytes are made after the begin was accepted. If making them throws, `fill` has not run,
    // and the `abort` below is what gives the ticket back.
    return await reservation.fill(await source.bytes(), stillCurrent);
  } finally {
    await reservation.abort();
  }
}

/** Seals the sources and records them as the plugin's, all or none. The host's resource closes with its record. */
export async function publishGeneratedResources(
  { registry, api, principal }: ResourceOwner,
  sources: readonly GeneratedSource[],
  held: Pick<PluginRefSpec, 'payload' | 'scope' | 'retention'>,
  stillCurrent: StillCurrent,
): Promise<PluginRef[]> {
  const close = (resource: PluginRef): Promise<unknown> => api.closeResource(resource, principal).catch(ignore);
  // Places for all the records are reserved before the first byte is sent to the host.
  const reservation = registry.reserve('ResourceRef', sources.length);
  const sealed: PluginRef[] = [];
  try {
    for (const source of sources) {
      const { handle, revision } = await sealGeneratedResource(api, source, principal, stillCurrent);
      sealed.push({ handle, revision });
    }
    // Nothing is awaited between this check and the publish, so no edit can slip in between them.
    // It also covers changes made during the last digest and seal.
    stillCurrent();
    reservation.publish((_handle, _revision, index) => {
      const resource = sealed[index]!;
      return { ...held, dto: resource, adopted: resource, onClose: () => close(resource) };
    });
    return sealed;
  } catch (error) {
    // Only resources that were sealed are listed here; the one that failed had its ticket aborted
    // in its own `finally`.
    await Promise.all(sealed.map(close));
    throw error;
  } finally {
    reservation.cancel();
  }
}

export async function publishOwnBufferSnapshot(
  text: string,
  documentRevision: number,
  stillCurrent: StillCurrent,
  owner: ResourceOwner,
): Promise<PluginRef> {
  // Own snapshots are told from other resources by the `documentRevision` that this function puts
  // in their payload.
  const snapshots = [...owner.registry.records.values()].filter(
    ({ kind, payload }) => kind === 'ResourceRef' && 'documentRevision' in membersOf(payload),
  );
  // Makes room for the new one: the slice ends 63 before the end, so 70 snapshots lose their first
  // 7, and 63 or fewer lose none. It counts on the registry giving its records oldest first.
  for (const { handle } of snapshots.slice(0, 1 - KEPT_SNAPSHOTS)) owner.registry.close('ResourceRef', handle);
  // Both members must measure the same encoding, since `fill` refuses bytes whose length differs
  // from `byteLength`.
  const source = { byteLength: utf8Length(text), bytes: () => new TextEncoder().encode(text) };
  return (await publishGeneratedResources(owner, [source], { payload: { documentRevision } }, stillCurrent))[0]!;
}

export async function publishEditorSnapshot(
  path: string,
  editor: { revisionOf(path: string): number; readAt(path: string): string | null },
  owner: ResourceOwner,
): Promise<PluginRef> {
  // The revision is read before the text and compared after it, so that the text is not recorded
  // under a revision it does not belong to. The same check then goes down with the upload and runs
  // again after the chunks and before the publish.
  const revision = editor.revisionOf(path);
  const text = editor.readAt(path);
  if (text === null) throw new Error('invalid_document_ref: that document is not open any more');
  const stillCurrent = (): void => {
    if (editor.revisionOf(path) !== revision) throw new Error('document_revision_conflict');
  };
  stillCurrent();
  return publishOwnBufferSnapshot(text, revision, stillCurrent, owner);
}
