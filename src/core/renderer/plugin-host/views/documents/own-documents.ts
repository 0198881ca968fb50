/*
 * Connects the slots of a plugin's views with buffers in the shared store, and hands the plugin
 * refs instead of keys. A tab goes through `reserve`, `attach`, perhaps `prepareClose` or
 * `prepareReplacement`, and at last `unmounting`, which starts the retirement that `closing` waits
 * for. `#held` carries the state between these steps, by view id. Calls from the plugin arrive
 * with a ref, which is resolved to a key and then read or edited in the store, so no text is kept
 * here.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginDocumentBuffer } from '#contracts/plugin-api/views/documents/buffer.ts';
import { lineStartsOf, positionAt, type PluginDocumentRange } from '#contracts/plugin-api/views/documents/edits.ts';
import { restorePluginDocumentBuffer } from '#contracts/plugin-api/views/documents/outcomes.ts';
import { readPluginDocumentBuffer } from '#contracts/plugin-api/views/documents/reading.ts';
import { pluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginDocumentSlot } from '#contracts/plugin-api/views/documents/slots.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import { accepted } from '../refusals.ts';
import type { PluginViewSurfacePorts } from '../surface/contract.ts';
import { bindOwnDocument } from './binding.ts';
import type { ViewDocument, ViewDocumentPorts } from './contract.ts';
import { askAboutReplacedText, prepareViewDocumentClose } from './questions.ts';
import { holdsUnsavedText, retireViewDocuments, staysInSession } from './retirement.ts';

/**
 * Marks the payload of refs made here, and so tells them from other refs of the same kind, such as
 * those of files.
 */
const SOURCE = 'plugin-view-buffer';

interface HeldDocuments {
  readonly documents: readonly ViewDocument[];
  readonly subscriptions: readonly { dispose(): void }[];
  /** The person's answer to the close of the tab. */
  keepOnClose?: boolean;
  /**
   * Set by `unmounting` after the entry has left `#held`, so it is reachable just for those who
   * took the entry earlier.
   */
  retirement?: Promise<boolean>;
}

/** The documents that one generation's tabs hold in their slots. */
export class OwnDocuments implements ViewHostFacet {
  readonly #host: ViewHost;
  readonly #ports: ViewDocumentPorts;
  readonly #held = new Map<string, HeldDocuments>();
  /**
   * Retirements still running. They outlive their entry in `#held`, which is gone as soon as the
   * view unmounts.
   */
  readonly #retiring = new Set<Promise<boolean>>();

  constructor(host: ViewHost, ports: ViewDocumentPorts) {
    this.#host = host;
    this.#ports = ports;
  }

  /** Takes the room in the host process. It refuses when the room is spent, or another window has the tab. */
  async reserve(viewRecordId: string, slots: readonly PluginDocumentSlot[]): Promise<PluginDocumentReservation[]> {
    const { installationTag: installationId } = this.#host.ports;
    const { projectSessionId, io } = this.#ports;
    if (installationId === undefined) throw new Error('document_slot_malformed: the plugin has no installation');
    const place = { installationId, projectSessionId, viewRecordId };
    const requests = slots.map((slot) => ({ address: { ...place, slotId: slot.id }, slot }));
    // Awaited before anything is opened, so a refusal by the host leaves no buffer or ref behind.
    await io.reserveDocumentSlots(requests);
    return requests;
  }

  /** Gives back a reservation that no tab came of. */
  async unreserve(requests: readonly PluginDocumentReservation[]): Promise<void> {
    const addresses = requests.map(({ address }) => address);
    // A failed release is logged and not thrown, so it does not hide the reason for which the tab
    // was given up.
    await this.#ports.io.releaseDocumentSlots(addresses).catch((error: unknown) => {
      console.warn(`[plugin ${this.#host.ports.pluginId}] document slots not released:`, error);
    });
  }

  /** Opens the reserved buffers, with whatever text was stored for them. Answers their refs by slot. */
  attach(
    viewId: string,
    requests: readonly PluginDocumentReservation[],
    changed: () => void,
  ): Record<string, PluginRef> {
    const { documentBuffers, layoutChanged } = this.#ports;
    // Room for the refs is taken before the store changes. If it is refused, no buffer has been
    // opened.
    const room = this.#host.ports.refs.reserve('DocumentRef', requests.length);
    try {
      // The store answers in the order of the requests and refuses duplicate slots, so one index
      // fits `requests`, `buffers` and `records`.
      const buffers = documentBuffers.attach(requests);
      const records = room.publish((handle, revision, index) => ({
        dto: { handle, revision },
        payload: { source: SOURCE, key: buffers[index]!.key },
        scope: viewId,
      }));
      const documents = buffers.map(({ key }, at) => ({ key, address: requests[at]!.address, dto: records[at]!.dto }));
      const follow = ({ recovery }: PluginDocumentBuffer): void => {
        changed();
        // Just these texts are part of a saved session, so an edit of another one gives no reason
        // to save the layout.
        if (recovery === 'host-session') layoutChanged();
      };
      const subscriptions = buffers.map(({ key }) => documentBuffers.subscribe(key, follow));
      this.#held.set(viewId, { documents, subscriptions });
      return Object.fromEntries(documents.map(({ address, dto }) => [address.slotId, dto]));
    } finally {
      // Runs after success as well as after a throw, so a failed attach does not hold on to the
      // reserved room.
      room.cancel();
    }
  }

  surfacePorts(viewId: string): Partial<PluginViewSurfacePorts> {
    return {
      ownDocument: ({ handle, revision }) => {
        // Looked up at each call and within this view alone. A ref of another view, or one used
        // after unmounting, gives null.
        const own = this.#held.get(viewId)?.documents.find(({ dto }) => dto.handle === handle);
        return own?.dto.revision === revision ? bindOwnDocument(this.#ports.documentBuffers, own.key) : null;
      },
    };
  }

  isDirty(viewId: string): boolean {
    return this.#buffersOf(viewId).some(holdsUnsavedText);
  }

  /** Whether a text of the view would stay in the session if it closed now. */
  keepsText(viewId: string): boolean {
    return this.#buffersOf(viewId).some((buffer) => staysInSession(buffer, this.#held.get(viewId)?.keepOnClose));
  }

  /** Answers what waits for the retirement of the documents that the view has now. */
  awaitRetiredViewDocuments(viewId: string): () => Promise<unknown> {
    // The entry has to be taken now, since `unmounting` deletes it from the map. The promise is
    // read later, when the answered function is called; before unmounting there is none to wait
    // for.
    const held = this.#held.get(viewId);
    return async () => held?.retirement;
  }

  async prepareClose(viewId: string, title: string): Promise<boolean> {
    const held = this.#held.get(viewId);
    if (!held || this.#host.disposed) return true;
    // A function and not a list, because texts can change while the dialog is open and the
    // question has to look again.
    const dirtyBuffers = () => this.#buffersOf(viewId).filter(({ dirty }) => dirty);
    if (dirtyBuffers().length === 0) return true;
    const keep = await prepareViewDocumentClose(this.#ports, title, dirtyBuffers);
    // Kept until `unmounting` hands it to the retirement. A cancelled dialog leaves an earlier
    // answer as it was.
    if (keep !== null) held.keepOnClose = keep;
    return keep !== null;
  }

  /** Takes the texts that these slots could not open out of use. Null when the person stops the replacement. */
  async prepareReplacement(
    viewId: string,
    slots: readonly PluginDocumentSlot[],
    opId: string | undefined,
  ): Promise<{ readonly fits: boolean } | null> {
    const misfits = this.#buffersOf(viewId).filter((buffer) => {
      const slot = slots.find(({ id }) => id === buffer.slotId);
      // A trial restore: its result is thrown away, and just its success tells whether the new
      // slot can open the text.
      return !slot || !restorePluginDocumentBuffer(pluginDocumentRecoveryRecord(buffer), slot, buffer).ok;
    });
    for (const buffer of misfits) {
      // Read from the store again, as the question about an earlier misfit may have taken a while.
      // A text without unsaved changes is dropped without a question.
      const isDirty = this.#ports.documentBuffers.get(buffer.key)?.dirty === true;
      const retain = isDirty && (await askAboutReplacedText(this.#ports, buffer.key));
      // Misfits handled before this one stay quarantined. With an operation's id,
      // `finishReplacement` can restore them.
      if (retain === null) return null;
      this.#ports.documentBuffers.quarantine(buffer, retain, opId);
    }
    return { fits: misfits.length === 0 };
  }

  unmounting(viewId: string): void {
    const held = this.#held.get(viewId);
    if (!held) return;
    this.#held.delete(viewId);
    // Disposed before the retirement starts, so what happens to the buffers from here on no longer
    // reports a change to the view.
    for (const subscription of held.subscriptions) subscription.dispose();
    const { refs, reportBlocked } = this.#host.ports;
    const ports = { ...this.#ports, refs, reportBlocked };
    const retirement = retireViewDocuments(held.documents, ports, held.keepOnClose, this.#host.disposed);
    held.retirement = retirement;
    this.#retiring.add(retirement);
    // The view does not wait for this; `closing` does, for what is still in the set when it is
    // called.
    void retirement.then(() => this.#retiring.delete(retirement));
  }

  /** It joins after the tabs, which have closed by now. The releases still need the plugin's name. */
  closing(): Promise<unknown> {
    return Promise.all(this.#retiring);
  }

  /** The live buffer behind a ref; undefined for the ref of a file. */
  bufferOf(ref: unknown): PluginDocumentBuffer | undefined {
    const { source, key } = this.#host.ports.refs.resolve<{ source: string; key: string }>('DocumentRef', ref).payload;
    // A ref of this kind whose buffer has been closed throws here and does not answer undefined.
    return source === SOURCE ? this.#ports.documentBuffers.require(key) : undefined;
  }

  async initialize(ref: unknown, input: { text?: string; source?: PluginRef; language?: string }): Promise<number> {
    const { source, ...given } = input;
    // Checked before the source is read, because reading also closes the resource: a wrong ref
    // must not use it up.
    this.#own(ref);
    const sealed = source && { source: { sealed: true, text: await this.#ports.io.readResourceText(source) } };
    // The buffer is looked up again because it may have closed during the read. Expecting revision
    // 0 asks for a buffer without edits so far. The ref in `source` was taken out of `given`, so
    // just its text is passed on.
    return this.#ports.documentBuffers.initialize(this.#own(ref).key, 0, { ...given, ...sealed });
  }

  read(ref: unknown, range?: PluginDocumentRange) {
    const buffer = this.#own(ref);
    // Passes the buffer's own revision, so a read is not refused as stale.
    const { text, revision } = accepted(readPluginDocumentBuffer(buffer, buffer.revision, { range }));
    return { text, revision, language: buffer.language, dirty: buffer.dirty };
  }

  applyEdits(ref: unknown, expectedRevision: number, edits: unknown): number {
    return this.#ports.documentBuffers.apply(this.#own(ref).key, expectedRevision, edits);
  }

  replaceText(ref: unknown, text: string): number {
    const { text: before, revision } = this.#own(ref);
    const range = { start: { line: 0, character: 0 }, end: positionAt(lineStartsOf(before), before.length) };
    return this.applyEdits(ref, revision, text === before ? [] : [{ range, text }]);
  }

  #own(ref: unknown): PluginDocumentBuffer {
    return this.bufferOf(ref) ?? this.#host.ports.refs.refuse('DocumentRef', 'this is not a buffer of your own');
  }

  #buffersOf(viewId: string): PluginDocumentBuffer[] {
    // Skips documents whose buffer is no longer live, and gives an empty list for an unknown view,
    // so the callers need no check of their own.
    return this.#held.get(viewId)?.documents.flatMap(({ key }) => this.#ports.documentBuffers.get(key) ?? []) ?? [];
  }
}
