/*
 * Holds breakpoints by owner and then by file, and merges them on request with the list the caller
 * passes in. Input is checked against fixed limits before anything is stored, so a rejected call
 * leaves the earlier state as it was. Entries are cloned on the way in and out, so callers can't
 * change what is held.
 */
import {
  MAX_BREAKPOINT_TEXT_CHARS,
  MAX_DEBUG_ID_CHARS,
  MAX_PERSISTED_BREAKPOINTS_PER_FILE,
} from '#contracts/shared/debug/limits.ts';
import type { DebugBreakpointRequest } from '#contracts/shared/debug/records.ts';
import { isBoundedText } from '#contracts/shared/lsp/protocol.ts';
import { MAX_TEMPORARY_DEBUG_FILES, MAX_TEMPORARY_DEBUG_OWNERS } from './limits.ts';

type Entries = readonly DebugBreakpointRequest[];

function isValidEntry({ line, condition, hitCondition, logMessage }: DebugBreakpointRequest): boolean {
  const isText = (text: unknown): boolean => text === undefined || isBoundedText(text, MAX_BREAKPOINT_TEXT_CHARS);
  return Number.isSafeInteger(line) && line >= 1 && [condition, hitCondition, logMessage].every(isText);
}

/** Breakpoints that assistant tasks lay over the person's own. The person's wins a line, then the earliest owner's. */
export class TemporaryDebugBreakpoints {
  readonly #owners = new Map<string, Map<string, Entries>>();

  set(owner: string, file: string, entries: Entries): void {
    const isNamed = owner !== '' && owner.length <= MAX_DEBUG_ID_CHARS && file !== '';
    if (!isNamed || entries.length > MAX_PERSISTED_BREAKPOINTS_PER_FILE || !entries.every(isValidEntry)) {
      throw new Error('Invalid temporary debug breakpoint');
    }
    if (!this.#owners.has(owner) && this.#owners.size >= MAX_TEMPORARY_DEBUG_OWNERS) {
      throw new Error('Too many active breakpoint overlays');
    }
    const files = this.#owners.get(owner) ?? new Map<string, Entries>();
    // Replacing the entries of a file the owner already has doesn't count against the limit.
    if (!files.has(file) && files.size >= MAX_TEMPORARY_DEBUG_FILES)
      throw new Error('Too many temporary breakpoint files');
    // Setting an existing key keeps its place in the map, so an owner keeps its rank until it is
    // cleared.
    this.#owners.set(owner, files.set(file, structuredClone(entries)));
  }

  merge(file: string, own: Entries): DebugBreakpointRequest[] {
    const merged = [...own];
    const taken = new Set(own.map(({ line }) => line));
    for (const entry of [...this.#owners.values()].flatMap((files) => files.get(file) ?? [])) {
      if (taken.has(entry.line) || merged.length >= MAX_PERSISTED_BREAKPOINTS_PER_FILE) continue;
      taken.add(entry.line);
      merged.push(entry);
    }
    return structuredClone(merged);
  }

  files(): string[] {
    return [...new Set([...this.#owners.values()].flatMap((files) => [...files.keys()]))];
  }

  /** Answers the files that the owner had. */
  clear(owner: string): string[] {
    const files = [...(this.#owners.get(owner)?.keys() ?? [])];
    this.#owners.delete(owner);
    return files;
  }

  dispose(): void {
    this.#owners.clear();
  }
}
