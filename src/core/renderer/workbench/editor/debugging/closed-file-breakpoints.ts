import { ChangeSet, Text } from '@codemirror/state';
import type { BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import { lineAfterEdit } from '../base/text/moved-lines.ts';
import { textChanges } from '../base/text/text-changes.ts';

export interface ClosedFilePorts {
  readonly store: BreakpointStore;
  readonly comparablePath: (path: string) => string;
  readonly isOpen: (filePath: string) => boolean;
  /** Null for a file that is gone or very long. */
  readonly readText: (filePath: string) => Promise<string | null>;
  /** Waits until the window has nothing else to do. */
  readonly rest: () => Promise<unknown>;
}

/** Takes breakpoints along with their lines when a file changes on disk that no editor shows. */
export class ClosedFileBreakpoints {
  readonly #ports: ClosedFilePorts;
  /** By comparable path: the text that the lines of a file's breakpoints are about. */
  readonly #texts = new Map<string, Text>();
  readonly #waiting = new Set<string>();
  #isReading = false;

  constructor(ports: ClosedFilePorts) {
    this.#ports = ports;
  }

  /** The file may have another text, or none that is known here yet. */
  look(filePath: string): void {
    this.#waiting.add(filePath);
    if (!this.#isReading) void this.#readAll();
  }

  /** An editor shows the file, and its breakpoints follow that from now on. Null for one with unsaved changes. */
  opened(filePath: string, text: Text | null): void {
    if (text) this.#move(filePath, text);
    this.#texts.delete(this.#ports.comparablePath(filePath));
  }

  async #readAll(): Promise<void> {
    this.#isReading = true;
    for (const filePath of this.#waiting) {
      await this.#ports.rest();
      // Whoever asks for it from here on has it read again.
      this.#waiting.delete(filePath);
      // One that can't be read now, or is gone, may come back, as after a checkout.
      const content = this.#isFollowed(filePath) ? await this.#ports.readText(filePath).catch(() => null) : null;
      if (!this.#isFollowed(filePath)) this.#texts.delete(this.#ports.comparablePath(filePath));
      // Some program may be about to write an empty one anew.
      else if (content) this.#read(filePath, content);
    }
    this.#isReading = false;
  }

  #read(filePath: string, content: string): void {
    const text = Text.of(content.split('\n'));
    this.#move(filePath, text);
    this.#texts.set(this.#ports.comparablePath(filePath), text);
  }

  #isFollowed(filePath: string): boolean {
    return this.#ports.store.for(filePath).length > 0 && !this.#ports.isOpen(filePath);
  }

  #move(filePath: string, after: Text): void {
    const before = this.#texts.get(this.#ports.comparablePath(filePath));
    if (!before || before.eq(after)) return;
    const changes = ChangeSet.of(textChanges(before, after), before.length);
    this.#ports.store.move(filePath, (line) => lineAfterEdit(line, changes, before, after));
    this.#ports.store.saved(filePath);
  }
}
