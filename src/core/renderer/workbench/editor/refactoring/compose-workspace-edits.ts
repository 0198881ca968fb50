import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { FileTextEdits } from '#core/shared/text/text-edits.ts';
import type { Replacement } from '../find/find-panel.ts';
import { currentFileBaseline } from './baselines.ts';
import type { FileBaseline, WorkspaceReviewWriter } from './contract.ts';
import { documentPath } from './document-path.ts';
import { RefactorPreviewView, type PreviewPlace } from './preview/refactor-preview-view.ts';
import { WorkspaceEditReview } from './workspace-edit-review.ts';

type WriterHost = Pick<
  HostApi,
  | 'platform'
  | 'readFileSnapshot'
  | 'writeFile'
  | 'mutateFileResource'
  | 'statFile'
  | 'rename'
  | 'removeEntry'
  | 'restoreEntry'
>;

export interface WorkspaceEditsWindow extends Omit<WorkspaceReviewWriter, keyof WriterHost | 'entryAt'> {
  readonly host: WriterHost;
  readonly clock: Clock;
  /** A path as the person knows it, such as relative to its folder. */
  displayPath(path: string): string;
}

export interface WorkspaceEdits {
  /** The way by which every edit of the project's files goes. */
  readonly review: WorkspaceEditReview;
  /** Where the person looks through an edit. It stands in a side view of the window. */
  readonly preview: RefactorPreviewView;
  /** Begins a replacement of text in many files. */
  startReplacement(): Replacement;
  dispose(): void;
}

/** Joins the review of edits with the window's files, editors and the place where it shows. */
export function composeWorkspaceEdits(window: WorkspaceEditsWindow, place: PreviewPlace): WorkspaceEdits {
  const { host, clock } = window;
  const writer = workspaceReviewWriterFor(window);
  const review = new WorkspaceEditReview({
    writer,
    toPath: (uri) => documentPath(uri, host.platform),
    clock,
  });
  const preview = new RefactorPreviewView({
    displayPath: (path) => window.displayPath(path),
    isMac: host.platform === 'darwin',
  });
  preview.connect(review, place);
  return {
    review,
    preview,
    startReplacement() {
      const baselines = new Map<string, FileBaseline>();
      return {
        async readText(path) {
          const baseline = await currentFileBaseline(writer, path).catch(() => null);
          if (!baseline || baseline.disk.lossy) return null;
          baselines.set(writer.comparablePath(path), baseline);
          return baseline.content;
        },
        review: (edits, label, recompute) =>
          review.review(toWorkspaceEdit(edits), {
            label,
            forcePreview: true,
            baselines,
            recompute: async () => ({ edit: toWorkspaceEdit(await recompute()) }),
          }),
      };
    },
    dispose() {
      preview.dispose();
      review.dispose();
    },
  };
}

/** Replacements in files in the form in which every edit comes. */
function toWorkspaceEdit(files: readonly FileTextEdits[]): unknown {
  return { documentChanges: files.map(({ filePath, edits }) => ({ textDocument: { uri: filePath }, edits })) };
}

/** The files and editors of a window as whatever writes an edit needs them. */
export function workspaceReviewWriterFor({ host, ...window }: WorkspaceEditsWindow): WorkspaceReviewWriter {
  return {
    ...window,
    readFileSnapshot: (path) => host.readFileSnapshot(path),
    writeFile: (path, text, options) => host.writeFile(path, text, options),
    mutateFileResource: (request) => host.mutateFileResource(request),
    async entryAt(path) {
      const status = await host.statFile(path);
      return status && (status.directory ? 'folder' : 'file');
    },
    rename: (path, newPath) => host.rename(path, newPath),
    removeEntry: (path, recursive) => host.removeEntry(path, recursive),
    restoreEntry: (id) => host.restoreEntry(id),
  };
}
