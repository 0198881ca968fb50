/*
 * Keeps an in-memory record of open protected documents, at most one for each window and target
 * key. `create` yields a document id, and later steps present that id with the window and
 * lifecycle that own it. Edits raise a revision counter, while a save or a recovery runs as a
 * transition that notes the identity and the revision it started from and is then completed or
 * cancelled. Documents are frozen, and a change stores a new copy under the same id. Refusals come
 * back as codes and are not thrown.
 */
import { createHash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isPluginRefHandle, isPluginRefRevision, mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  isPluginConfigProtectedDocumentIdentity,
  mintPluginConfigProtectedDocumentIdentity,
} from '#contracts/plugin-api/views/ids.ts';
import { shape, text } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { imageIdentity, type PluginConfigRecoveryImage } from '../publication/images.ts';
import { isProtectedTargetKey } from './draft-store.ts';

/** A window, and the life of its page. */
export interface ProtectedDocumentOwner {
  readonly windowId: string;
  readonly lifecycleId: string;
}

export interface ProtectedDocumentRequest extends ProtectedDocumentOwner {
  readonly targetKey: string;
  readonly identityRevision: string;
}

type TransitionKind = 'save' | 'recovery';

/**
 * A snapshot taken when the transition begins. It carries the window and lifecycle, so it can
 * itself be presented as the owner when it is completed.
 */
export interface ProtectedDocumentTransition extends ProtectedDocumentOwner {
  readonly transitionId: string;
  readonly kind: TransitionKind;
  readonly documentId: string;
  readonly identityRevision: string;
  readonly documentRevision: number;
}

export interface ProtectedDocument extends ProtectedDocumentRequest {
  readonly documentId: string;
  /** Counts accepted edits. */
  readonly documentRevision: number;
  readonly dirty: boolean;
  /**
   * At most one at a time: while it is set, `beginTransition` refuses another. Edits are still
   * accepted.
   */
  readonly transition: ProtectedDocumentTransition | null;
}

/**
 * What is left of a document once a recovery has removed it from the registry, with the identities
 * before and after.
 */
export interface ProtectedDocumentHandoff extends ProtectedDocumentOwner {
  readonly documentId: string;
  readonly targetKey: string;
  readonly sourceIdentityRevision: string;
  readonly recoveryIdentityRevision: string;
  readonly documentRevision: number;
}

/**
 * 'unavailable' covers a malformed request, an unknown document and a full registry alike. The
 * 'stale' codes mean that the caller holds an outdated owner, identity, revision or transition.
 */
export type ProtectedDocumentCode = `protected_document_${
  | 'unavailable'
  | 'owner_stale'
  | 'identity_stale'
  | 'transition_stale'
  | 'transition_pending'}`;

export type ProtectedDocumentAnswer<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly code: ProtectedDocumentCode };

/**
 * Four full windows use up the application's share: 4 × 16 = 64.
 */
export const PROTECTED_DOCUMENT_LIMITS = Object.freeze({ perApplication: 64, perWindow: 16 });
const MINT_ATTEMPTS = 8;

const isOwnerId = text(1, 512);
const validRequest = shape({
  windowId: isOwnerId,
  lifecycleId: isOwnerId,
  targetKey: isProtectedTargetKey,
  identityRevision: isPluginRefRevision,
});

/** Another for any other file, and for the same one with another text. */
export function protectedIdentityRevision(image: PluginConfigRecoveryImage): string {
  // Canonical JSON gives equal identities the same text whatever the order of their keys, so the
  // hash depends on the values alone.
  return createHash('sha256')
    .update(canonicalJson(imageIdentity(image)))
    .digest('base64url');
}

/**
 * Frozen because one such answer, `UNAVAILABLE`, is shared by many callers.
 */
function refused(code: ProtectedDocumentCode): { readonly ok: false; readonly code: ProtectedDocumentCode } {
  return Object.freeze({ ok: false, code });
}

const UNAVAILABLE = refused('protected_document_unavailable');

/** Which protected documents are open in which window, and what each of them is based on. It knows none of their texts. */
export class PluginConfigProtectedDocumentRegistry {
  readonly #documents = new Map<string, ProtectedDocument>();
  readonly #limits: typeof PROTECTED_DOCUMENT_LIMITS;

  constructor(limits: typeof PROTECTED_DOCUMENT_LIMITS = PROTECTED_DOCUMENT_LIMITS) {
    this.#limits = limits;
  }

  /** The window's document of that target, or a new one. */
  create(request: ProtectedDocumentRequest): ProtectedDocumentAnswer<ProtectedDocument> {
    if (!validRequest(request)) return UNAVAILABLE;
    const { windowId, lifecycleId, targetKey, identityRevision } = request;
    // Searched before the limits are checked, so a window can ask again for a document it already
    // has even when the registry is full.
    const known = [...this.#documents.values()].find(
      (document) => document.windowId === windowId && document.targetKey === targetKey,
    );
    if (known) {
      // The same window with a new page life does not inherit the document. The earlier life has
      // to be revoked, or the document closed, before `create` can make another for this target.
      if (known.lifecycleId !== lifecycleId) return refused('protected_document_owner_stale');
      if (known.identityRevision !== identityRevision) return refused('protected_document_identity_stale');
      return { ok: true, value: known };
    }
    // With the default limits a window holding 16 documents is refused a 17th, while another
    // window may still open one as long as fewer than 64 are open in all.
    if (this.#documents.size >= this.#limits.perApplication || this.countWindow(windowId) >= this.#limits.perWindow) {
      return UNAVAILABLE;
    }
    for (let attempt = 0; attempt < MINT_ATTEMPTS; attempt += 1) {
      const documentId = mintPluginConfigProtectedDocumentIdentity();
      // An id already in use would overwrite another document, so a new one is minted, up to
      // `MINT_ATTEMPTS` times.
      if (this.#documents.has(documentId)) continue;
      const value = { documentId, ...request, documentRevision: 0, dirty: false, transition: null };
      return { ok: true, value: this.#store(value) };
    }
    return UNAVAILABLE;
  }

  countWindow(windowId: string): number {
    return [...this.#documents.values()].filter((document) => document.windowId === windowId).length;
  }

  /**
   * Asks for no owner, unlike `owned`; whoever calls it must check that for itself where it
   * matters.
   */
  get(documentId: string): ProtectedDocument | undefined {
    return this.#documents.get(documentId);
  }

  /**
   * The gate for the steps that act for an owner. Window and lifecycle must both match, so a page
   * that was reloaded cannot act on a document of its former life.
   */
  owned(documentId: string, owner: ProtectedDocumentOwner): ProtectedDocumentAnswer<ProtectedDocument> {
    const document = isPluginConfigProtectedDocumentIdentity(documentId) ? this.#documents.get(documentId) : undefined;
    if (!document) return UNAVAILABLE;
    const isOwner = document.windowId === owner.windowId && document.lifecycleId === owner.lifecycleId;
    return isOwner ? { ok: true, value: document } : refused('protected_document_owner_stale');
  }

  /** An unsaved text of an earlier life is the document's own from the start. */
  restored(documentId: string, owner: ProtectedDocumentOwner): ProtectedDocumentAnswer<ProtectedDocument> {
    const answer = this.owned(documentId, owner);
    // Marks the document dirty without raising its revision. If a save then begins and ends at
    // revision 0, the document is clean again.
    return answer.ok ? { ok: true, value: this.#store({ ...answer.value, dirty: true }) } : answer;
  }

  edited(
    documentId: string,
    owner: ProtectedDocumentOwner,
    expectedDocumentRevision: number,
  ): ProtectedDocumentAnswer<ProtectedDocument> {
    const answer = this.owned(documentId, owner);
    if (!answer.ok) return answer;
    const { documentRevision } = answer.value;
    // Orders competing edits: of two that both expect revision 3, the first makes it 4 and the
    // second is refused.
    if (documentRevision !== expectedDocumentRevision) return refused('protected_document_transition_stale');
    // A pending transition is carried over in the copy, so typing during a save does not end it.
    const value = { ...answer.value, documentRevision: documentRevision + 1, dirty: true };
    return { ok: true, value: this.#store(value) };
  }

  beginSave(
    documentId: string,
    owner: ProtectedDocumentOwner,
    expectedIdentityRevision: string,
  ): ProtectedDocumentAnswer<ProtectedDocumentTransition> {
    return this.beginTransition(documentId, owner, expectedIdentityRevision, 'save');
  }

  beginTransition(
    documentId: string,
    owner: ProtectedDocumentOwner,
    expectedIdentityRevision: string,
    kind: TransitionKind,
  ): ProtectedDocumentAnswer<ProtectedDocumentTransition> {
    const answer = this.owned(documentId, owner);
    if (!answer.ok) return answer;
    const { windowId, lifecycleId, identityRevision, documentRevision, transition: pending } = answer.value;
    // The caller must name the identity it believes the document is based on. This is checked
    // before the pending transition, so an outdated caller hears of that first.
    if (identityRevision !== expectedIdentityRevision) return refused('protected_document_identity_stale');
    if (pending) return refused('protected_document_transition_pending');
    const transitionId = mintPluginRefHandle();
    if (!isPluginRefHandle(transitionId)) return UNAVAILABLE;
    // Keeps the revision of this moment. `completeSave` compares it with the document's later one
    // to find out whether an edit came in between.
    const transition = Object.freeze({
      transitionId,
      kind,
      documentId,
      windowId,
      lifecycleId,
      identityRevision,
      documentRevision,
    });
    this.#store({ ...answer.value, transition });
    return { ok: true, value: transition };
  }

  /** Changes nothing once the transition is over. */
  cancelTransition({ documentId, transitionId }: ProtectedDocumentTransition): void {
    // Matches by transition id, so cancelling an old transition leaves a newer one of the same
    // document alone. A document that was closed meanwhile is passed over.
    const document = this.#documents.get(documentId);
    if (document?.transition?.transitionId === transitionId) this.#store({ ...document, transition: null });
  }

  /** The document is clean unless an edit has arrived since the save began. */
  completeSave(
    transition: ProtectedDocumentTransition,
    nextIdentityRevision: string,
  ): ProtectedDocumentAnswer<ProtectedDocument> {
    const answer = this.transitionOwner(transition, 'save');
    if (!answer.ok) return answer;
    // A refusal here stores nothing, so the transition stays pending until it is completed with
    // another identity or cancelled.
    if (!isSuccessor(nextIdentityRevision, transition)) return refused('protected_document_identity_stale');
    const document = answer.value;
    // A save begun at revision 3 and finished at 3 leaves the document clean. If an edit has made
    // it 4, it stays dirty, though its identity still moves on to the saved one.
    const dirty = document.dirty && document.documentRevision !== transition.documentRevision;
    return {
      ok: true,
      value: this.#store({ ...document, identityRevision: nextIdentityRevision, transition: null, dirty }),
    };
  }

  completeRecoveryHandoff(
    transition: ProtectedDocumentTransition,
    recoveryIdentityRevision: string,
  ): ProtectedDocumentAnswer<ProtectedDocumentHandoff> {
    const answer = this.transitionOwner(transition, 'recovery');
    if (!answer.ok) return answer;
    if (!isSuccessor(recoveryIdentityRevision, transition)) return refused('protected_document_identity_stale');
    const { documentId, windowId, lifecycleId, targetKey, documentRevision } = answer.value;
    // Deleted only after every check has passed, so a refused handoff leaves the document in
    // place. From here on its id is unknown, and `create` can make a new document for the same
    // target.
    this.#documents.delete(documentId);
    const sourceIdentityRevision = transition.identityRevision;
    const owner = { documentId, windowId, lifecycleId, targetKey };
    return {
      ok: true,
      value: Object.freeze({ ...owner, sourceIdentityRevision, recoveryIdentityRevision, documentRevision }),
    };
  }

  transitionOwner(
    transition: ProtectedDocumentTransition,
    kind: TransitionKind,
  ): ProtectedDocumentAnswer<ProtectedDocument> {
    // The transition stands in as the owner. A document closed or revoked meanwhile is reported as
    // unavailable.
    const answer = this.owned(transition.documentId, transition);
    if (!answer.ok) return answer;
    const { transition: current, identityRevision } = answer.value;
    // The id ties the caller to the one pending transition; after a cancel or a completion there
    // is none to match. The kind keeps a save from being finished as a recovery, and the identity
    // must still be the one it began with.
    const isCurrent =
      transition.kind === kind &&
      current?.transitionId === transition.transitionId &&
      current.kind === kind &&
      identityRevision === transition.identityRevision;
    return isCurrent ? answer : refused('protected_document_transition_stale');
  }

  /**
   * Returns the document as it last stood, so the caller can still see whether it was dirty. A
   * pending transition does not prevent closing; completing it afterwards is refused.
   */
  close(documentId: string, owner: ProtectedDocumentOwner): ProtectedDocumentAnswer<ProtectedDocument> {
    const answer = this.owned(documentId, owner);
    if (answer.ok) this.#documents.delete(documentId);
    return answer;
  }

  /**
   * Ends one page life and leaves documents of another life in the same window alone. The answer
   * is the number removed, 0 if there were none.
   */
  revokeLifecycle(windowId: string, lifecycleId: string): number {
    return this.#revoke((document) => document.windowId === windowId && document.lifecycleId === lifecycleId);
  }

  revokeWindow(windowId: string): number {
    return this.#revoke((document) => document.windowId === windowId);
  }

  /**
   * Drops documents whether or not they are dirty or in transition.
   */
  #revoke(isMeant: (document: ProtectedDocument) => boolean): number {
    const revoked = [...this.#documents.values()].filter(isMeant);
    for (const { documentId } of revoked) this.#documents.delete(documentId);
    return revoked.length;
  }

  /**
   * Freezes the very object it is given, so callers pass a fresh copy and never one they mean to
   * change. The freeze is shallow; the transition inside has been frozen by `beginTransition`.
   */
  #store(document: ProtectedDocument): ProtectedDocument {
    const stored = Object.freeze(document);
    this.#documents.set(document.documentId, stored);
    return stored;
  }
}

/**
 * A new identity must be well formed and differ from the one the transition began with; the same
 * one again is refused.
 */
function isSuccessor(next: string, { identityRevision }: ProtectedDocumentTransition): boolean {
  return isPluginRefRevision(next) && next !== identityRevision;
}
