import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';

export type VisualProps = NonNullable<PluginViewOp<'visual'>['props']>;

/** In pixels of the window. */
export interface VisualBounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface VisualOpenRequest {
  readonly viewId: string;
  readonly props: VisualProps;
  readonly bounds: VisualBounds;
  /** "#rrggbb": what lies behind the visual. */
  readonly backdrop?: string;
}

export type VisualOpenAnswer =
  | { readonly ok: true; readonly sessionId: string }
  | { readonly ok: false; readonly code: string; readonly detail?: string };

/** Without a status, the payload is the envelope of something that happened in the visual. */
export interface VisualSessionEvent {
  readonly sessionId: string;
  readonly payload: unknown;
  readonly actionSlots?: readonly ActionSlotClass[];
  readonly status?: 'prepared' | 'presented' | 'failed';
}

/** The host's visual sessions, acting for one plugin. */
export interface VisualSessionPort {
  onEvent(listener: (event: VisualSessionEvent) => void): () => void;
  open(request: VisualOpenRequest): Promise<VisualOpenAnswer>;
  close(sessionId: string): Promise<unknown>;
  bounds(sessionId: string, bounds: VisualBounds, visible: boolean): Promise<unknown>;
  focus?(sessionId: string): Promise<unknown>;
  model(sessionId: string, model: unknown, modelRevision: number): Promise<{ ok: boolean; code?: string }>;
}
