/** Keeps a plugin's copy of the active document, and tells it which editor that is. Neither lets it write. */
import { Text } from '@codemirror/state';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginWorkerSubscriptionControl } from '#contracts/plugin-api/workers/subscriptions.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import type { WorkerLink } from '../workers/worker-link.ts';
import { cursorOf } from './editor-bridge.ts';

const { documentLength } = PLUGIN_WORKER_EDITOR_LIMITS;
/** What an edit must save to be worth sending in place of the text. */
const LEAST_SAVING = 128;
/** Equal blocks are passed by the engine's own comparison, far faster than character by character. */
const BLOCK = 2048;

type DocumentText = Pick<Text, 'length' | 'sliceString'>;

interface SentText {
  readonly text: string;
  /** Of the whole document. */
  readonly length: number;
  readonly identity: string | null;
}

export interface PluginEditorDocumentSyncPorts extends Pick<WorkerLink, 'post'> {
  current(): boolean;
  /** Of the active editor. */
  identity(): string | null;
  read(): DocumentText;
  subscribe(changed: () => void): Subscription;
}

export class PluginEditorDocumentSync {
  readonly #ports: PluginEditorDocumentSyncPorts;
  #demand = 0;
  #source: Subscription | undefined;
  #sent: SentText | undefined;
  #revision = 0;
  #closed = false;

  constructor(ports: PluginEditorDocumentSyncPorts) {
    this.#ports = ports;
  }

  accept({ kind, revision, entries }: PluginWorkerSubscriptionControl): void {
    const ports = this.#ports;
    if (kind !== 'editorDoc' || this.#closed || revision <= this.#demand || !ports.current()) return;
    this.#demand = revision;
    this.#revision = 0;
    this.#stop();
    if (entries.length === 0) return;
    this.#source = ports.subscribe(() => this.publish(ports.read()));
    this.publish(ports.read());
  }

  publish(document: DocumentText): void {
    if (!this.#source || !this.#ports.current()) return;
    const next = {
      text: document.sliceString(0, documentLength),
      length: document.length,
      identity: this.#ports.identity(),
    };
    const before = this.#sent?.identity === next.identity ? this.#sent : undefined;
    if (before && Math.min(before.length, next.length) > documentLength) {
      // A key also moves the place where the text is cut. As one edit, that would be all the text behind the caret.
      const growth = next.length - before.length;
      const shorter = growth > 0 ? before.text.slice(0, -growth) : next.text.slice(0, growth);
      const isShifted =
        growth > 0 ? next.text.endsWith(shorter.slice(-BLOCK)) : before.text.endsWith(shorter.slice(-BLOCK));
      if (growth !== 0 && Math.abs(growth) < BLOCK && isShifted) this.#send({ ...next, text: shorter });
    }
    this.#send(next);
  }

  dispose(): void {
    this.#closed = true;
    this.#stop();
  }

  #send(next: SentText): void {
    const { text } = next;
    const truncated = next.length > documentLength;
    const before = this.#sent?.identity === next.identity ? this.#sent : undefined;
    this.#sent = next;
    if (before?.text === text && before.length > documentLength === truncated) return;
    const edit = before && editBetween(before.text, text);
    const content =
      edit && edit.insert.length + LEAST_SAVING < text.length ? { ...edit, baseRevision: this.#revision } : { text };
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
    this.#sent = undefined;
  }
}

function editBetween(before: string, after: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(before.length, after.length);
  const from = commonLength(shorter, (start, end) => before.slice(start, end) === after.slice(start, end));
  const tailOf = (text: string, start: number, end: number): string =>
    text.slice(text.length - end, text.length - start);
  const tail = commonLength(shorter - from, (start, end) => tailOf(before, start, end) === tailOf(after, start, end));
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}

function commonLength(most: number, isEqual: (start: number, end: number) => boolean): number {
  let length = 0;
  for (const step of [BLOCK, 1]) while (length + step <= most && isEqual(length, length + step)) length += step;
  return length;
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

export function bindPluginEditorMirrors(ports: PluginEditorMirrorPorts) {
  const identity = (): string | null => ports.active()?.tab.id ?? null;
  /** A tab may be active before its editor has loaded. */
  function follow(events: readonly ('fileOpen' | 'doc')[], listener: () => void): Subscription {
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
    read: () => ports.active()?.editor.view.state.doc ?? Text.empty,
    subscribe: (changed) => follow(['fileOpen', 'doc'], changed),
  });
  ports.own(sync);
  return {
    sync,
    /** Once the plugin has activated. */
    start(): void {
      ports.own(follow(['fileOpen'], postActive));
      postActive();
    },
  };
}
