import type { WorkspaceContext, WorkspaceFrame } from '../filesystem/access/workspace-frame.ts';

/** The base of host stores that answer for the project of the window that asks. */
export class WorkspaceBoundStore {
  /** Used until windows exist: the start-up settings are read before the first one. */
  #fallbackFolder: string | null;
  #context: WorkspaceContext | null = null;

  constructor(fallbackFolder: string | null) {
    this.#fallbackFolder = fallbackFolder;
  }

  useWorkspaceContext(context: WorkspaceContext): void {
    this.#context = context;
  }

  protected get activeFolder(): string | null {
    const frame = this.#context?.current();
    return frame ? frame.folder : this.#fallbackFolder;
  }

  protected set activeFolder(folder: string | null) {
    if (this.#context?.current()) this.#context.select(folder);
    else this.#fallbackFolder = folder;
  }

  /** The project to hand to work that ends later, so that its late result can be recognised. */
  captureWorkspaceFrame(): WorkspaceFrame | null {
    this.assertWorkspaceCurrent();
    const frame = this.#context?.current();
    return frame ? Object.freeze({ ...frame }) : null;
  }

  protected workspaceGeneration(): object | null {
    return this.#context?.current()?.generation ?? null;
  }

  /** Throws once the window has left the project; call it before publishing a change of the project. */
  protected assertWorkspaceCurrent(): void {
    this.#context?.assertCurrent();
  }
}
