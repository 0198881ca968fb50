/** The events that a plugin can follow, and what becomes of them while it lags behind. */
import { optional, wholeNumber } from './argument-primitives/shapes.ts';

export const PLUGIN_EVENT_LIMITS = Object.freeze({
  /** One more evicts the partition of that kind that was touched least recently. */
  partitionsPerKind: 64,
  partitionTtlMs: 5 * 60_000,
  /** Here a source takes a new epoch and numbers from 1 again. */
  seqLimit: 2 ** 32,
});

const counter = optional(wholeNumber(0, PLUGIN_EVENT_LIMITS.seqLimit));
/** The members by which a worker tells that it has missed events. */
export const EVENT_SEQUENCE = Object.freeze({ epoch: counter, seq: counter });

export interface PluginEventPolicy {
  readonly direction: 'host->plugin';
  /** At capacity: only the latest state stays, the oldest event goes, or the new one is refused. */
  readonly queue: 'coalesce' | 'drop-oldest' | 'fail';
  readonly capacity: number;
  /** "document": each document has a queue of its own. */
  readonly partition: 'document' | null;
}

function policy(
  queue: PluginEventPolicy['queue'],
  capacity: number,
  partition: PluginEventPolicy['partition'] = null,
): PluginEventPolicy {
  return Object.freeze({ direction: 'host->plugin', queue, capacity, partition });
}

export const PLUGIN_EVENT_POLICY = Object.freeze({
  fileOpen: policy('drop-oldest', 8, 'document'),
  // No save is ever dropped silently.
  fileSave: policy('fail', 8, 'document'),
  theme: policy('coalesce', 1),
  language: policy('coalesce', 1),
  // One queue for the whole workbench, so that no stale switch overtakes a newer one.
  activeEditor: policy('coalesce', 1),
  doc: policy('coalesce', 1, 'document'),
  folder: policy('coalesce', 1),
  folders: policy('coalesce', 1),
  fsChanged: policy('drop-oldest', 64),
});
export type PluginEventKind = keyof typeof PLUGIN_EVENT_POLICY;

/** What an element of a plugin's view can listen to. */
export const PLUGIN_VIEW_EVENTS = Object.freeze([
  'click',
  'dblclick',
  'contextmenu',
  'input',
  'change',
  'keydown',
  'keyup',
  'pointerdown',
  'pointermove',
  'pointerup',
  'pointercancel',
  'pointerenter',
  'pointerleave',
  'wheel',
  'scroll',
  'focus',
  'blur',
  'focusin',
  'focusout',
  'toggle',
  'resize',
  'select',
  'dragstart',
  'dragover',
  'dragleave',
  'drop',
  'dragend',
  'paste',
  'visual',
  'split-resize',
  'diff-anchor',
  'suggestion',
  'text-log',
  'list-range',
  'list-select',
  'tree-expand',
  'tree-select',
] as const);
export type PluginViewEventName = (typeof PLUGIN_VIEW_EVENTS)[number];
