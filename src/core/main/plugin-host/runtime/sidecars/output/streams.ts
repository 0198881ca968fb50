/*
 * Turns the two output pipes of a child into text chunks and one final report. Bytes go through a
 * decoder, then the sidecar's observer if there is one, then for stdout the framing gate, and
 * leave in chunks through `output`. The end of the child flushes these stages in the same order
 * before it finishes. `isRetired`, shared by both streams, makes later data and flushes do
 * nothing.
 */
import { childEnd } from '../../../../platform/process/child-end.ts';
import { createStreamDecoder } from '../../../../platform/process/output-text.ts';
import type { SupervisedChild } from '../../../../platform/process/supervised-child.ts';
import type { LaunchHandshake } from '../handshake.ts';
import { MAX_CHUNK } from '../limits.ts';
import type { FramedStdioGate } from './framed-gate.ts';
import { OUTPUT_STREAMS, type OutputStream } from './redaction.ts';

export interface ServiceStreamOptions {
  readonly child: SupervisedChild;
  readonly active: () => boolean;
  /** Answers whether more may be sent. */
  readonly output: (stream: OutputStream, text: string) => boolean;
  /** Once, after the last output. The code is -1 when there is none. */
  readonly finish: (code: number, error?: string) => void;
  readonly sidecar?: Pick<LaunchHandshake, 'observeOutput' | 'flushOutput'> | undefined;
  readonly framing?: FramedStdioGate | undefined;
}

/** From a child's pipes to pieces of text. After `cleanup` the pipes are still read, so that the child never blocks. */
export function attachServiceProcessStreams(options: ServiceStreamOptions) {
  const { child, active, sidecar, framing } = options;
  let isRetired = false;

  function output(stream: OutputStream, text: string): void {
    for (let start = 0; start < text.length;) {
      // Keeps a surrogate pair in one chunk. With a MAX_CHUNK of 4, three letters and an emoji are
      // 5 units: the code point at 3 is above 0xffff, so the first chunk ends at 3 and the emoji
      // goes whole into the next.
      const splitsPair = (text.codePointAt(start + MAX_CHUNK - 1) ?? 0) > 0xff_ff;
      const end = start + MAX_CHUNK - Number(splitsPair);
      if (!active() || !options.output(stream, text.slice(start, end))) return;
      start = end;
    }
  }

  function finish(code: number, error?: string): void {
    if (isRetired) return;
    isRetired = true;
    options.finish(code, error);
  }

  const endings = OUTPUT_STREAMS.map((stream) => {
    const decoder = createStreamDecoder();
    const gate = stream === 'stdout' ? framing : undefined;
    const pass = (text: string): void => output(stream, gate ? gate.push(text) : text);
    const take = (text: string): void => pass(sidecar ? sidecar.observeOutput(stream, text) : text);
    // Can run twice for a stream, at the end of the pipe and at the end of the child. What the
    // sidecar held back still has to pass the gate, so the gate's own tail comes last.
    const end = (): void => {
      if (isRetired) return;
      take(decoder.flush());
      pass(sidecar?.flushOutput(stream) ?? '');
      output(stream, gate?.flush() ?? '');
    };
    child[stream]?.on('data', (bytes: Uint8Array) => isRetired || take(decoder.push(bytes)));
    child[stream]?.on('end', end).on('error', (error) => finish(-1, error.message));
    return end;
  });
  void childEnd(child).then(({ code, error }) => {
    // `finish` retires the streams, after which `end` returns at once, so the flushes must come
    // first.
    for (const end of endings) end();
    finish(code ?? -1, error?.message);
  });
  return Object.freeze({ output, cleanup: (): void => void (isRetired = true) });
}
