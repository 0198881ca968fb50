/**
 * The project that a window shows at one moment. `lifetime` stands for one life of the window's page,
 * `generation` for one activation of a project in it; both are compared by identity only.
 */
export interface WorkspaceFrame {
  /** The primary project folder; null without a project. */
  readonly folder: string | null;
  readonly lifetime: object;
  readonly generation: object;
}

/** The message of the error that ends work whose window has moved on to another project. */
export const GENERATION_FENCED = 'invocation_generation_fenced';

/** What stores that follow the window's project need to know of the running invocation. */
export interface WorkspaceContext {
  current(): WorkspaceFrame | null;
  select(folder: string | null): void;
  assertCurrent(): void;
}
