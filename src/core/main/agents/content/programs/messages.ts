/*
 * Requests to the content thread and its replies, matched by id because several requests can wait
 * at once.
 */
import type { TaskContentProgram } from './table.ts';

export interface ContentThreadRequest {
  readonly id: number;
  readonly program: TaskContentProgram;
}

export type ContentThreadReply =
  | { readonly id: number; readonly result: unknown }
  /** An error's message is its code. */
  | { readonly id: number; readonly failure: string };
