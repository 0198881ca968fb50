/** The lines by which a sidecar and its native children reach each other through the host. */
import { parseJsonKeepingNumbers } from '../../shared/json/kept-numbers.ts';
import { utf8Length } from '../../shared/json/utf8.ts';
import { isJsonRecord } from '../secrets/json-pointer.ts';
import { isSidecarOperationId } from '../sidecars/call-operations.ts';
import { parseJsonObject } from '../sidecars/json-object.ts';
import { membersOf } from '../workers/argument-primitives/primitives.ts';
import { shape, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_NATIVE_CHILD_ENVELOPE_KEY = 'nativeChild';
/** The one member of the line that tells a sidecar of a child that has started. */
export const PLUGIN_NATIVE_CHILD_OPEN_KEY = 'nativeChildOpen';

export interface PluginNativeChildEnvelope {
  readonly slot: string;
  readonly nonce: string;
  /** JSON text, with every number as the sidecar wrote it. */
  readonly frame: string;
}

export const isCorrelationId = textLike(/^[\w.:-]+$/, 128);
const isBoundCall = shape({ operation: isSidecarOperationId, correlationId: isCorrelationId });
export type PluginNativeChildCall = Tested<typeof isBoundCall>;

export function pluginNativeChildEnvelope(line: unknown): PluginNativeChildEnvelope | null {
  if (typeof line !== 'string' || !line.includes(`"${PLUGIN_NATIVE_CHILD_ENVELOPE_KEY}"`)) return null;
  try {
    const { [PLUGIN_NATIVE_CHILD_ENVELOPE_KEY]: address, frame } = membersOf(parseJsonKeepingNumbers(line));
    const { slot, nonce } = membersOf(address);
    return typeof slot === 'string' && typeof nonce === 'string' && isJsonRecord(frame)
      ? { slot, nonce, frame: JSON.stringify(frame) }
      : null;
  } catch {
    return null;
  }
}

/** The one call that a sidecar was started for, as the first line of its input announces it. */
export function pluginNativeChildCall(stdin: unknown): PluginNativeChildCall | null {
  const call = typeof stdin === 'string' ? parseJsonObject(stdin.split('\n', 1)[0]) : null;
  return isBoundCall(call) ? { operation: call.operation, correlationId: call.correlationId } : null;
}

/** Whether the line is the last answer to that call. */
export function isPluginNativeChildCallTerminal(line: unknown, correlationId: string): boolean {
  const frame = typeof line === 'string' && line.includes('"correlationId"') ? parseJsonObject(line) : null;
  return frame !== null && 'ok' in frame && 'operation' in frame && frame['correlationId'] === correlationId;
}

/** A frame as a child of the framing "content-length-rpc" reads it. */
export function encodeNativeChildContentLength(frame: string): string {
  return `Content-Length: ${utf8Length(frame)}\r\n\r\n${frame}`;
}
