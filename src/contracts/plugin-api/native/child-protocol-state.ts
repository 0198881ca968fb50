/** Holds the JSON-RPC talk between a sidecar and one native child to the protocol that was declared for it. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { parseJsonObject } from '../sidecars/json-object.ts';
import { isNumber, isString } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_NATIVE_CHILD_LIMITS as LIMITS, type PluginNativeChildProtocol } from './children.ts';

export type NativeChildDirection = 'toChild' | 'toSidecar';

/** A frame's answer is null, or a sentence that holds nothing of the frame. After a violation every frame gets it. */
export interface PluginNativeChildProtocolState {
  fromSidecar(frame: string): string | null;
  fromChild(line: string): string | null;
  /** So many bytes of accepted frames have left the host. A reader that lets too many pile up is a violation. */
  delivered(direction: NativeChildDirection, bytes: number): void;
  close(): void;
}

const MAX_CALL_ID_LENGTH = 256;

/** One direction: what may be asked along it, the ids of the calls that wait for an answer, the bytes on their way. */
interface Lane {
  readonly methods: readonly string[];
  readonly handshake: string[];
  readonly waiting: Set<unknown>;
  pendingBytes: number;
}

export function createPluginNativeChildProtocolState({
  requests,
  events = [],
  handshake = [],
  maxCalls,
}: PluginNativeChildProtocol): PluginNativeChildProtocolState {
  const lanes: Readonly<Record<NativeChildDirection, Lane>> = {
    toChild: { methods: requests, handshake: [...handshake], waiting: new Set(), pendingBytes: 0 },
    toSidecar: { methods: events, handshake: [], waiting: new Set(), pendingBytes: 0 },
  };
  let violation: string | null = null;

  function judge(text: string, lane: Lane, opposite: Lane): string | null {
    const bytes = utf8Length(text);
    if (bytes > LIMITS.frameBytes) return `a frame is at most ${LIMITS.frameBytes} bytes`;
    lane.pendingBytes += bytes;
    if (lane.pendingBytes > LIMITS.pendingBytes) return `more than ${LIMITS.pendingBytes} bytes wait to be read`;
    const frame = parseJsonObject(text);
    if (!frame) return 'a frame is a JSON object';
    const { id, method } = frame;
    if (method === undefined) {
      if ('result' in frame === 'error' in frame) return 'a frame is a request, an event or an answer';
      return opposite.waiting.delete(id) ? null : 'an answer belongs to no waiting call';
    }
    if (typeof method !== 'string' || !lane.methods.includes(method)) return 'a frame names an undeclared method';
    if (method !== (lane.handshake.shift() ?? method)) return 'the handshake comes first, in its order';
    if (id === undefined) return null;
    if (!(isNumber(id) || isString(id, MAX_CALL_ID_LENGTH)) || lane.waiting.has(id))
      return 'a call needs an id of its own';
    return lane.waiting.add(id).size > maxCalls ? `at most ${maxCalls} call(s) may wait` : null;
  }

  return {
    fromSidecar: (frame) => (violation ??= judge(frame, lanes.toChild, lanes.toSidecar)),
    fromChild: (line) => (violation ??= judge(line, lanes.toSidecar, lanes.toChild)),
    delivered(direction, bytes) {
      lanes[direction].pendingBytes = Math.max(0, lanes[direction].pendingBytes - bytes);
    },
    close() {
      violation ??= 'the channel is closed';
    },
  };
}
