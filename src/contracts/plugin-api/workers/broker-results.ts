/** The frames in which the answer to a broker call reaches the worker: whole, or as chunks and then a completion. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isBoolean, isErrorText, isIdentifier } from './argument-primitives/primitives.ts';
import { either, having, oneOf, optional, text, wholeNumber, type Tested } from './argument-primitives/shapes.ts';
import { typedMessage } from './messages/row.ts';
import { isPluginWorkerRpcValue } from './values.ts';

/** The room reserved for the frame that ends a broker call. A chunk with its envelope fits into as much. */
export const BROKER_TERMINAL_BYTES = 32 * 1024;

export const BROKER_RESULT_ENCODING_LIMITS = Object.freeze({
  /** One encoded result: the longest text of a worker value, in any script. */
  bytes: 64 * 1024 * 1024,
  chunkBytes: 30 * 1024,
  /** All results that wait for one worker. */
  bufferedBytes: 128 * 1024 * 1024,
});

const { bytes, chunkBytes } = BROKER_RESULT_ENCODING_LIMITS;
/** No character is cut, and one takes up to four bytes. */
const FULL_CHUNK_BYTES = chunkBytes - 3;
export const BROKER_RESULT_MAX_CHUNKS = Math.ceil(bytes / FULL_CHUNK_BYTES);

export const BROKER_CALL_CODES = Object.freeze({
  timeout: 'plugin_broker_timeout',
  cancelled: 'plugin_broker_cancelled',
  stopped: 'plugin_broker_stopped',
} as const);
export type BrokerCallCode = (typeof BROKER_CALL_CODES)[keyof typeof BROKER_CALL_CODES];

export const isBrokerCallCode = oneOf(...Object.values(BROKER_CALL_CODES));

export const isPluginBrokerResult = either(
  typedMessage('broker-result', { requestId: isIdentifier, ok: oneOf(true), value: isPluginWorkerRpcValue }),
  typedMessage('broker-result', {
    requestId: isIdentifier,
    ok: oneOf(false),
    error: isErrorText,
    code: optional(either(oneOf('method_unsupported'), isBrokerCallCode)),
  }),
);

export const isPluginBrokerResultChunk = having(
  typedMessage('broker-result-chunk', {
    requestId: isIdentifier,
    index: wholeNumber(0, BROKER_RESULT_MAX_CHUNKS - 1),
    text: text(1, chunkBytes),
    final: isBoolean,
  }),
  (chunk) => {
    const size = utf8Length(chunk.text);
    return !Object.is(chunk.index, -0) && size <= chunkBytes && (chunk.final || size >= FULL_CHUNK_BYTES);
  },
);

export const isPluginBrokerResultComplete = typedMessage('broker-result-complete', {
  requestId: isIdentifier,
  chunks: wholeNumber(1, BROKER_RESULT_MAX_CHUNKS),
  bytes: wholeNumber(1, bytes),
});

export type PluginBrokerResult = Tested<typeof isPluginBrokerResult>;
export type PluginBrokerResultChunk = Tested<typeof isPluginBrokerResultChunk>;
export type PluginBrokerResultComplete = Tested<typeof isPluginBrokerResultComplete>;
export type PluginBrokerResultFrame = PluginBrokerResult | PluginBrokerResultChunk | PluginBrokerResultComplete;
