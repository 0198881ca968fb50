/*
 * Declares the calls with which a window shows a plugin's visuals, and the one event that comes
 * back from them. Every call carries the plugin's principal first. Opening answers a session id,
 * which the calls for the model, the bounds, the focus and closing then pass as their second
 * argument. Rendering needs no session: it names a visual and an operation, and answers a
 * reference to the result.
 */
import type { ActionSlotClass } from '../../../plugin-api/contracts/action-slots.ts';
import type { PluginRef } from '../../../plugin-api/contracts/refs.ts';
import { VISUAL_BACKDROP } from '../../../plugin-api/views/visuals/port.ts';
import type { Rect } from '../../shell/index.ts';
import { event, request } from '../channel.ts';
import { finiteNumber, flag, optional, parsedLater, record, text, textLike, wholeNumber } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

export interface VisualRefusal {
  readonly ok: false;
  readonly code: string;
  readonly detail: string;
}

export interface VisualOpenRequest {
  readonly viewId: string;
  /** Judged by the visual's contract. */
  readonly props?: unknown;
  /** In pixels of the window. */
  readonly bounds: Rect;
  /** "#rrggbb": what lies behind the visual. */
  readonly backdrop?: string | undefined;
}

export type VisualOpenAnswer = { readonly ok: true; readonly sessionId: string } | VisualRefusal;
/**
 * A refusal here has a code but no detail, so it can't stand in for a `VisualRefusal`.
 */
export type VisualModelAnswer = { readonly ok: true } | { readonly ok: false; readonly code: string };

export interface VisualRenderRequest {
  readonly visualId: string;
  readonly operationId: string;
  readonly input?: unknown;
  readonly resources?: unknown;
}

export type VisualRenderAnswer =
  | { readonly ok: true; readonly resource: PluginRef; readonly mediaType: string; readonly bytes: number }
  | VisualRefusal;

/** Without a status, the payload is the envelope of something that happened in the visual. */
export interface VisualEvent {
  /**
   * All sessions report over the same channel, so a listener has to pick out its own by this id.
   */
  readonly sessionId: string;
  readonly viewId: string;
  readonly payload: unknown;
  readonly actionSlots: readonly ActionSlotClass[];
  readonly status?: 'prepared' | 'presented' | 'failed';
}

/** No display is wider. */
const MAX_PIXELS = 65_536;
const name = text({ min: 1, max: 256 });
/**
 * A place may be negative, as a visual can begin left of or above the window; a length may not.
 * With x at -200 and a width of 800, 600 pixels remain right of the window's left edge.
 */
const [place, length] = [
  finiteNumber({ min: -MAX_PIXELS, max: MAX_PIXELS }),
  finiteNumber({ min: 0, max: MAX_PIXELS }),
];
/**
 * Each number is checked by itself, not the sum: x and width of 60,000 both pass, and the right
 * edge is then at 120,000.
 */
const bounds = record({ x: place, y: place, width: length, height: length });
/**
 * The type stays `unknown`, so whoever receives such a value must judge it before use.
 */
const data = parsedLater<unknown>();
/**
 * For moving, hiding and closing, which must still work once the window shows another project.
 */
const windowBound = { binding: 'window' } as const;

/** A session belongs to the window and the plugin that opened it; to any other its id is unknown. */
export const pluginVisualChannels = {
  visualOpen: request<(principal: PluginPrincipal, request: VisualOpenRequest) => VisualOpenAnswer>('visual:open', [
    pluginPrincipal,
    record({ viewId: name, props: data, bounds, backdrop: optional(textLike(VISUAL_BACKDROP, 'a colour', 7)) }),
  ]),
  visualModel: request<
    (principal: PluginPrincipal, sessionId: string, model: unknown, modelRevision: number) => VisualModelAnswer
  >('visual:model', [pluginPrincipal, name, data, wholeNumber()]),
  visualBounds: request<(principal: PluginPrincipal, sessionId: string, bounds: Rect, visible: boolean) => void>(
    'visual:bounds',
    [pluginPrincipal, name, bounds, flag],
    windowBound,
  ),
  visualFocus: request<(principal: PluginPrincipal, sessionId: string) => void>('visual:focus', [
    pluginPrincipal,
    name,
  ]),
  visualClose: request<(principal: PluginPrincipal, sessionId: string) => void>(
    'visual:close',
    [pluginPrincipal, name],
    windowBound,
  ),
  visualRender: request<(principal: PluginPrincipal, request: VisualRenderRequest) => VisualRenderAnswer>(
    'visual:render',
    [pluginPrincipal, record({ visualId: name, operationId: name, input: data, resources: optional(data) })],
  ),
  onVisualEvent: event<VisualEvent>('visual:event'),
};
