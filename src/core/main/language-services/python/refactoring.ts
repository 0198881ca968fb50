/*
 * Answers a code action request with extractions that rope computes in a separate Python process.
 * `request` drops what isn't worth a process, turns the selection into text offsets and cancels
 * the earlier request for the same file. `#actions` then finds the interpreter and runs the wanted
 * kinds side by side, each through `#extract`, which sends the document over stdin and reads the
 * whole new text back. `editTowards` makes an edit of the original document from that. One abort
 * signal, fed by newer requests and by `dispose`, goes through all of these steps.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { PositionReader } from '#core/shared/text/text-edits.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { PythonRefactorService } from '../contract.ts';
import { lspError } from '../errors.ts';
import { PYTHON_EXTRACTION_TIMEOUT_MS } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { requestCancelled } from '../protocol/connection.ts';
import { ROPE_MISSING_EXIT_CODE, ROPE_SNAPSHOT_HELPER } from './rope-helper.ts';
import { temporaryPrefix } from '../../filesystem/temporary-folders.ts';

export interface PythonRefactoringPorts {
  /** Answers the root that holds the document, which must be one of the given ones. */
  readonly authorize: (filePath: string, roots: readonly string[]) => string;
  /** Null while no interpreter is selected. */
  readonly resolvePython: (root: string, signal: AbortSignal) => Promise<{ readonly executablePath: string } | null>;
  readonly environment: Environment;
  readonly executeProcess: ExecuteProcess;
}

const EXTRACTIONS = [
  { kind: 'variable', actionKind: 'refactor.extract.variable', title: 'commands.extract-variable' },
  { kind: 'method', actionKind: 'refactor.extract.function', title: 'commands.extract-method' },
] as const;
/** The light bulb asks so at every move of the cursor, which is worth no process. */
const AUTOMATIC_TRIGGER = 2;
const FAILED = 'VORN_LSP_REFACTOR_FAILED';

export function offset(text: string, { line, character }: LspPosition): number {
  if (![line, character].every((count) => Number.isSafeInteger(count) && count >= 0))
    throw new Error('Invalid extraction selection');
  let start = 0;
  for (let skipped = 0; skipped < line; skipped += 1) {
    // Without a further line break `indexOf` gives -1 and `start` becomes 0, which no real later
    // line can have.
    start = text.indexOf('\n', start) + 1;
    if (start === 0) throw new Error('Extraction selection is outside the document');
  }
  const lineBreak = text.indexOf('\n', start);
  // The carriage return is dropped only to measure the line. The end of the content is a valid
  // position, but a place between "\r" and "\n" is not.
  const content = text.slice(start, lineBreak === -1 ? undefined : lineBreak).replace(/\r$/, '');
  if (character > content.length) throw new Error('Extraction selection is outside the line');
  return start + character;
}

/**
 * The range is measured in the text as it was requested, so the edit fits only that state of the
 * document.
 */
function editTowards({ filePath, text }: LspDocument, result: string): object {
  const { start, end, text: newText } = documentEdit(text, result);
  const positions = new PositionReader(text);
  const range = { start: positions.at(start), end: positions.at(end) };
  return { changes: { [pathToFileURL(filePath).href]: [{ range, newText }] } };
}

/** Offers "extract variable" and "extract method" through the rope of the project's interpreter. */
export class PythonRefactoring implements PythonRefactorService {
  readonly #ports: PythonRefactoringPorts;
  readonly #disposal = new AbortController();
  /** By file: a newer request ends the one before. */
  readonly #newest = new Map<string, AbortController>();
  readonly #running = new Set<Promise<unknown>>();

  constructor(ports: PythonRefactoringPorts) {
    this.#ports = ports;
  }

  async request(params: LspRequestParams): Promise<unknown> {
    const { document, range, extra, method } = params;
    const only = memberOf(extra, 'context', 'only');
    // The added dots make a kind match by whole segments: "refactor.extract" covers
    // "refactor.extract.variable", but "refactor.ext" doesn't. Without a list of kinds both are
    // wanted.
    const wanted = EXTRACTIONS.filter(
      ({ actionKind }) => !Array.isArray(only) || only.some((kind) => `${actionKind}.`.startsWith(`${String(kind)}.`)),
    );
    if (!range || wanted.length === 0 || memberOf(extra, 'context', 'triggerKind') === AUTOMATIC_TRIGGER) return [];
    const selection = { start: offset(document.text, range.start), end: offset(document.text, range.end) };
    // An empty or reversed selection has nothing to extract and is no error.
    if (selection.start >= selection.end) return [];
    const root = this.#ports.authorize(document.filePath, document.workspaceFolders);

    const key = comparableFsPath(document.filePath);
    const own = new AbortController();
    // The new controller replaces the old one before the older request gets to its clean-up, which
    // then finds a controller that isn't its own and leaves the entry alone.
    this.#newest.get(key)?.abort();
    this.#newest.set(key, own);
    const signal = AbortSignal.any([own.signal, this.#disposal.signal]);
    const running = this.#actions(document, root, selection, wanted, signal);
    this.#running.add(running);
    try {
      // Throwing here replaces the result as well as any error, so an aborted request ends as
      // cancelled even if its helper had already succeeded.
      return await running.finally(() => {
        if (signal.aborted) throw requestCancelled(method);
      });
    } finally {
      this.#running.delete(running);
      if (this.#newest.get(key) === own) this.#newest.delete(key);
    }
  }

  /** Resolves when no helper and no copy of a document is left. */
  async dispose(): Promise<void> {
    // The abort comes first, so that the wait is for helpers being stopped and not for their full
    // run. Their rejections don't matter here.
    this.#disposal.abort();
    await Promise.allSettled(this.#running);
  }

  /** Statements make a function but no variable, so only the failure of all that were wanted is one. */
  async #actions(
    document: LspDocument,
    root: string,
    selection: { readonly start: number; readonly end: number },
    wanted: readonly (typeof EXTRACTIONS)[number][],
    signal: AbortSignal,
  ): Promise<object[]> {
    const python = await this.#ports.resolvePython(root, signal);
    if (!python) throw lspError(FAILED, 'lspErrors.extractionNoPython');
    // Waiting for all outcomes, not just the first failure, keeps this promise in `#running` until
    // every extraction has removed its folder.
    const outcomes = await Promise.allSettled(
      wanted.map(async ({ kind, actionKind, title }) => {
        const result = await this.#extract(
          python.executablePath,
          { source: document.text, kind, ...selection },
          signal,
        );
        return { title: t(title), kind: actionKind, edit: editTowards(document, result) };
      }),
    );
    const actions = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
    // `request` never passes an empty `wanted`, so without actions there is a last outcome and it
    // is a rejection. When both kinds fail, the method's reason is the one reported.
    if (actions.length === 0) throw (outcomes.at(-1) as PromiseRejectedResult).reason;
    return actions;
  }

  /** Python imports from where it runs and from PYTHONPATH: in the project, its "json.py" would be run. */
  async #extract(python: string, input: object, signal: AbortSignal): Promise<string> {
    // Each extraction has a folder of its own, since two may run at once for one request.
    const folder = await mkdtemp(join(tmpdir(), temporaryPrefix('extraction')));
    try {
      const helper = join(folder, 'helper.py');
      const snapshot = join(folder, 'snapshot');
      await writeFile(helper, ROPE_SNAPSHOT_HELPER);
      await mkdir(snapshot);
      // With `-E` Python ignores PYTHONPATH and its other variables, and with `-B` it writes no
      // bytecode files. The working folder is the empty snapshot, not the project.
      const { code, stdout, stderr } = await this.#ports.executeProcess(python, ['-E', '-B', helper, snapshot], {
        cwd: snapshot,
        env: this.#ports.environment,
        stdin: JSON.stringify(input),
        timeoutMs: PYTHON_EXTRACTION_TIMEOUT_MS,
        signal,
      });
      if (code === ROPE_MISSING_EXIT_CODE) throw lspError(FAILED, 'lspErrors.extractionNoRope', { python });
      // An interpreter's start-up files may print too.
      const text = code === 0 ? memberOf(JSON.parse(stdout.slice(stdout.lastIndexOf('{"text": '))), 'text') : null;
      // Searching for the last `{"text": ` finds the answer even if the document contains these
      // characters, as JSON escapes quotes inside a string.
      if (typeof text === 'string') return text;
      // A Python traceback names its exception in the last line.
      // "rope.base.exceptions.RefactoringError: Bad range" is cut to "Bad range", while a built-in
      // error keeps its name. Empty stderr gives an empty reason.
      const reason = stderr
        .trim()
        .split('\n')
        .at(-1)!
        .replace(/^rope[\w.]+: /, '');
      throw lspError(FAILED, 'lspErrors.extractionFailed', { reason });
    } finally {
      // Runs after success, failure and abort alike, so no copy of the document stays on disk.
      // `force` accepts a folder that is already gone.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 });
    }
  }
}
