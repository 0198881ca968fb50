/** Keeps a plugin's copy of the active document, and tells it which editor that is. Neither lets it write. */
import { Text } from '@codemirror/state';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginWorkerSubscriptionControl } from '#contracts/plugin-api/workers/subscriptions.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import type { WorkerLink } from '../workers/worker-link.ts';
import { copyEdits, type CopyEdit } from './copy-edits.ts';
import { cursorOf } from './editor-bridge.ts';

const { documentLength } = PLUGIN_WORKER_EDITOR_LIMITS;
/** What an edit must save to be worth sending in place of the text. */
const LEAST_SAVING = 128;

/**
 * The state that the plugin's copy was last brought to, and the base for the next edits.
 */
interface SentText {
  readonly document: Text;
  readonly identity: string | null;
}

export interface PluginEditorDocumentSyncPorts extends Pick<WorkerLink, 'post'> {
  current(): boolean;
  /** Of the active editor. */
  identity(): string | null;
  read(): Text;
  subscribe(changed: () => void): Subscription;
}

/**
 * Sends the text whole at first and afterwards as edits where that saves enough. A control message
 * opens a stream: the old source is dropped, counting starts again and the full text goes out.
 * Later changes come through the source's subscription.
 */
export class PluginEditorDocumentSync {
  readonly #ports: PluginEditorDocumentSyncPorts;
  /**
   * The highest control revision accepted so far. Messages carry it, which ties them to the demand
   * they answer.
   */
  #demand = 0;
  #source: Subscription | undefined;
  #sent: SentText | undefined;
  /**
   * Counts the messages of one demand, the first being 1.
   */
  #revision = 0;
  #closed = false;

  constructor(ports: PluginEditorDocumentSyncPorts) {
    this.#ports = ports;
  }

  accept({ kind, revision, entries }: PluginWorkerSubscriptionControl): void {
    const ports = this.#ports;
    // A repeated or late control has no higher revision than the one in force, and is dropped.
    if (kind !== 'editorDoc' || this.#closed || revision <= this.#demand || !ports.current()) return;
    this.#demand = revision;
    this.#revision = 0;
    this.#stop();
    // Without entries the stream stays stopped. The demand was raised all the same, so an older
    // control that arrives late can't start it again.
    if (entries.length === 0) return;
    // The source must be set before the first publication, which does nothing without one.
    this.#source = ports.subscribe(() => this.publish(ports.read()));
    this.publish(ports.read());
  }

  publish(document: Text): void {
    if (!this.#source || !this.#ports.current()) return;
    const identity = this.#ports.identity();
    // Edits make sense only against the same tab's text. After a change of tab there is no base,
    // and the text goes out whole.
    const before = this.#sent?.identity === identity ? this.#sent.document : undefined;
    this.#sent = { document, identity };
    const truncated = document.length > documentLength;
    if (before) {
      const edits = copyEdits(before, document, documentLength);
      // Only the mark of the cut has changed.
      if (edits.length === 0 && before.length > documentLength !== truncated)
        edits.push({ from: 0, to: 0, insert: '' });
      const inserted = edits.reduce((sum, { insert }) => sum + insert.length, 0);
      // Without edits nothing is sent. Otherwise only inserted text counts: for a document of
      // 1,000 characters below the limit, 871 inserted ones still go as edits, while 872 make it
      // send the text. A text of 128 characters or fewer is sent whole at any change.
      if (edits.length === 0 || inserted + LEAST_SAVING < Math.min(document.length, documentLength)) {
        // The base is read before sending raises the counter. From revision 4, two edits go out as
        // 5 based on 4 and 6 based on 5, so they must be applied in that order.
        for (const edit of edits) this.#send({ ...edit, baseRevision: this.#revision }, truncated);
        return;
      }
    }
    this.#send({ text: document.sliceString(0, documentLength) }, truncated);
  }

  dispose(): void {
    this.#closed = true;
    this.#stop();
  }

  #send(content: { text: string } | (CopyEdit & { baseRevision: number }), truncated: boolean): void {
    this.#ports.post({
      type: 'editor-doc',
      subscriptionRevision: this.#demand,
      revision: ++this.#revision,
      truncated,
      ...content,
    });
  }

  #stop(): void {
    this.#source?.dispose();
    this.#source = undefined;
    // Forgotten with the source, so that the next stream opens with the full text.
    this.#sent = undefined;
  }
}

export interface PluginEditorMirrorPorts extends Pick<PluginEditorDocumentSyncPorts, 'post' | 'current'> {
  /** Each of these events names a tab. */
  subscribe(event: 'activeEditor' | 'fileOpen' | 'doc', listener: (tabId: unknown) => void): Subscription;
  /** Never a protected document's. */
  active(): {
    readonly tab: { readonly id: string; readonly filePath?: string | undefined };
    readonly editor: EditorHandle;
  } | null;
  own(subscription: Subscription): unknown;
}

/**
 * Sets up two mirrors of the active editor: its text, sent only on demand through the returned
 * sync, and its path, language and cursor, posted from `start` on.
 */
export function bindPluginEditorMirrors(ports: PluginEditorMirrorPorts) {
  const identity = (): string | null => ports.active()?.tab.id ?? null;
  /** A tab may be active before its editor has loaded. */
  function follow(events: readonly ('fileOpen' | 'doc')[], listener: () => void): Subscription {
    // A change of the active editor passes whichever tab it names. The other events pass only when
    // they name the tab that is active at that moment.
    const subscriptions = [
      ports.subscribe('activeEditor', listener),
      ...events.map((event) => ports.subscribe(event, (tabId) => tabId === identity() && listener())),
    ];
    return { dispose: () => subscriptions.forEach((each) => each.dispose()) };
  }
  function postActive(): void {
    const { tab, editor } = ports.active() ?? {};
    const cursor = editor ? cursorOf(editor.view.state) : null;
    ports.post({ type: 'editor-active', path: tab?.filePath ?? null, language: editor?.languageName ?? null, cursor });
  }
  const sync = new PluginEditorDocumentSync({
    ...ports,
    identity,
    // Without an active editor the text is empty and the identity null, so the plugin's copy is
    // emptied instead of keeping the last document.
    read: () => ports.active()?.editor.view.state.doc ?? Text.empty,
    subscribe: (changed) => follow(['fileOpen', 'doc'], changed),
  });
  ports.own(sync);
  return {
    sync,
    /** Once the plugin has activated. */
    start(): void {
      ports.own(follow(['fileOpen'], postActive));
      // The subscription tells only of later changes, so the present state is posted once by hand.
      postActive();
    },
  };
}
