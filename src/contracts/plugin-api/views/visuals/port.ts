/** What the host and a visual's bridge say to each other. The host trusts nothing that comes from the page. */

export const VISUAL_PORT_CHANNEL = 'vorn.visual.port';
export const VISUAL_BACKDROP_ARGUMENT = '--vorn-visual-backdrop=';
export const VISUAL_BACKDROP = /^#[0-9a-f]{6}$/;
/** In dist/runtime. */
export const VISUAL_BRIDGE_SCRIPT = 'visual-bridge.js';

/** For each filled slot, the address from which the page loads it. */
export type VisualSlotUrls = Readonly<Record<string, string>>;

export interface VisualModelMessage {
  readonly type: 'model';
  readonly model: unknown;
  readonly revision: number;
  readonly sessionId: string;
  readonly viewKey: string;
  readonly resources?: VisualSlotUrls;
}

export interface VisualPresentationRequest {
  readonly sessionId: string;
  readonly revision: number;
  readonly frameId: number;
}

export interface VisualRenderMessage {
  readonly type: 'render';
  readonly jobId: string;
  readonly operationId: string;
  readonly input: unknown;
  readonly resources: VisualSlotUrls;
  readonly output: { readonly mediaType: string; readonly maxBytes: number; readonly chunkBytes: number };
}

export type VisualHostMessage =
  | VisualModelMessage
  | VisualRenderMessage
  | ({ readonly type: 'presentation' } & VisualPresentationRequest);

/** Proof that a person's input was being dispatched. It serves one event. */
export interface VisualGestureMarker {
  readonly nonce: string;
  readonly sessionId: string;
  readonly viewKey: string;
  readonly modelRevision: number;
  readonly kind: 'pointer' | 'keyboard';
  readonly spent: boolean;
}

export type VisualPageMessage =
  | {
      readonly type: 'event';
      readonly sequence: number;
      readonly payload: unknown;
      readonly marker?: VisualGestureMarker;
    }
  | ({ readonly type: 'presented' | 'presentation-failed' } & VisualPresentationRequest)
  | { readonly type: 'render-chunk'; readonly jobId: string; readonly sequence: number; readonly bytes: Uint8Array }
  | { readonly type: 'render-end'; readonly jobId: string; readonly chunks: number }
  | { readonly type: 'render-error'; readonly jobId: string };
