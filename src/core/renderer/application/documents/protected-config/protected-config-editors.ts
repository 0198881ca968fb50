import {
  isPluginConfigProtectedContent,
  isPluginConfigProtectedEditResult,
  isPluginConfigProtectedOpenPayload,
} from '#contracts/plugin-api/configuration/protected-document.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ProtectedConfigCallbacks, ProtectedConfigPayload } from './protected-config-tab.ts';

export interface ProtectedConfigTabsPort {
  open(payload: ProtectedConfigPayload, callbacks: ProtectedConfigCallbacks): void;
  exists(documentId: string): boolean;
  activate(documentId: string): void;
  setDirty(documentId: string, dirty: boolean): void;
}

/** No answer is trusted: what is not well formed counts as a refusal, and so does a failure. */
export interface ProtectedConfigHostPort {
  edit(documentId: string, expectedRevision: number, content: string): Promise<unknown>;
  save(documentId: string, expectedRevision: number, allowInvalid: boolean): Promise<unknown>;
  close(documentId: string, expectedRevision: number): Promise<unknown>;
}

export interface ProtectedConfigEditorPorts {
  readonly tabs: ProtectedConfigTabsPort;
  readonly host: ProtectedConfigHostPort;
  /** The unsaved text would not outlast a crash. */
  readonly recoveryUnavailable: () => void;
  /** Answers whether a text that does not parse is to be saved all the same. */
  readonly confirmInvalid: () => Promise<boolean>;
  readonly conflict: () => void;
  /** A save failed for any other reason. */
  readonly notSaved: (title: string) => void;
}

interface ProtectedDocument {
  readonly id: string;
  readonly title: string;
  /** What the editor holds. */
  text: string;
  /** Counts the changes of `text`. The next two name the state that the host holds, and the one that the file has. */
  version: number;
  acceptedVersion: number;
  savedVersion: number;
  /** The host's own count, which every call must name. */
  revision: number;
  /** The last edit was refused, and the person knows. */
  isRefused: boolean;
  isEditQueued: boolean;
  /** The end of the last call in the queue; never rejects. */
  tail: Promise<unknown>;
}

/**
 * Keeps the host's copy of each protected document in step with its editor. The host saves its own copy, so a document
 * has one call under way at a time, and nothing is saved before the host has accepted the editor's text.
 */
export class ProtectedConfigEditorController {
  readonly #ports: ProtectedConfigEditorPorts;
  /** Until the host has closed them, which may be after their tabs have gone. */
  readonly #documents = new Map<string, ProtectedDocument>();

  constructor(ports: ProtectedConfigEditorPorts) {
    this.#ports = ports;
  }

  open(payload: unknown): void {
    if (!isPluginConfigProtectedOpenPayload(payload)) return;
    const { tabs } = this.#ports;
    if (tabs.exists(payload.documentId)) {
      tabs.activate(payload.documentId);
      return;
    }
    const document = this.#track(payload);
    // An editor knows line feeds only, and the host writes what it gets. Mixed line endings are left as they are.
    const hasCrLf = payload.content.includes('\r\n') && !/(?<!\r)\n/.test(payload.content);
    const content = payload.content.replaceAll('\r\n', '\n');
    const shown: ProtectedConfigPayload = hasCrLf ? { ...payload, content, eol: 'crlf' } : payload;
    tabs.open(shown, {
      changed: (text) => this.#changed(document, hasCrLf ? text.replaceAll('\n', '\r\n') : text),
      save: () => this.#enqueue(document, () => this.#save(document)),
    });
  }

  /** The document's tab has gone. */
  async closed(documentId: string): Promise<void> {
    const document = this.#documents.get(documentId);
    if (document) await this.#enqueue(document, () => this.#close(document));
  }

  /** The titles of the open documents whose unsaved text is in this window alone. */
  unkeptTitles(): string[] {
    return this.#open().flatMap((document) => (document.isRefused && isDirty(document) ? [document.title] : []));
  }

  /** Hands the host every unsaved text that it lacks, before the window goes. */
  async flush(): Promise<void> {
    const dirty = this.#open().filter(isDirty);
    await Promise.all(dirty.map((document) => this.#enqueue(document, () => this.#sendText(document))));
  }

  #open(): ProtectedDocument[] {
    return [...this.#documents.values()].filter(({ id }) => this.#ports.tabs.exists(id));
  }

  #track({ documentId: id, title, content, unsaved }: ProtectedConfigPayload): ProtectedDocument {
    const held = this.#documents.get(id);
    if (held) {
      // The host never closed it: its revision goes on, and its copy is not the text that the new tab shows.
      held.text = content;
      held.savedVersion = ++held.version;
      return held;
    }
    // The host holds an unsaved text already, but the file doesn't.
    const counts = { version: 0, acceptedVersion: 0, savedVersion: unsaved ? -1 : 0, revision: 0 };
    const queue = { isRefused: false, isEditQueued: false, tail: Promise.resolve() };
    const document = { id, title, text: content, ...counts, ...queue };
    this.#documents.set(id, document);
    return document;
  }

  #changed(document: ProtectedDocument, text: string): void {
    document.text = text;
    document.version += 1;
    if (document.isEditQueued) return;
    document.isEditQueued = true;
    void this.#enqueue(document, () => {
      document.isEditQueued = false;
      return this.#sendText(document);
    });
  }

  #enqueue<Result>(document: ProtectedDocument, step: () => Promise<Result>): Promise<Result> {
    const result = document.tail.then(step);
    document.tail = result.catch(() => undefined);
    return result;
  }

  /** Answers whether the host holds the text that the editor had when this began. */
  async #sendText(document: ProtectedDocument): Promise<boolean> {
    const { id, text, version, revision } = document;
    if (version === document.acceptedVersion) return true;
    const answer = isPluginConfigProtectedContent(text) && (await ask(() => this.#ports.host.edit(id, revision, text)));
    if (isPluginConfigProtectedEditResult(answer) && answer.outcome === 'accepted') {
      document.revision = answer.documentRevision;
      document.acceptedVersion = version;
      document.isRefused = false;
      return true;
    }
    // Once for a run of refusals, not for every key.
    if (!document.isRefused) this.#ports.recoveryUnavailable();
    document.isRefused = true;
    return false;
  }

  async #save(document: ProtectedDocument): Promise<boolean> {
    const { tabs, host, confirmInvalid, conflict, notSaved } = this.#ports;
    const save = (allowInvalid: boolean) => outcomeOf(() => host.save(document.id, document.revision, allowInvalid));
    let outcome = (await this.#sendText(document)) ? await save(false) : 'unavailable';
    if (outcome === 'invalid') {
      if (!(await confirmInvalid())) return false;
      outcome = await save(true);
    }
    if (outcome === 'saved') {
      document.savedVersion = document.acceptedVersion;
      if (!isDirty(document)) tabs.setDirty(document.id, false);
    } else if (outcome === 'conflict') conflict();
    else notSaved(document.title);
    return outcome === 'saved';
  }

  async #close(document: ProtectedDocument): Promise<void> {
    const { tabs, host, recoveryUnavailable } = this.#ports;
    if (isDirty(document)) await this.#sendText(document);
    // The host showed it again while this waited.
    if (tabs.exists(document.id)) return;
    const outcome = await outcomeOf(() => host.close(document.id, document.revision));
    if (outcome === 'closed' || outcome === 'recovered') this.#documents.delete(document.id);
    else if (isDirty(document)) recoveryUnavailable();
  }
}

function isDirty({ version, savedVersion }: ProtectedDocument): boolean {
  return version !== savedVersion;
}

async function ask(call: () => Promise<unknown>): Promise<unknown> {
  try {
    return await call();
  } catch (error) {
    console.error('[protected-config] the host did not answer:', error);
    return undefined;
  }
}

async function outcomeOf(call: () => Promise<unknown>): Promise<unknown> {
  return membersOf(await ask(call))['outcome'];
}
