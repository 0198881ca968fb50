/*
 * Lets a person open, edit, save and close the text of a configuration file that belongs to
 * another tool. Opening resolves the target in the catalogue, reads the file, registers a document
 * and may put a left-over draft in place of the file's text. After that the registry and the
 * buffer map describe the same document by its id: the registry knows whether it is unsaved, the
 * buffer holds the text and the file image it is based on. Each call must name the owner and the
 * current revision. Edits write a draft before they change memory, and a save removes it only once
 * the file has been published.
 */
import {
  PLUGIN_CONFIG_CST_LIMITS,
  type PluginConfigTargetFormat,
} from '#contracts/plugin-api/configuration/formats.ts';
import { decodeConfigText } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import {
  isPluginConfigProtectedContent,
  PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES,
  type PluginConfigProtectedCloseResult,
  type PluginConfigProtectedEditResult,
  type PluginConfigProtectedOpenPayload,
  type PluginConfigProtectedSaveResult,
} from '#contracts/plugin-api/configuration/protected-document.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginConfigTargetCatalogue } from '../catalog/catalogue.ts';
import type { ConfigParser } from '../catalog/contract.ts';
import { targetKey as keyOf } from '../catalog/plans.ts';
import { capturePluginConfigRecoveryImage, matchesPluginConfigRecoveryImage } from '../publication/capture.ts';
import type { PluginConfigRecoveryImage } from '../publication/images.ts';
import {
  type PluginConfigProtectedDocumentRegistry,
  type ProtectedDocument,
  type ProtectedDocumentOwner,
  protectedIdentityRevision,
} from './document-registry.ts';
import type { PluginConfigProtectedDraftStore, ProtectedConfigDraft } from './draft-store.ts';

/**
 * A file that exists, with its bytes; the state for a missing file is excluded by type.
 */
type PresentImage = Extract<PluginConfigRecoveryImage, { state: 'present' }>;

export interface ProtectedDraftOffer {
  readonly title: string;
  /** The file is not the one that the text was made from. */
  readonly hasFileChanged: boolean;
  /** How many more texts were left of the same target. */
  readonly others: number;
}

/** What the window shows; `unsaved` for a text that the file doesn't hold yet. */
export interface ProtectedConfigPresenter {
  /**
   * Only the outcome 'opened' keeps a newly made document; any other makes the service undo it.
   */
  open(payload: PluginConfigProtectedOpenPayload): Promise<{ readonly outcome: string }>;
  /** Asks about an unsaved text that an earlier window has left. */
  offerDraft?(offer: ProtectedDraftOffer): Promise<'restore' | 'discard' | 'keep'>;
}

/**
 * A copy of what was checked, not the live buffer, so edits made during publication can't alter
 * it.
 */
export interface ProtectedSaveRequest {
  readonly documentId: string;
  readonly documentRevision: number;
  readonly pluginId: string;
  readonly localId: string;
  readonly targetPath: string;
  readonly targetKey: string;
  readonly format: PluginConfigTargetFormat;
  readonly source: PresentImage;
  readonly content: string;
}

/** Puts the text in the file's place, if that is still the source. */
export interface ProtectedSavePublisher {
  /**
   * An `identityRevision` marks success, and the service needs it to complete the save in the
   * registry. Answers without one are passed on to the caller by outcome.
   */
  save(
    request: ProtectedSaveRequest,
  ): Promise<{ readonly outcome: 'saved'; readonly identityRevision: string } | PluginConfigProtectedSaveResult>;
}

/**
 * Hides the global Node type of this name within the module. The fields without `readonly` change
 * in place, because a running save or open holds the same object and must see later edits.
 */
interface Buffer {
  readonly documentId: string;
  readonly owner: ProtectedDocumentOwner;
  readonly pluginId: string;
  readonly localId: string;
  readonly targetKey: string;
  readonly targetPath: string;
  readonly format: PluginConfigTargetFormat;
  readonly selector: readonly string[];
  readonly parserOwner: string;
  /**
   * The image that a save expects to find on disk. It moves on only after a completed save, not
   * when the file is changed from outside.
   */
  source: PresentImage;
  content: string;
  documentRevision: number;
  /** The person is being asked which text to open. */
  isUndecided: boolean;
}

/**
 * Without a publisher each save is 'unavailable', while editing and drafts still work. `now` dates
 * the drafts and falls back to the system clock.
 */
export interface ProtectedEditorOptions {
  readonly catalogue: PluginConfigTargetCatalogue;
  readonly admittedGenerationFor: (pluginId: string) => number | null;
  readonly registry: PluginConfigProtectedDocumentRegistry;
  readonly drafts: PluginConfigProtectedDraftStore;
  readonly parser: ConfigParser;
  readonly publisher?: ProtectedSavePublisher | undefined;
  readonly now?: () => number;
}

/**
 * The smaller of the two limits, so an opened file fits both the editor's buffer and the parser.
 */
const MAX_FILE_BYTES = Math.min(PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES, PLUGIN_CONFIG_CST_LIMITS.bytes);
const UNAVAILABLE = Object.freeze({ outcome: 'unavailable' } as const);

/**
 * Gives null alike for a missing file and for a failed capture; callers don't learn which.
 */
async function presentImage(file: string): Promise<PresentImage | null> {
  const capture = await capturePluginConfigRecoveryImage(file, MAX_FILE_BYTES);
  return capture.ok && capture.image.state === 'present' ? capture.image : null;
}

/**
 * The texts of other tools' files that the person edits. No plugin sees them. An edit counts as taken once its draft is
 * durable, and only a file that is still the one that was opened is ever saved over.
 */
export class PluginConfigProtectedEditorService {
  readonly #options: ProtectedEditorOptions;
  /**
   * Keyed by document id. Entries are added on opening and leave on closing or when the window
   * couldn't show the document.
   */
  readonly #buffers = new Map<string, Buffer>();

  constructor(options: ProtectedEditorOptions) {
    this.#options = options;
  }

  /**
   * For a document that the owner already has open, this shows it again under its id and skips the
   * drafts. For a new one it first asks about left-over texts, and only then calls the presenter
   * with the text chosen.
   */
  async open(
    pluginId: string,
    manifest: unknown,
    owner: ProtectedDocumentOwner,
    localId: string,
    presenter: ProtectedConfigPresenter,
  ): Promise<{ readonly outcome: string }> {
    const { catalogue, admittedGenerationFor, registry } = this.#options;
    const target = pluginConfigTargetById(manifest, localId);
    if (!target) return UNAVAILABLE;
    const resolution = catalogue.resolve({
      admittedGeneration: admittedGenerationFor(pluginId),
      coordinate: target.catalog,
      contractDigest: target.contractDigest,
      operations: target.operations,
    });
    // A target that resolves but has no inspect selector can't be opened, since saving needs the
    // selector for the parser.
    const selector = resolution.ok ? resolution.binding.inspectSelector : null;
    if (!resolution.ok || !selector) return UNAVAILABLE;
    const { entry, binding } = resolution;
    const key = keyOf(entry);
    // An open document is shown again whatever has become of its file: its text is based on what was there.
    const known = [...this.#buffers.values()].find((each) => each.targetKey === key && isSameOwner(each.owner, owner));
    // Falls back to the image of the open document when the file is gone. A file that is missing
    // and not open here ends the call.
    const source = (await presentImage(binding.location)) ?? known?.source;
    if (!source) return UNAVAILABLE;
    let content: string;
    try {
      content = decodeConfigText(source.bytes);
    } catch {
      return UNAVAILABLE;
    }
    // Uses the identity from when the document was opened, not that of the file now. A changed
    // file would otherwise ask the registry for a different document.
    const identityRevision = protectedIdentityRevision(known?.source ?? source);
    const created = registry.create({ ...owner, targetKey: key, identityRevision });
    if (!created.ok) return UNAVAILABLE;
    const { documentId, documentRevision } = created.value;
    const held = this.#buffers.get(documentId);
    // Refuses a second open while the person is still being asked about drafts, and a document
    // that belongs to another page.
    if (held && (held.isUndecided || !isSameOwner(held.owner, owner))) return UNAVAILABLE;
    const buffer: Buffer = held ?? {
      documentId,
      owner,
      pluginId,
      localId,
      targetKey: key,
      targetPath: binding.location,
      format: entry.format,
      selector,
      parserOwner: pluginId,
      source,
      content,
      documentRevision,
      isUndecided: true,
    };
    // Stored before the first question is awaited, so that an open arriving meanwhile finds the
    // undecided buffer.
    if (!held) this.#buffers.set(documentId, buffer);
    const isRestored = !held && (await this.#offerDrafts(buffer, entry.label, presenter));
    buffer.isUndecided = false;
    const payload = { documentId, title: entry.label, content: isRestored ? buffer.content : content };
    // A presenter that rejects is treated like one that answers 'unavailable', so the clean-up
    // below still runs.
    const { outcome } = await presenter
      .open(isRestored ? { ...payload, unsaved: true } : payload)
      .catch(() => UNAVAILABLE);
    // Undoes only what this call made; a document that was open before stays open. A restored text
    // is written again without the instance id, since its old draft may be gone and the new one
    // would stay hidden while this process lives.
    if (outcome !== 'opened' && !held) {
      this.#buffers.delete(documentId);
      registry.close(documentId, owner);
      if (isRestored) this.#draft(buffer, false);
    }
    return { outcome };
  }

  /**
   * Takes the whole new text, not a change to it. With the document at revision 1, an edit naming
   * 1 is stored as 2, and a late one naming 0 is refused.
   */
  edit(
    owner: ProtectedDocumentOwner,
    documentId: string,
    expectedRevision: number,
    content: string,
  ): PluginConfigProtectedEditResult {
    const buffer = this.#bufferOf(owner, documentId, expectedRevision);
    if (!buffer || !isPluginConfigProtectedContent(content)) return UNAVAILABLE;
    // A copy, so a draft that can't be written leaves the buffer at its old text and revision.
    const next = { ...buffer, content, documentRevision: expectedRevision + 1 };
    // Comes before the registry and the buffer, so that 'accepted' is never answered for a text
    // that exists only in memory.
    if (!this.#draft(next)) return UNAVAILABLE;
    const edited = this.#options.registry.edited(documentId, owner, expectedRevision);
    if (!edited.ok) return UNAVAILABLE;
    const { documentRevision } = edited.value;
    // Changes the shared object instead of replacing it: a save in progress drafts this same
    // buffer again if it finds the document unsaved.
    Object.assign(buffer, { content, documentRevision });
    return { outcome: 'accepted', documentRevision };
  }

  /**
   * Checks location, file and syntax in turn, publishes, then reads the file back as the new base.
   * The revision stays as it was, so the page goes on with the number it has.
   */
  async save(
    owner: ProtectedDocumentOwner,
    documentId: string,
    expectedRevision: number,
    { allowInvalid = false }: { readonly allowInvalid?: boolean } = {},
  ): Promise<PluginConfigProtectedSaveResult> {
    const { registry, parser, publisher } = this.#options;
    const buffer = this.#bufferOf(owner, documentId, expectedRevision);
    if (!buffer || !publisher) return UNAVAILABLE;
    // Opens a transition in the registry, tied to the image the text is based on. From here each
    // way out passes through `finally`.
    const begun = registry.beginSave(documentId, owner, protectedIdentityRevision(buffer.source));
    if (!begun.ok) return UNAVAILABLE;
    const transition = begun.value;
    // What is checked is what is written, whatever is typed meanwhile.
    const { content, source, pluginId, localId, targetPath, targetKey, format, selector, parserOwner } = buffer;
    try {
      if (!this.#isCurrent(buffer)) return UNAVAILABLE;
      // Stops before parsing if the file has changed since it was opened or last saved. The source
      // goes to the publisher as well, because the file can still change after this check.
      if (!(await matchesPluginConfigRecoveryImage(targetPath, source))) return { outcome: 'conflict' };
      const state = await parser.inspect({ text: content, format, path: selector, owner: parserOwner });
      // `allowInvalid` covers malformed text only; one that is too large for the parser is refused
      // either way.
      if (state === 'too-large' || (state === 'malformed' && !allowInvalid)) return { outcome: 'invalid' };
      // Asks about the location a second time, since the target may have moved or been withdrawn
      // during the awaits above.
      if (state === 'unavailable' || !this.#isCurrent(buffer)) return UNAVAILABLE;
      const saved = await publisher.save({
        documentId,
        documentRevision: expectedRevision,
        pluginId,
        localId,
        targetPath,
        targetKey,
        format,
        source,
        content,
      });
      if (!('identityRevision' in saved)) return { outcome: saved.outcome };
      // The next save compares the file with this image. Keeping the old one would turn the
      // service's own write into a conflict.
      const next = await presentImage(targetPath);
      if (!next) return UNAVAILABLE;
      const completed = registry.completeSave(transition, saved.identityRevision);
      if (!completed.ok) return UNAVAILABLE;
      buffer.source = next;
      // An edit that arrived meanwhile is based on the saved file now.
      if (completed.value.dirty) this.#draft(buffer);
      else this.#options.drafts.remove(documentId);
      return { outcome: 'saved' };
    } catch {
      return UNAVAILABLE;
    } finally {
      // Runs after success too, and after each early return, so no path leaves the transition
      // behind.
      registry.cancelTransition(transition);
    }
  }

  /**
   * Needs the current revision, so a page that missed an edit can't close the document over it.
   */
  close(owner: ProtectedDocumentOwner, documentId: string, expectedRevision: number): PluginConfigProtectedCloseResult {
    const buffer = this.#bufferOf(owner, documentId, expectedRevision);
    const document = this.#options.registry.get(documentId);
    return buffer && document ? this.#closed(buffer, document) : UNAVAILABLE;
  }

  /** A page has ended. Within this turn its unsaved texts are drafts, and its documents are gone. */
  revokeLifecycle(windowId: string | number, lifecycleId: string): number {
    // Window ids are compared as strings, so the number 7 matches an owner whose window is '7'.
    return this.#revoke((owner) => owner.windowId === `${windowId}` && owner.lifecycleId === lifecycleId);
  }

  revokeWindow(windowId: string): number {
    return this.#revoke((owner) => owner.windowId === windowId);
  }

  /**
   * Deletes from the map while walking it, which a Map iterator allows. Documents that couldn't be
   * closed are not counted, so a result lower than expected means that some remain.
   */
  #revoke(isMeant: (owner: ProtectedDocumentOwner) => boolean): number {
    let revoked = 0;
    for (const buffer of this.#buffers.values()) {
      const document = this.#options.registry.get(buffer.documentId);
      if (!document || !isMeant(buffer.owner)) continue;
      if (this.#closed(buffer, document).outcome !== 'unavailable') revoked += 1;
    }
    return revoked;
  }

  #closed(buffer: Buffer, { dirty }: ProtectedDocument): PluginConfigProtectedCloseResult {
    const { documentId, owner } = buffer;
    // The draft comes first: if it can't be written, the document stays open and its text is not
    // lost. Passing false drops the instance id, so the text can be offered from now on.
    if (dirty && !this.#draft(buffer, false)) return UNAVAILABLE;
    this.#buffers.delete(documentId);
    if (!this.#options.registry.close(documentId, owner).ok) return UNAVAILABLE;
    return { outcome: dirty ? 'recovered' : 'closed' };
  }

  /**
   * The one gate for edit, save and close. Unknown id, foreign owner and wrong revision all give
   * undefined, so the caller can't tell them apart.
   */
  #bufferOf(owner: ProtectedDocumentOwner, documentId: string, expectedRevision: number): Buffer | undefined {
    const buffer = this.#buffers.get(documentId);
    const isMeant =
      buffer !== undefined &&
      isWholeNumber(expectedRevision) &&
      isSameOwner(buffer.owner, owner) &&
      buffer.documentRevision === expectedRevision;
    return isMeant ? buffer : undefined;
  }

  /**
   * Looks up the admitted generation anew each time, so a change since opening counts.
   */
  #isCurrent({ targetKey, targetPath, pluginId }: Buffer): boolean {
    const { catalogue, admittedGenerationFor } = this.#options;
    return catalogue.isCurrentLocation(targetKey, targetPath, admittedGenerationFor(pluginId));
  }

  /** Answers whether the text is safe now. */
  #draft({ documentId, targetKey, source, documentRevision, content }: Buffer, isOpen = true): boolean {
    const { drafts, now = Date.now } = this.#options;
    // `createdAt` is the time of this write, not of the opening, so sorting by it puts the text
    // edited last first. The source revision is what a later offer compares to tell whether the
    // file has changed.
    const draft: ProtectedConfigDraft = {
      schemaVersion: 1,
      documentId,
      targetKey,
      sourceIdentityRevision: protectedIdentityRevision(source),
      // A text that was restored and not edited again has the revision 0.
      documentRevision: Math.max(documentRevision, 1),
      createdAt: now(),
      content,
    };
    return drafts.put(draft, isOpen).ok;
  }

  /** Newest first, until one is restored. Answers whether one was. */
  async #offerDrafts(buffer: Buffer, title: string, presenter: ProtectedConfigPresenter): Promise<boolean> {
    const { drafts } = this.#options;
    // At this point the buffer still holds the file's text. A draft equal to it has nothing left
    // to save and is deleted without a question.
    const left = drafts.left(buffer.targetKey).filter(({ documentId, content }) => {
      const isSaved = content === buffer.content;
      if (isSaved) drafts.remove(documentId);
      return !isSaved;
    });
    for (const [index, draft] of left.entries()) {
      const hasFileChanged = draft.sourceIdentityRevision !== protectedIdentityRevision(buffer.source);
      // Counts only the texts still to come: with three left, the offers say 2, 1 and 0.
      const offer = { title, hasFileChanged, others: left.length - index - 1 };
      // A presenter that has no such method, or whose question fails, counts as 'keep', so no
      // draft is lost for want of an answer.
      const choice = (await presenter.offerDraft?.(offer).catch(() => 'keep' as const)) ?? 'keep';
      if (choice === 'discard') drafts.remove(draft.documentId);
      // Ends the round; texts further down are not asked about and stay for the next opening.
      // After 'keep' or 'discard' the loop goes on.
      if (choice === 'restore') return this.#restore(buffer, draft);
    }
    return false;
  }

  #restore(buffer: Buffer, draft: ProtectedConfigDraft): boolean {
    const { registry, drafts } = this.#options;
    // If the registry refuses, the draft stays untouched and the file's own text is opened.
    if (!registry.restored(buffer.documentId, buffer.owner).ok) return false;
    buffer.content = draft.content;
    // The old draft goes once the new one is there.
    if (this.#draft(buffer)) drafts.remove(draft.documentId);
    return true;
  }
}

/**
 * Both parts must agree: a window that has gone on to another page has the same window id but a
 * different lifecycle.
 */
function isSameOwner(left: ProtectedDocumentOwner, right: ProtectedDocumentOwner): boolean {
  return left.windowId === right.windowId && left.lifecycleId === right.lifecycleId;
}
