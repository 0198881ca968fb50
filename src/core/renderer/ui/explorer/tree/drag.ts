/*
 * Lets rows be dragged onto folders with the pointer, and takes files dragged in from outside. A
 * press only records a possible drag; the first move past the threshold starts it, later moves
 * shift the preview and mark the folder below, and the release passes paths, folder and roots to
 * `movePaths`. However a drag ends, it goes through `cancelDrag`, so that listeners, preview and
 * mark disappear together. Files from outside come through the browser's own drag events, but
 * share the folder lookup and the one marked row.
 */
import { element } from '../../kit/element.ts';
import { DRAG_PREVIEW_OFFSET_PX, DRAG_THRESHOLD_PX } from '../limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { isBelow, isInside, isSameList, outermostPaths } from '../paths.ts';

interface TreeDragPorts {
  readonly tree: HTMLElement;
  roots(): readonly string[];
  /** Whether rows can't be dragged now. */
  isPaused(): boolean;
  /** The chosen paths if this one is among them, else it alone. */
  targetsFor(path: string): readonly string[];
  choose(path: string): void;
  movePaths(paths: readonly string[], folder: string, roots: readonly string[]): void;
  importFiles(files: readonly File[], folder: string): void;
}

interface Drag {
  readonly pointerId: number;
  readonly source: string;
  /**
   * The roots at the time of the press. A move that finds others gives the drag up, and
   * `movePaths` gets this list, not a fresh one.
   */
  readonly roots: readonly string[];
  readonly x: number;
  readonly y: number;
  /**
   * Aborting it takes off the document and window listeners of this one drag.
   */
  readonly listeners: AbortController;
  /** Once the pointer has left the place of the press. */
  started: { readonly paths: readonly string[]; readonly preview: HTMLElement } | undefined;
}

/** Moves rows onto folders with the pointer, and takes files that are dropped from outside. */
export class TreeDrag {
  readonly #ports: TreeDragPorts;
  readonly #listeners = new AbortController();
  #drag: Drag | undefined;
  /**
   * The row that wears `drop-target` now, kept so that the next mark can take the class off again.
   */
  #target: HTMLElement | undefined;

  constructor(ports: TreeDragPorts) {
    this.#ports = ports;
    const { tree } = ports;
    const { signal } = this.#listeners;
    tree.addEventListener('pointerdown', (event) => this.#onPress(event), { signal });
    tree.addEventListener('dragover', (event) => this.#onFilesOver(event), { signal });
    tree.addEventListener('drop', (event) => this.#onFilesDropped(event), { signal });
    // This also fires when the pointer passes from one row to the next; the following `dragover`
    // sets the mark again.
    tree.addEventListener('dragleave', () => this.#mark(undefined), { signal });
  }

  /**
   * Does no harm without a drag: each step then finds nothing to undo.
   */
  cancelDrag(): void {
    this.#drag?.listeners.abort();
    this.#drag?.started?.preview.remove();
    this.#drag = undefined;
    this.#mark(undefined);
  }

  dispose(): void {
    this.cancelDrag();
    this.#listeners.abort();
  }

  /**
   * The press isn't prevented, so without enough movement it still becomes an ordinary click.
   */
  #onPress(event: PointerEvent): void {
    const row = rowAt(event.target);
    const source = row?.dataset['path'];
    const roots = [...this.#ports.roots()];
    if (event.button !== 0 || source === undefined || roots.includes(source) || this.#ports.isPaused()) return;
    this.cancelDrag();
    const listeners = new AbortController();
    // The end of the drag or `dispose` takes these listeners off, whichever comes first. They sit
    // on the document and capture, so the drag goes on outside the tree and sees events before
    // handlers further down can stop them.
    const options = { capture: true, signal: AbortSignal.any([listeners.signal, this.#listeners.signal]) };
    const { pointerId, clientX: x, clientY: y } = event;
    this.#drag = { pointerId, source, roots, x, y, listeners, started: undefined };
    document.addEventListener('pointermove', (move) => this.#onMove(move), options);
    document.addEventListener('pointerup', (release) => this.#onRelease(release), options);
    document.addEventListener('pointercancel', () => this.cancelDrag(), options);
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && this.cancelDrag(), options);
    window.addEventListener('blur', () => this.cancelDrag(), { signal: options.signal });
  }

  #onMove(event: PointerEvent): void {
    const drag = this.#drag;
    // A second finger has its own id, and must neither steer nor end this drag.
    if (!drag || event.pointerId !== drag.pointerId) return;
    if (this.#ports.isPaused() || !isSameList(this.#ports.roots(), drag.roots)) {
      this.cancelDrag();
      return;
    }
    // Below the threshold `#start` gives undefined, so the next move tries again. Once it gave a
    // value, paths and preview stay the same until the end.
    drag.started ??= this.#start(drag, event);
    if (!drag.started) return;
    event.preventDefault();
    const { paths, preview } = drag.started;
    preview.style.left = `${event.clientX + DRAG_PREVIEW_OFFSET_PX}px`;
    preview.style.top = `${event.clientY + DRAG_PREVIEW_OFFSET_PX}px`;
    this.#mark(this.#folderAt(event, paths));
  }

  #start(drag: Drag, event: PointerEvent): Drag['started'] {
    // Measured in a straight line from the press: 3 px across and 4 px down make 5.
    if (Math.hypot(event.clientX - drag.x, event.clientY - drag.y) < DRAG_THRESHOLD_PX) return undefined;
    const targets = this.#ports
      .targetsFor(drag.source)
      .filter((path) => drag.roots.some((root) => isBelow(path, root)));
    const paths = outermostPaths(targets);
    const [first] = paths;
    if (first === undefined) {
      this.cancelDrag();
      return undefined;
    }
    // Counted before nested paths are folded together: a folder chosen along with a file in it
    // makes two targets, so the selection stays as it is although one path moves.
    if (targets.length === 1) this.#ports.choose(drag.source);
    // Three outermost paths show the name of the first and ` +2`.
    const more = paths.length > 1 ? ` +${paths.length - 1}` : '';
    const preview = element('div', { class: 'tree-drag-preview' }, baseName(first) + more);
    document.body.append(preview);
    return { paths, preview };
  }

  #onRelease(event: PointerEvent): void {
    const drag = this.#drag;
    if (!drag || event.pointerId !== drag.pointerId) return;
    const folder = drag.started && this.#folderAt(event, drag.started.paths)?.dataset['path'];
    // Clears the field before `movePaths` runs; the local `drag` still holds the paths and roots.
    this.cancelDrag();
    // A press that never became a drag ends here, and its click goes through.
    if (!drag.started) return;
    this.#swallowClick();
    if (folder !== undefined) this.#ports.movePaths(drag.started.paths, folder, drag.roots);
  }

  /** The release of a drag is no click on what lies below. */
  #swallowClick(): void {
    const click = new AbortController();
    const signal = AbortSignal.any([click.signal, this.#listeners.signal]);
    const swallow = (event: MouseEvent): void => {
      event.preventDefault();
      event.stopPropagation();
      click.abort();
    };
    document.addEventListener('click', swallow, { capture: true, signal });
    // Not every release is followed by a click. Without the timer the listener would wait and
    // swallow the next real one.
    setTimeout(() => click.abort(), 0);
  }

  /** The folder row under the pointer that takes these paths. */
  #folderAt({ clientX, clientY }: MouseEvent, paths: readonly string[]): HTMLElement | undefined {
    const row = rowAt(document.elementFromPoint(clientX, clientY));
    const folder = row?.dataset['path'];
    // The point may hit anything on the page, so the row must also belong to this tree.
    if (!row || folder === undefined || !this.#ports.tree.contains(row) || !row.classList.contains('directory')) {
      return undefined;
    }
    if (!this.#ports.roots().some((root) => isInside(folder, root))) return undefined;
    // A folder can't go into itself or below: with `/a/b` dragged, `/a/b/c` is refused. Files from
    // outside come with an empty list, which refuses nothing.
    return paths.some((path) => isInside(folder, path)) ? undefined : row;
  }

  #onFilesOver(event: DragEvent): void {
    if (this.#ports.isPaused() || !event.dataTransfer?.types.includes('Files')) return;
    // The browser sends a `drop` only where `dragover` was prevented.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    this.#mark(this.#folderAt(event, []));
  }

  /** Beside the folders the files go into the first root. */
  #onFilesDropped(event: DragEvent): void {
    const files = [...(event.dataTransfer?.files ?? [])];
    const folder = this.#folderAt(event, [])?.dataset['path'] ?? this.#ports.roots()[0];
    // Comes before the checks, so that the mark goes even if the drop is turned down.
    this.#mark(undefined);
    if (this.#ports.isPaused() || files.length === 0 || folder === undefined) return;
    event.preventDefault();
    this.#ports.importFiles(files, folder);
  }

  #mark(row: HTMLElement | undefined): void {
    if (row === this.#target) return;
    this.#target?.classList.remove('drop-target');
    row?.classList.add('drop-target');
    this.#target = row;
  }
}

/**
 * The event may hit an icon or label within the row, hence the climb to the nearest `.tree-row`.
 */
function rowAt(target: EventTarget | null): HTMLElement | undefined {
  return target instanceof Element ? (target.closest<HTMLElement>('.tree-row') ?? undefined) : undefined;
}
