/*
 * Answers each frame under its own id with the decoded value, or with the error's name and a
 * message short enough for the pool to accept.
 */
import { parentPort } from 'node:worker_threads';
import { decodeProtocolJson, type ProtocolFrame } from './frames.ts';
import { MAX_DECODER_ERROR_CHARS } from './limits.ts';

parentPort?.on('message', ({ id, ...frame }: ProtocolFrame & { id: number }) => {
  try {
    parentPort?.postMessage({ id, ok: true, value: decodeProtocolJson(frame) });
  } catch (error) {
    const { name, message } = error as Error;
    parentPort?.postMessage({ id, ok: false, error: { name, message: message.slice(0, MAX_DECODER_ERROR_CHARS) } });
  }
});
