import path from 'node:path';
import { NO_PARTNER } from '#contracts/shared/diff/common-items.ts';
import { matchLines } from '#contracts/shared/diff/line-diff.ts';
import { lspRange, type LspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { pathOfServerUri } from '../../../language-services/document-uri.ts';
import type { IdeToolRoot } from '../tool-root.ts';
import { ideToolDocument } from './project-source.ts';

/** By line on disk the line in the window, and the other way round. Lines that differ have none. */
interface Lines {
  readonly inWindow: ReadonlyMap<number, number>;
  readonly onDisk: ReadonlyMap<number, number>;
}

/** Agents read files from disk, while the servers hold what is typed in the window. This leads from one to the other. */
export class UnsavedLines {
  readonly #root: IdeToolRoot;
  readonly #heldText: (filePath: string) => string | undefined;
  readonly #lines = new Map<string, Promise<Lines | null>>();

  constructor(root: IdeToolRoot, heldText: (filePath: string) => string | undefined) {
    this.#root = root;
    this.#heldText = heldText;
  }

  /** Where a place of the file on disk is in the window's text. */
  async inWindow(document: LspDocument, { line, character }: LspPosition): Promise<LspPosition> {
    const lines = await this.#linesOf(document.filePath, document);
    const there = lines ? lines.inWindow.get(line) : line;
    if (there !== undefined) return { line: there, character };
    const name = path.basename(document.filePath);
    throw new IdeToolError('ide_document_unavailable', `${name} has unsaved changes in this line`);
  }

  /** Servers' entries as the files on disk have them, without those that stand in unsaved lines alone. */
  async onDisk(
    entries: readonly unknown[],
    filePath: string,
  ): Promise<{ readonly entries: unknown[]; readonly isWhole: boolean }> {
    let isWhole = true;
    const listOf = async (values: readonly unknown[], file: string): Promise<unknown[]> => {
      const kept: unknown[] = [];
      for (const value of values) {
        const moved = await move(value, file);
        if (moved === undefined) isWhole = false;
        else kept.push(moved);
      }
      return kept;
    };
    const move = async (value: unknown, file: string, isFile = false): Promise<unknown> => {
      if (Array.isArray(value)) return await listOf(value, file);
      if (!isRecord(value)) return value;
      const range = lspRange(value);
      if (range) return movedRange(range, await this.#linesOf(file), isFile);
      // Where no function calls, the file does, by its start in place of a name.
      const name = lspRange(value['selectionRange']);
      const hasNoName = name !== null && isStartOfText(name);
      // The ranges of a call are in the file of who calls.
      const own = pathOfServerUri(value['uri'] ?? value['targetUri']) ?? file;
      const caller = isRecord(value['from']) ? pathOfServerUri(value['from']['uri']) : null;
      const members: [string, unknown][] = [];
      for (const [key, member] of Object.entries(value)) {
        const moved = key === 'data' ? member : await move(member, caller ?? own, hasNoName && key === 'range');
        if (moved === undefined && member !== undefined) return undefined;
        members.push([key, moved]);
      }
      return Object.fromEntries(members);
    };
    return { entries: await listOf(entries, filePath), isWhole };
  }

  /** Null where the texts are the same, or only the disk's is known. */
  #linesOf(filePath: string, document?: LspDocument): Promise<Lines | null> {
    const known = this.#lines.get(filePath) ?? this.#compare(filePath, document);
    this.#lines.set(filePath, known);
    return known;
  }

  async #compare(filePath: string, document?: LspDocument): Promise<Lines | null> {
    const held = this.#heldText(filePath);
    if (held === undefined || !isInsideFsPath(filePath, this.#root.path)) return null;
    const relative = path.relative(this.#root.path, filePath).split(path.sep).join('/');
    const text = document?.text ?? (await ideToolDocument(this.#root, relative).catch(() => undefined))?.text;
    if (text === undefined || text === held) return null;
    const pairs = Array.from(matchLines(text, held, false).partners, (partner, line) => [line, partner] as const);
    const common = pairs.filter(([, partner]) => partner !== NO_PARTNER);
    return { inWindow: new Map(common), onDisk: new Map(common.map(([line, partner]) => [partner, line])) };
  }
}

const isStartOfText = ({ start, end }: LspRange): boolean =>
  start.line === 0 && start.character === 0 && end.line === 0 && end.character === 0;

function movedRange({ start, end }: LspRange, lines: Lines | null, isFile: boolean): LspRange | undefined {
  if (!lines || isStartOfText({ start, end })) return { start, end };
  const from = isFile ? 0 : lines.onDisk.get(start.line);
  if (from === undefined) return undefined;
  // A range of whole lines ends before the next one, which may be another by now.
  const endsBefore = end.character === 0 && end.line > start.line ? 1 : 0;
  const isAfter = (line?: number): line is number => line !== undefined && line >= from;
  const to = lines.onDisk.get(end.line - endsBefore);
  if (isAfter(to)) return { start: { ...start, line: from }, end: { ...end, line: to + endsBefore } };
  // A function stays one while its last lines are being typed.
  for (let line = end.line - endsBefore - 1; line >= start.line; line -= 1) {
    const last = lines.onDisk.get(line);
    if (isAfter(last)) return { start: { ...start, line: from }, end: { line: last + 1, character: 0 } };
  }
  return undefined;
}
