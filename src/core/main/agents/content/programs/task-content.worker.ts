/*
 * Performs each program that the host posts and answers under the same id, with its result or its
 * error's message.
 */
import { parentPort } from 'node:worker_threads';
import type { ContentThreadReply, ContentThreadRequest } from './messages.ts';
import { performTaskContentProgram } from './table.ts';

parentPort?.on('message', ({ id, program }: ContentThreadRequest) => {
  const reply = (message: ContentThreadReply, transfer: ArrayBuffer[] = []): void =>
    parentPort?.postMessage(message, transfer);
  try {
    const result: unknown = performTaskContentProgram(program);
    // Moves the bytes' buffer to the host instead of copying it; the thread can't use it
    // afterwards.
    reply({ id, result }, result instanceof Uint8Array ? [result.buffer as ArrayBuffer] : []);
  } catch (error) {
    reply({ id, failure: error instanceof Error ? error.message : 'task_content_integrity_failure' });
  }
});
