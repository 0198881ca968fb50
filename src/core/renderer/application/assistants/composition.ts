/** What the assistants' tasks are started from, and whether that still is so. It reads the window as it is, each time. */
import { IDE_RUNTIME_LIMITS } from '#contracts/plugin-api/evidence/limits.ts';
import { type IdeRuntimeOrigin, isIdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { DebugRecording } from '#contracts/shared/debug/recording.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import type { AppliedAssistantEdit } from '../../model/assistants/contract.ts';
import { plainCheckReason } from '../../model/assistants/failure-text.ts';
import type { DebugModel } from '../../model/developer/debug/debug-model.ts';
import {
  isCurrentServerSnapshot,
  type DocumentSymbolNode,
  type DocumentSymbolSnapshot,
} from '../../model/symbols/contract.ts';
import type { ReviewOptions, ReviewOutcome, Verification } from '../../workbench/editor/refactoring/contract.ts';
import { resolveProjectPath } from './project-paths.ts';

export interface AssistantDocument {
  readonly filePath: string;
  readonly root: string | null;
  readonly revision: number | undefined;
  readonly dirty: boolean;
}

export interface CursorSymbol {
  readonly snapshot: DocumentSymbolSnapshot;
  /** The cursor, from zero. */
  readonly position: { readonly line: number; readonly character: number };
}

export interface PreparedAssistantEdit {
  readonly edit: unknown;
  readonly computedBaselines: ReviewOptions['computedBaselines'];
  readonly label: string;
}

export interface AssistantCompositionPorts {
  readonly platform: PlatformId;
  folders(): readonly string[];
  root(): string | null;
  /** Of the window's folders. */
  generation(): number;
  /** The file tabs. */
  documents(): readonly AssistantDocument[];
  /** Undefined until the debugger is loaded. */
  debug(): Pick<DebugModel, 'stopIdentity' | 'callStack' | 'activeFrameId' | 'sessions'> | undefined;
  recording(): DebugRecording | null;
  profileOrigin(origin: IdeRuntimeOrigin): IdeRuntimeOrigin | null | undefined;
  outputOrigin(origin: IdeRuntimeOrigin): IdeRuntimeOrigin | null | undefined;
  /** Of the editor that shows the file. */
  cursorSymbol(filePath: string): CursorSymbol | undefined;
  /** Settles once the server has answered for the file's present text. */
  readSymbols(filePath: string): Promise<void>;
  readonly review: { review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> };
  readonly tasks: {
    preparedEdit(taskId: string): Promise<PreparedAssistantEdit>;
    verification(taskId: string): Promise<Verification>;
  };
}

export interface RefactoringCapture {
  readonly origin: IdeRuntimeOrigin;
  readonly target: { readonly path: string; readonly symbol: string; readonly range: LspRange };
}

/** For the person: what a check came to, and not only by its code. */
function presentedVerification({ status, summary }: Verification): Verification {
  return { status, summary: t(`ai.verification.${status}`, { reason: plainCheckReason(summary) }) };
}

export type IdeAssistantComposition = ReturnType<typeof createIdeAssistantComposition>;

export function createIdeAssistantComposition(ports: AssistantCompositionPorts) {
  const { platform } = ports;
  const generation = (): string => String(ports.generation());
  const revisionOf = ({ revision }: AssistantDocument): string => String(revision ?? 0);
  const documentAt = (path: string): AssistantDocument | undefined =>
    ports.documents().find(({ filePath }) => filePath === path);

  /** Moves with every edit of an open document, and not when one is merely opened. */
  function documentSetRevision(): string {
    const edited = ports.documents().filter(({ revision = 0 }) => revision > 0);
    const revisions = edited.map((document) => `${document.filePath}\n${revisionOf(document)}`).sort();
    return sha256Hex(JSON.stringify([generation(), ...revisions]));
  }

  function documentOrigin(identity: string, document: AssistantDocument): IdeRuntimeOrigin | null {
    const { root, filePath } = document;
    if (root === null) return null;
    const documents = [{ uri: filePath, revision: revisionOf(document) }];
    return { projectId: root, identity, revision: generation(), frameId: null, documents };
  }

  /** The same record again as long as nothing has changed that it was made from; null otherwise. */
  function liveOrigin(origin: IdeRuntimeOrigin): IdeRuntimeOrigin | null {
    const { projectId, identity, revision, frameId, documents } = origin;
    if (!ports.folders().includes(projectId)) return null;
    const isPlain = frameId === null && documents.length === 0;
    if (identity.startsWith('ide-document:')) {
      const current = documents.map(({ uri }) => {
        const document = documentAt(uri);
        return { uri, revision: document ? revisionOf(document) : null };
      });
      const isSame =
        revision === generation() &&
        frameId === null &&
        documents.length > 0 &&
        current.every((document, index) => document.revision === documents[index]!.revision);
      if (!isSame) return null;
      return {
        projectId,
        identity,
        revision: generation(),
        frameId: null,
        documents: documents.map((each) => ({ ...each })),
      };
    }
    if (identity.startsWith('ide-project:') && projectId === ports.root() && revision === generation() && isPlain) {
      return { projectId, identity, revision: generation(), frameId: null, documents: [] };
    }
    const recording = ports.recording();
    if (recording && recording.id === identity && recording.projectId === projectId && isPlain) {
      const isCurrent =
        revision === recording.revision && projectId === ports.root() && revision === documentSetRevision();
      return isCurrent ? { projectId, identity, revision, frameId: null, documents: [] } : null;
    }
    return stopOrigin(origin) ?? ports.profileOrigin(origin) ?? ports.outputOrigin(origin) ?? null;
  }

  function stopOrigin({ projectId, identity }: IdeRuntimeOrigin): IdeRuntimeOrigin | null {
    const debug = ports.debug();
    const stop = debug?.stopIdentity(projectId, documentSetRevision());
    const session = debug?.sessions.find(({ id }) => id === identity);
    if (!debug || !stop || stop.sessionId !== identity || session?.workspaceRoot !== projectId) return null;
    const file = debug.callStack.find(({ id }) => id === debug.activeFrameId)?.filePath;
    return {
      projectId: stop.projectId,
      identity: stop.sessionId,
      revision: String(stop.stopRevision),
      frameId: String(stop.frameId),
      documents: file === undefined ? [] : [{ uri: file, revision: stop.documentRevision }],
    };
  }

  /** None in a file with unsaved changes, which an agent can't see. */
  function savedCursor(filePath: string): CursorSymbol | undefined {
    return documentAt(filePath)?.dirty === false ? ports.cursorSymbol(filePath) : undefined;
  }

  /** The innermost symbol under the cursor. */
  function capture(filePath: string): RefactoringCapture | null {
    const document = documentAt(filePath);
    const cursor = savedCursor(filePath);
    if (!document?.root || !cursor || !isCurrentServerSnapshot(cursor.snapshot)) return null;
    const symbol = innermost(cursor.snapshot.symbols, cursor.position);
    const path = workspaceRelativeDocumentPath(document.root, filePath, platform);
    const origin = documentOrigin('ide-document:refactoring', document);
    if (!symbol || !path || !origin) return null;
    return { origin, target: { path, symbol: symbol.name, range: symbol.selectionRange } };
  }

  /** Shows the person an edit that a task has left, with what its check came to. */
  function reviewPrepared(
    { edit, label, computedBaselines }: PreparedAssistantEdit,
    verification: Verification,
    source: ReviewOptions['source'],
    afterApply?: ReviewOptions['afterApply'],
  ): Promise<ReviewOutcome> {
    return ports.review.review(edit, {
      label,
      computedBaselines,
      verification: presentedVerification(verification),
      forcePreview: true,
      source,
      afterApply,
    });
  }

  return {
    documentSetRevision,
    liveOrigin,
    reviewPrepared,
    resolvePath: (root: string, relative: string) => resolveProjectPath(ports.folders(), root, relative, platform),

    /** What the selected text of a file is asked about with. */
    inlineChatOrigin(filePath: string): IdeRuntimeOrigin | null {
      const document = documentAt(filePath);
      return document ? documentOrigin('ide-document:inline-chat', document) : null;
    },

    capture,

    /** The same, also of a server that is still reading the file. Null at once where there will be nothing. */
    captureWhenRead(filePath: string): Promise<RefactoringCapture | null> | null {
      const captured = capture(filePath);
      if (captured) return Promise.resolve(captured);
      const snapshot = savedCursor(filePath)?.snapshot;
      if (!snapshot || snapshot.status === 'no-server' || isCurrentServerSnapshot(snapshot)) return null;
      return ports.readSymbols(filePath).then(() => capture(filePath));
    },

    /** Answers whether all that was checked is in the project. */
    async reviewAssistantEdit(
      taskId: string,
      afterApply?: (result: AppliedAssistantEdit) => Promise<void>,
    ): Promise<boolean> {
      const prepared = await ports.tasks.preparedEdit(taskId);
      const verification = await ports.tasks.verification(taskId);
      // Refuses when the files were changed while the verification was read.
      await ports.tasks.preparedEdit(taskId);
      const presented = { ...prepared, label: t('ai.menu') };
      return (await reviewPrepared(presented, verification, 'code-action', afterApply)) === 'applied';
    },

    /** What a task about the project's tests is started from. Of many open documents it names the edited ones first. */
    testingOrigin(): IdeRuntimeOrigin | null {
      const root = ports.root();
      if (root === null) return null;
      const documents = ports
        .documents()
        .filter((document) => document.root === root)
        .toSorted((left, right) => Number((right.revision ?? 0) > 0) - Number((left.revision ?? 0) > 0))
        .slice(0, IDE_RUNTIME_LIMITS.documents)
        .map((document) => ({ uri: document.filePath, revision: revisionOf(document) }));
      const origin = (): IdeRuntimeOrigin => ({
        projectId: root,
        identity: documents.length > 0 ? 'ide-document:testing' : 'ide-project:testing',
        revision: generation(),
        frameId: null,
        documents,
      });
      // Long paths leave room for fewer.
      while (documents.length > 0 && !isIdeRuntimeOrigin(origin())) documents.pop();
      return origin();
    },

    /** The files with unsaved changes, by their paths below the project. */
    changedFiles(): string[] {
      const root = ports.root();
      if (root === null) return [];
      return ports
        .documents()
        .flatMap(({ dirty, filePath }) =>
          dirty ? (workspaceRelativeDocumentPath(root, filePath, platform) ?? []) : [],
        );
    },
  };
}

function innermost(
  symbols: readonly DocumentSymbolNode[],
  position: CursorSymbol['position'],
): DocumentSymbolNode | undefined {
  const found = symbols.findLast(({ range }) => holds(range, position));
  return found && (innermost(found.children, position) ?? found);
}

function holds({ start, end }: LspRange, { line, character }: CursorSymbol['position']): boolean {
  const isAfterStart = line > start.line || (line === start.line && character >= start.character);
  return isAfterStart && (line < end.line || (line === end.line && character <= end.character));
}
