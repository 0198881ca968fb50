/** Which rows stand above which lines, and what each of their items does. Lines count from one. */
import type { Text } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspCodeLens, LspCommand } from '#contracts/shared/lsp/items.ts';
import { isLspPosition, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { withSlashes } from '#core/shared/files/path-relation.ts';
import type { SymbolTree } from '../../../../model/symbols/contract.ts';
import type { NavigationMethod } from '../../contract.ts';
import { MAX_CODE_LENS_LINES, MAX_REFERENCE_TARGET_DEPTH } from './limits.ts';

/**
 * Changed in place as the server answers. A pending one without a command shows an empty title; a
 * failed one gives no item and no longer displaces our own.
 */
export interface ServerLens {
  lens: LspCodeLens;
  state: 'pending' | 'resolved' | 'failed';
}

/** A symbol whose references are counted. */
export interface ReferenceTarget {
  /**
   * Counted from one, whereas `position` is the protocol's, counted from zero, and points at the
   * symbol's name.
   */
  readonly line: number;
  readonly position: LspPosition;
  /** Absent after a failure too. */
  count?: number | undefined;
  /** The text for which the server was asked. */
  countedFor?: Text | undefined;
}

export type LensAction =
  | { readonly kind: 'navigate'; readonly method: NavigationMethod; readonly position: LspPosition }
  | { readonly kind: 'execute'; readonly command: LspCommand }
  | { readonly kind: 'run-test' | 'debug-test'; readonly line: number }
  | { readonly kind: 'run-file'; readonly debug: boolean };

export interface LensItem {
  /**
   * Must be unique among the items of one editor, because a click is traced back to its action by
   * this key alone.
   */
  readonly key: string;
  /** An empty one shows nothing, and keeps the row's place. */
  readonly title: string;
  readonly tooltip?: string;
  readonly action: LensAction | null;
}

export interface LensLine {
  readonly line: number;
  readonly items: LensItem[];
}

export interface LensSources {
  readonly server: readonly ServerLens[];
  readonly references: readonly ReferenceTarget[];
  readonly tests: readonly number[];
  readonly debugTests?: readonly number[];
  readonly entries: readonly number[];
  readonly filePath: string;
}

/** Class, method, enumeration, interface, function and structure. */
const REFERENCE_SYMBOL_KINDS: ReadonlySet<number> = new Set([5, 6, 10, 11, 12, 23]);
/** What servers call a function that has no name, and so no references. */
const NAMELESS_SYMBOL = /^<.*>$| callback$/;
const REFERENCES_HINT = /references?\b/i;
/**
 * The character before decides: `x.runTest` matches, `prune` does not.
 */
const RUN_HINT = /(?:^|[^a-z])(?:run|debug)/i;

export function lensLine({ range }: LspCodeLens): number {
  return range.start.line + 1;
}

/** Until it is resolved, only its data tells what a lens is for; the addresses in there tell nothing. */
function lensMentions({ command, data }: LspCodeLens, hint: RegExp): boolean {
  if (command) return hint.test(command.command || command.title);
  // Strings with a slash are cut out first. From `{"file":"/a/run.ts","kind":"references"}` the
  // path goes, so the lens counts as one for references and not as one for running.
  return hint.test(JSON.stringify(data ?? null).replaceAll(/"[^"]*[/\\][^"]*"/g, ''));
}

/** The lines on which the server's lenses take the place of ours. */
export function serverLensCoverage(server: readonly ServerLens[]): { references: Set<number>; run: Set<number> } {
  // A lens that failed to resolve gives its line back, so that our count or run items can appear
  // there.
  const alive = server.filter(({ state }) => state !== 'failed').map(({ lens }) => lens);
  const linesWith = (hint: RegExp) => new Set(alive.filter((lens) => lensMentions(lens, hint)).map(lensLine));
  return { references: linesWith(REFERENCES_HINT), run: linesWith(RUN_HINT) };
}

/**
 * Items stand in a row in the order of the blocks below: the server's, references, tests,
 * debugging of tests, program entries. The same order decides who gets the last rows when the
 * limit on lines is near.
 */
export function composeCodeLensLines(sources: LensSources): LensLine[] {
  const covered = serverLensCoverage(sources.server);
  const rows = new Map<number, LensLine>();
  const add = (line: number, key: string, title: string, action: LensAction | null, tooltip?: string): void => {
    // At the limit a new line is refused, while lines that have a row still receive items.
    if (!rows.has(line) && rows.size < MAX_CODE_LENS_LINES) rows.set(line, { line, items: [] });
    rows.get(line)?.items.push({ key, title, action, ...(tooltip && { tooltip }) });
  };
  // Test and entry keys are made of the line number, so a repeated line would give two items one
  // key.
  const runnable = (lines: readonly number[] = []) => [...new Set(lines)].filter((line) => !covered.run.has(line));

  // The index counts failed lenses too, so a failure leaves the keys of the others unchanged.
  for (const [index, { lens, state }] of sources.server.entries()) {
    if (state === 'failed') continue;
    add(lensLine(lens), `s${index}`, lens.command?.title ?? '', serverLensAction(lens, sources.filePath));
  }
  for (const [index, { line, position, count }] of sources.references.entries()) {
    if (covered.references.has(line)) continue;
    const action = { kind: 'navigate', method: 'textDocument/references', position: { ...position } } as const;
    // The empty item holds the row open, so the code does not jump when the count arrives.
    if (count === undefined) add(line, `r${index}`, '', null);
    else add(line, `r${index}`, referencesTitle(count), action);
  }
  for (const line of runnable(sources.tests)) {
    add(line, `t${line}`, t('codeLens.run'), { kind: 'run-test', line }, t('codeLens.runTest'));
  }
  for (const line of runnable(sources.debugTests)) {
    add(line, `t${line}d`, t('codeLens.debug'), { kind: 'debug-test', line });
  }
  for (const line of runnable(sources.entries)) {
    add(line, `e${line}r`, t('codeLens.run'), { kind: 'run-file', debug: false });
    add(line, `e${line}d`, t('codeLens.debug'), { kind: 'run-file', debug: true });
  }
  return [...rows.values()].sort((first, second) => first.line - second.line);
}

function referencesTitle(count: number): string {
  return t('codeLens.references', { count });
}

/** Commands that a server expects its client to carry out. */
function lensNavigationMethod(command: string): NavigationMethod | null {
  if (/(?:show|find|peek)\.?references$/i.test(command)) return 'textDocument/references';
  return /(?:show|find|peek)\.?implementations?$/i.test(command) ? 'textDocument/implementation' : null;
}

export function serverLensAction({ command, range }: LspCodeLens, filePath: string): LensAction | null {
  if (!command?.command) return null;
  // Commands that are recognised as navigation are carried out here; the others go back to the
  // server under their own name.
  const method = lensNavigationMethod(command.command);
  if (!method) return { kind: 'execute', command };
  const [uri, given] = command.arguments ?? [];
  // The position in the arguments counts only if they name this very file; otherwise the start of
  // the lens serves.
  const { line, character } = isLspPosition(given) && uriNamesFile(uri, filePath) ? given : range.start;
  return { kind: 'navigate', method, position: { line, character } };
}

export function uriNamesFile(uri: unknown, filePath: string): boolean {
  // An empty path is refused, since every text ends with the empty one.
  if (typeof uri !== 'string' || !uri.startsWith('file:') || filePath === '') return false;
  try {
    // Compares endings without regard to case, as the address has a scheme in front: one ending in
    // `c%3A/src/a.ts` names `C:/src/a.ts`. A malformed escape throws and counts as no match.
    return withSlashes(decodeURIComponent(uri)).toLowerCase().endsWith(withSlashes(filePath).toLowerCase());
  } catch {
    return false;
  }
}

/** One for each line that begins a symbol worth counting. */
export function referenceTargets(symbols: SymbolTree): ReferenceTarget[] {
  const targets = new Map<number, ReferenceTarget>();
  const visit = (nodes: SymbolTree, depth: number): void => {
    for (const { name, kind, range, selectionRange, children } of nodes) {
      if (targets.size >= MAX_CODE_LENS_LINES) return;
      const line = range.start.line + 1;
      // Parents come before their children, so a class and a method that begin on one line give
      // one target, the class.
      if (REFERENCE_SYMBOL_KINDS.has(kind) && !NAMELESS_SYMBOL.test(name) && !targets.has(line)) {
        targets.set(line, { line, position: { ...selectionRange.start } });
      }
      if (depth < MAX_REFERENCE_TARGET_DEPTH) visit(children, depth + 1);
    }
  };
  visit(symbols, 0);
  return [...targets.values()].sort((first, second) => first.line - second.line);
}

/**
 * Changes when an edit moves the symbol, so it identifies a target within one text only.
 */
export function targetKey({ position }: ReferenceTarget): string {
  return `${position.line}:${position.character}`;
}
