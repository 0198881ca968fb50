import type { EditorView } from '@codemirror/view';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import type { ProfileCost, SampledProfile } from '#core/shared/developer/insights/profile-document.ts';
import { profileFunctions, profileTotal } from '#core/shared/developer/insights/profile-presentation.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import { type HotLine, pushProfileGutter } from '../../../workbench/editor/insights/profile-gutter.ts';

export interface SourceDocument {
  readonly id: string;
  readonly file: string;
  readonly view: EditorView;
  readonly dirty: boolean;
  readonly revision: number;
}

export interface HotLinePorts {
  readonly documents: () => readonly SourceDocument[];
  readonly document: (id: string) => SourceDocument | undefined;
  /** Equal for two spellings of one file. */
  readonly sourceKey: (file: string) => string;
}

function pathOfAddress(file: string): string | null {
  if (!file.startsWith('file://')) return /^[a-z][a-z\d+.-]*:\/\/|^node:/i.test(file) ? null : file;
  try {
    return decodeURIComponent(new URL(file).pathname).replace(/^\/(?=[a-z]:)/i, '');
  } catch {
    return null;
  }
}

/** The file of a frame, relative to the root. Null for any file outside it: a profile can name whatever it likes. */
export function relativeSourcePath(root: string, file: string, platform: PlatformId): string | null {
  const path = pathOfAddress(file);
  if (!path) return null;
  const isAbsolute = /^(?:[a-z]:)?[/\\]/i.test(path);
  const relative = isAbsolute ? workspaceRelativeDocumentPath(root, path, platform) : root && path;
  const segments = (relative ?? '').split(/[/\\]/).filter((each) => each !== '' && each !== '.');
  return segments.length === 0 || segments.includes('..') ? null : segments.join('/');
}

export function sourcePath(root: string, file: string, platform: PlatformId): string | null {
  const relative = relativeSourcePath(root, file, platform);
  return relative && `${root.replace(/[/\\]$/, '')}/${relative}`;
}

/** The hot lines of one profile at a time. A document that was edited loses them until another profile takes over. */
export class HotLines {
  readonly #ports: HotLinePorts;
  #annotations = new Map<string, Map<number, HotLine>>();
  /** For each document, the revision at which its lines were first painted. */
  readonly #revisions = new Map<string, number>();
  #activeProfile: SampledProfile | undefined;
  /** Null stands for all documents. */
  #wanted: Set<string | null> | undefined;
  readonly #listeners = new Set<() => void>();
  #disposed = false;

  constructor(ports: HotLinePorts) {
    this.#ports = ports;
  }

  /** `locate` answers null for a file whose lines are not to be marked. */
  annotate(profile: SampledProfile, cost: ProfileCost, locate: (file: string) => string | null): void {
    if (profile !== this.#activeProfile) this.#revisions.clear();
    this.#activeProfile = profile;
    this.#annotations = new Map();
    const whole = profileTotal(profile);
    const located = profileFunctions(profile).filter(({ line, file }) => whole > 0 && line > 0 && file !== '');
    for (const [file, rows] of Map.groupBy(located, (row) => row.file)) {
      const path = locate(file);
      if (path === null) continue;
      const key = this.#ports.sourceKey(path);
      const lines = this.#annotations.get(key) ?? new Map<number, HotLine>();
      this.#annotations.set(key, lines);
      for (const { line, [cost]: weight } of rows) {
        const percent = Math.max(Math.min(100, (weight * 100) / whole), lines.get(line)?.percent ?? 0);
        lines.set(line, { line, percent, cost });
      }
    }
    this.scheduleRefresh(null);
  }

  /** Takes the hot lines away, if they are this profile's. */
  release(profile: unknown): void {
    if (profile !== this.#activeProfile) return;
    this.#activeProfile = undefined;
    this.#annotations = new Map();
    this.scheduleRefresh(null);
  }

  /** Told whenever documents were painted anew. */
  onPainted(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** What an editor shows of the profile now. */
  linesOf({ id, file, dirty, revision }: Omit<SourceDocument, 'view'>): readonly HotLine[] {
    const lines = this.#annotations.get(this.#ports.sourceKey(file));
    return lines && !dirty && this.#revisions.get(id) === revision ? [...lines.values()] : [];
  }

  /** Repaints one document, or with null all, once for a burst of requests. */
  scheduleRefresh(documentId: string | null): void {
    if (!this.#wanted) queueMicrotask(() => this.#refresh());
    (this.#wanted ??= new Set()).add(documentId);
  }

  dispose(): void {
    this.#disposed = true;
    this.#listeners.clear();
    this.#activeProfile = undefined;
    this.#annotations.clear();
    this.#revisions.clear();
  }

  #refresh(): void {
    const wanted = [...(this.#wanted ?? [])];
    this.#wanted = undefined;
    if (this.#disposed) return;
    const { documents, document } = this.#ports;
    const all = wanted.includes(null) ? documents() : wanted.flatMap((id) => document(id!) ?? []);
    for (const each of all) this.#paint(each);
    for (const listener of this.#listeners) listener();
  }

  #paint(document: SourceDocument): void {
    const { id, file, view, dirty, revision } = document;
    const isMeasured = this.#annotations.has(this.#ports.sourceKey(file));
    if (isMeasured && !dirty && !this.#revisions.has(id)) this.#revisions.set(id, revision);
    try {
      pushProfileGutter(view, this.linesOf(document));
    } catch (error) {
      console.warn('[insights] hot lines could not be drawn:', error);
    }
  }
}
