import {
  MAX_BREAKPOINT_TEXT_CHARS,
  MAX_PERSISTED_BREAKPOINT_FILES,
  MAX_PERSISTED_BREAKPOINTS_PER_FILE,
} from '#contracts/shared/debug/limits.ts';
import {
  parsePersistedBreakpoints,
  PERSISTED_BREAKPOINTS_VERSION,
  type PersistedBreakpoint,
  type PersistedBreakpoints,
} from '#contracts/shared/debug/persisted-breakpoints.ts';
import type { DebugBreakpointRequest } from '#contracts/shared/debug/records.ts';

export const BREAKPOINT_TEXTS = ['condition', 'hitCondition', 'logMessage'] as const;
export type BreakpointText = (typeof BREAKPOINT_TEXTS)[number];

export interface Breakpoint extends PersistedBreakpoint {
  /** Absent while no adapter has judged it as it is. */
  readonly verified?: boolean;
  /** Where the line is in the saved text, which is what runs, while unsaved edits have moved it. */
  readonly savedLine?: number;
}

export interface FileBreakpoints {
  readonly filePath: string;
  /** In the order of their lines. */
  readonly breakpoints: readonly Breakpoint[];
}

/** An empty text takes the member away. */
export type BreakpointPatch = { readonly enabled?: boolean } & { readonly [Name in BreakpointText]?: string };

export interface BreakpointVerdict {
  readonly filePath: string;
  readonly line: number;
  /** Undefined withdraws a verdict. */
  readonly verified: boolean | undefined;
}

function requestOf(breakpoint: DebugBreakpointRequest): DebugBreakpointRequest {
  const texts = BREAKPOINT_TEXTS.filter((name) => breakpoint[name]).map((name) => [name, breakpoint[name]]);
  return { line: breakpoint.line, ...Object.fromEntries(texts) };
}

function persisted(breakpoint: Breakpoint): PersistedBreakpoint {
  return { ...requestOf(breakpoint), enabled: breakpoint.enabled };
}

function withVerdict(breakpoint: Breakpoint, verified: boolean | undefined): Breakpoint {
  const { line, savedLine = line } = breakpoint;
  return {
    ...persisted(breakpoint),
    ...(savedLine !== line && { savedLine }),
    ...(verified !== undefined && { verified }),
  };
}

function requestedLine({ line, savedLine = line }: Breakpoint): number {
  return savedLine;
}

function byLine(breakpoints: readonly Breakpoint[]): readonly Breakpoint[] {
  return breakpoints.toSorted((left, right) => left.line - right.line);
}

/** `isEdit`: the text was edited, and the breakpoints went along with their lines. */
export type BreakpointListener = (filePath: string, isEdit: boolean) => void;

/** The line breakpoints of a window, of open files and of others, with and without a session. Entries never change. */
export class BreakpointStore {
  readonly #comparablePath: (path: string) => string;
  readonly #files = new Map<string, FileBreakpoints>();
  readonly #listeners = new Set<BreakpointListener>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparablePath = comparablePath;
  }

  onChange(listener: BreakpointListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  for(filePath: string): readonly Breakpoint[] {
    return this.#files.get(this.#comparablePath(filePath))?.breakpoints ?? [];
  }

  at(filePath: string, line: number): Breakpoint | undefined {
    return this.for(filePath).find((breakpoint) => breakpoint.line === line);
  }

  /** In the order in which they got their first breakpoint. */
  files(): readonly string[] {
    return this.all().map(({ filePath }) => filePath);
  }

  all(): readonly FileBreakpoints[] {
    return [...this.#files.values()];
  }

  /** What an adapter is asked for. */
  requestFor(filePath: string): readonly DebugBreakpointRequest[] {
    return this.for(filePath)
      .filter(({ enabled }) => enabled)
      .map((breakpoint) => ({ ...requestOf(breakpoint), line: requestedLine(breakpoint) }));
  }

  /** Answers whether the line has a breakpoint now. */
  toggle(filePath: string, line: number): boolean {
    if (this.at(filePath, line)) {
      this.remove(filePath, line);
      return false;
    }
    this.#emit(this.#put(filePath, byLine([...this.for(filePath), { line, enabled: true }])));
    return true;
  }

  remove(filePath: string, line: number): void {
    const breakpoints = this.for(filePath);
    const remaining = breakpoints.filter((breakpoint) => breakpoint.line !== line);
    if (breakpoints.length > 0) this.#emit(this.#put(filePath, remaining));
  }

  /** Takes the breakpoints along with their lines. A line without an answer is gone, and its breakpoint with it. */
  move(filePath: string, lineAfter: (line: number) => number | undefined): void {
    const before = this.for(filePath);
    const moved = new Map<number, Breakpoint>();
    for (const breakpoint of before) {
      const line = lineAfter(breakpoint.line);
      if (line === undefined || moved.has(line)) continue;
      moved.set(
        line,
        line === breakpoint.line
          ? breakpoint
          : withVerdict({ ...breakpoint, line, savedLine: requestedLine(breakpoint) }, undefined),
      );
    }
    const after = byLine([...moved.values()]);
    if (after.length === before.length && after.every((each, index) => each === before[index])) return;
    this.#emit(this.#put(filePath, after), true);
  }

  /** The file has another path now, and takes the place of what was there. */
  retarget(filePath: string, newPath: string): void {
    const moved = this.for(filePath).map((each) => withVerdict(each, undefined));
    this.#emit(this.#put(filePath, []));
    this.#emit(this.#put(newPath, moved));
  }

  /** The edited text is the file's now. */
  saved(filePath: string): void {
    this.#settle(filePath, ({ line }) => line);
  }

  /** The edited text was given up: the breakpoints go back with their lines. */
  discarded(filePath: string): void {
    this.#settle(filePath, requestedLine);
  }

  setEnabled(filePath: string, line: number, enabled: boolean): boolean {
    return this.update(filePath, line, { enabled });
  }

  /** Applies the whole patch, or answers false and changes nothing. */
  update(filePath: string, line: number, patch: BreakpointPatch): boolean {
    const before = this.at(filePath, line);
    const texts = BREAKPOINT_TEXTS.map((name) => patch[name]).filter((text) => text !== undefined);
    if (!before || texts.some((text) => text.length > MAX_BREAKPOINT_TEXT_CHARS)) return false;
    const after = withVerdict({ ...before, ...patch }, texts.length > 0 ? undefined : before.verified);
    this.#emit(this.#replace(filePath, before, after));
    return true;
  }

  /** A verdict never moves a breakpoint, and one that changes nothing is not announced. */
  applyVerification(verdicts: readonly BreakpointVerdict[]): void {
    const changed = new Set<string>();
    for (const { filePath, line, verified } of verdicts) {
      const before = this.for(filePath).find((each) => requestedLine(each) === line);
      if (before && before.verified !== verified)
        changed.add(this.#replace(filePath, before, withVerdict(before, verified)));
    }
    for (const filePath of changed) this.#emit(filePath);
  }

  persist(): PersistedBreakpoints | undefined {
    const files = this.all()
      .slice(0, MAX_PERSISTED_BREAKPOINT_FILES)
      .map(({ filePath, breakpoints }) => ({
        filePath,
        breakpoints: breakpoints.slice(0, MAX_PERSISTED_BREAKPOINTS_PER_FILE).map(persisted),
      }));
    return files.length > 0 ? { version: PERSISTED_BREAKPOINTS_VERSION, files } : undefined;
  }

  /** Answers false for a damaged document, and then keeps what it has. */
  restore(document: unknown): boolean {
    const parsed = parsePersistedBreakpoints(document);
    if (parsed) this.#replaceAll(parsed.files);
    return parsed !== null;
  }

  clear(): void {
    this.#replaceAll([]);
  }

  #replaceAll(files: readonly FileBreakpoints[]): void {
    const before = this.files();
    this.#files.clear();
    for (const { filePath, breakpoints } of files) if (breakpoints.length > 0) this.#put(filePath, byLine(breakpoints));
    for (const filePath of new Set([...before, ...this.files()])) this.#emit(filePath);
  }

  #replace(filePath: string, before: Breakpoint, after: Breakpoint): string {
    const breakpoints = this.for(filePath);
    return this.#put(filePath, breakpoints.with(breakpoints.indexOf(before), after));
  }

  /** Answers the spelling under which the file is known. */
  #put(path: string, breakpoints: readonly Breakpoint[]): string {
    const key = this.#comparablePath(path);
    const filePath = this.#files.get(key)?.filePath ?? path;
    if (breakpoints.length > 0) this.#files.set(key, { filePath, breakpoints });
    else this.#files.delete(key);
    return filePath;
  }

  #settle(filePath: string, lineOf: (breakpoint: Breakpoint) => number): void {
    const before = this.for(filePath);
    if (before.every(({ savedLine }) => savedLine === undefined)) return;
    const settled = before.map((each) => {
      const line = lineOf(each);
      return [line, withVerdict({ ...each, line, savedLine: line }, each.verified)] as const;
    });
    this.#emit(this.#put(filePath, byLine([...new Map(settled).values()])), true);
  }

  #emit(filePath: string, isEdit = false): void {
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(filePath, isEdit);
      } catch (error) {
        console.error('[breakpoints] listener failed:', error);
      }
    }
  }
}
