/** The refs by which a plugin points at an open document, at a range of it, or at what its Markdown rule matched. */
import { forgetClosedServiceRefChild } from '#core/shared/plugin-api/services/holdings/children.ts';
import { PluginRefRefusedError, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRefRecord, PluginRefRegistry } from '../ref-registry.ts';

/** Long enough for a dialog or a model's answer. */
export const PLUGIN_SELECTION_REF_TTL_MS = 5 * 60_000;

/**
 * Typed as `unknown[]` so that `includes` accepts any string: the mode is checked at run time, not
 * by its type.
 */
const DELEGATION_MODES: readonly unknown[] = ['read', 'write', 'identity-only'];

export interface DocumentAt {
  readonly path: string;
  /** As the plugin's editor bridge counts. */
  readonly revision: number;
}

export interface DocumentRefPayload extends DocumentAt {
  /** Any other source is a buffer of the plugin's own. */
  readonly source: 'core-file';
  /**
   * Present only on a child made by `deriveDocumentRefChild`, with the owner of the source in
   * `from`. Its absence means the plugin's own ref, to which no mode limit applies.
   */
  readonly delegated?: { readonly mode: string; readonly from: string };
}
export type DocumentRefRecord = PluginRefRecord<DocumentRefPayload>;

/**
 * The caret has a count of its own, since it can move while the text stays the same.
 */
export interface SelectionAt extends DocumentAt {
  readonly from: number;
  readonly to: number;
  readonly selectionRevision: number;
}

/**
 * Returns `never`, so a failed check ends its caller without a `return`.
 */
function refuse(code: string, sentence: string): never {
  throw new PluginRefRefusedError('DocumentRef', code, sentence);
}

/**
 * The path doubles as the registry scope, which groups the refs of one document.
 */
function documentSpec(dto: PluginRef, { path, revision }: DocumentAt) {
  return { dto, payload: { source: 'core-file', path, revision } as DocumentRefPayload, scope: path };
}

/**
 * A page of one, so both ways of minting share the reservation; one document in means one record
 * out.
 */
export function mintDocumentRef(registry: PluginRefRegistry, path: string, revision: number): DocumentRefRecord {
  return mintDocumentRefPage(registry, [{ path, revision }])[0]!;
}

/** All or none. */
export function mintDocumentRefPage(
  registry: PluginRefRegistry,
  documents: readonly DocumentAt[],
): DocumentRefRecord[] {
  if (documents.length === 0) return [];
  // Takes room for the whole page before the first ref exists, so a lack of capacity refuses the
  // page and leaves no part of it behind.
  const reservation = registry.reserve('DocumentRef', documents.length);
  try {
    return reservation.publish((handle, revision, index) => documentSpec({ handle, revision }, documents[index]!));
  } finally {
    // Gives the places back when publishing throws. It runs after success too, so `cancel` has to
    // leave published refs alone.
    reservation.cancel();
  }
}

/** Answers the document's path. */
export function resolveDocumentRef(
  registry: PluginRefRegistry,
  ref: unknown,
  revisionOf: (path: string) => number | undefined,
  use: 'read' | 'write' = 'write',
): string {
  const { source, path, revision, delegated } = registry.resolve<DocumentRefPayload>('DocumentRef', ref).payload;
  if (source !== 'core-file') refuse('invalid_document_ref', 'this is not a file document');
  // "write" covers both uses, "read" only reading, and "identity-only" equals neither, so it is
  // always refused here. As `use` defaults to "write", a caller that names none asks for the
  // stricter one.
  if (delegated && delegated.mode !== 'write' && delegated.mode !== use) {
    refuse('service_ref_write_not_permitted', 'this delegated document handle does not carry that authority');
  }
  // A path for which `revisionOf` answers undefined counts as stale as well.
  if (revisionOf(path) !== revision) refuse('document_revision_stale', 'the document moved since you read it');
  return path;
}

/**
 * Hands a document to another plugin. The child never outlives its source. `revisionOf` answers the receiver's own count
 * for the revision that the source has read.
 */
export function deriveDocumentRefChild(
  source: PluginRefRegistry,
  ref: unknown,
  receiver: PluginRefRegistry,
  mode: string,
  revisionOf: (document: DocumentAt) => number = ({ revision }) => revision,
): DocumentRefRecord {
  const parent = source.resolve<DocumentRefPayload>('DocumentRef', ref);
  const { payload } = parent;
  if (payload.source !== 'core-file')
    refuse('service_ref_private_storage', 'an own view buffer stays with its installation');
  // One hop only: a receiver cannot widen or spread what it was lent.
  if (payload.delegated) refuse('service_ref_redelegation', 'a delegated document handle is not passed on');
  if (receiver === source || receiver.disposed)
    refuse('service_ref_not_delegable', 'that receiver cannot hold a document child');
  if (!DELEGATION_MODES.includes(mode)) refuse('service_ref_not_delegable', 'unknown delegation mode');
  const revisionHere = revisionOf(payload);
  // One function object for both registries: the source calls it when the parent closes, and
  // `onClose` needs the same reference to detach it. It reads `child` only when called, after that
  // constant is set.
  const closeChild = (): void => receiver.close('DocumentRef', child.handle);
  // The second `payload` replaces the one from `documentSpec`: same path, but the receiver's
  // revision and the delegation.
  const child = receiver.mint<DocumentRefPayload>('DocumentRef', (handle, revision) => ({
    ...documentSpec({ handle, revision }, payload),
    payload: { ...payload, revision: revisionHere, delegated: { mode, from: source.ownerId } },
    onClose() {
      source.detachDependent(parent.handle, closeChild);
      // Closed by its receiver, it gives its place among the receiver's children back.
      forgetClosedServiceRefChild({ handle, revision });
    },
  }));
  // The source may have closed since it was resolved, for example during `revisionOf`. The child
  // would then have nothing to end it, so it is closed before refusing.
  if (source.attachDependent('DocumentRef', parent.handle, closeChild)) return child;
  closeChild();
  refuse('invalid_document_ref', 'the source document handle went away');
}

export function mintSelectionRef(registry: PluginRefRegistry, selection: SelectionAt, sealedAt = Date.now()) {
  return registry.mint('SelectionRef', (handle, revision) => ({
    dto: { handle, revision },
    payload: { ...selection, sealedAt },
    scope: selection.path,
  }));
}

export function resolveSelectionRef(
  registry: PluginRefRegistry,
  ref: unknown,
  currentOf: (path: string) => Pick<SelectionAt, 'revision' | 'selectionRevision'>,
  now = Date.now(),
): Pick<SelectionAt, 'path' | 'from' | 'to'> {
  // `taken` keeps the revisions and the time of sealing, which are compared below and not handed
  // out.
  const { path, from, to, ...taken } = registry.resolve<SelectionAt & { sealedAt: number }>(
    'SelectionRef',
    ref,
  ).payload;
  const stale = (code: string, sentence: string) => new PluginRefRefusedError('SelectionRef', code, sentence);
  const current = currentOf(path);
  // Exactly five minutes, 300000 ms, still passes; one more is too late. Age is checked first,
  // then the document, then the caret, so an edit that also moved the caret is reported as an
  // edit.
  if (now - taken.sealedAt > PLUGIN_SELECTION_REF_TTL_MS) {
    throw stale('selection_expired', 'that range was taken too long ago to still describe where anybody is');
  }
  if (current.revision !== taken.revision)
    throw stale('document_revision_stale', 'the document moved since you took that range');
  if (current.selectionRevision !== taken.selectionRevision)
    throw stale('selection_moved', 'the caret has moved since you took that range');
  return { path, from, to };
}

/** The payload of the `ResourceRef` that a Markdown rule gets for its source. */
export interface MarkdownSourcePayload {
  readonly text: string;
  readonly ranges: readonly { readonly from: number; readonly to: number }[];
}

export function mintMarkdownSourceRef(
  registry: PluginRefRegistry,
  text: string,
  regions: MarkdownSourcePayload['ranges'],
): PluginRef {
  // Copies the bounds, so later changes to the caller's regions cannot widen what was granted.
  const payload: MarkdownSourcePayload = { text, ranges: regions.map(({ from, to }) => ({ from, to })) };
  return registry.mint('ResourceRef', (handle, revision) => ({ dto: { handle, revision }, payload })).dto;
}

export function readMarkdownSourceRange(registry: PluginRefRegistry, ref: unknown, from: number, to: number): string {
  // Other resource refs carry other payloads, or null. They end up with no `text` and get the same
  // refusal.
  const { text, ranges } = registry.resolve<Partial<MarkdownSourcePayload> | null>('ResourceRef', ref).payload ?? {};
  // Both ends must lie in the same range. With 0..3 and 5..8, reading 5..8 passes, while 2..6
  // fails because it would cover the gap. An empty span inside a range is allowed.
  if (text === undefined || to < from || !ranges?.some((range) => range.from <= from && to <= range.to)) {
    throw new PluginRefRefusedError(
      'ResourceRef',
      'resource_range_not_granted',
      'that range is not inside what this rule matched',
    );
  }
  return text.slice(from, to);
}
