/** Where one output of a process goes, by its declared mode. None holds more than its ceiling. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginNativeOutputCeiling } from '#contracts/plugin-api/native/operations/materialisation.ts';
import type { PluginNativeOutput } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { PluginTextStreamProducer } from '../../../resources/streams/text-stream.ts';
import { PluginNativeRunError, type OutputName } from '../contract.ts';

export interface OutputSink {
  write(chunk: Uint8Array): 'ok' | 'pause' | 'output_limit' | 'output_decode_failed';
  /** After a "pause": once, when it takes more. */
  onResume?(resume: () => void): void;
  /** What stands for this output in the result. */
  finish(): Promise<unknown>;
  /** For output that is not whole, with the reason. */
  discard(code: string): void;
}

/**
 * It keeps no state, so one object can serve every discarded output.
 */
export const DISCARDING_SINK: OutputSink = { write: () => 'ok', finish: () => Promise.resolve(null), discard() {} };

export function textStreamSink(name: OutputName, producer: PluginTextStreamProducer): OutputSink {
  let refusal: 'output_limit' | 'output_decode_failed' | undefined;
  let waiting: (() => void) | undefined;
  const wake = (): void => {
    waiting?.();
    waiting = undefined;
  };
  producer.onTerminal((state, failure) => {
    // A reader that closed its stream wants no more of it, which is no fault of the process.
    if (state === 'failed') refusal = failure === 'output_decode_failed' ? failure : 'output_limit';
    // A process paused on a full stream must also be woken when the stream ends, or it would wait
    // for a drain that may not come. Its next write then meets the refusal, if there is one.
    wake();
  });
  return {
    write: (chunk) => (producer.write(chunk) === 'paused' ? 'pause' : (refusal ?? 'ok')),
    onResume(resume) {
      // The drain listener is registered only when nobody waits yet; a second call just replaces
      // the callback.
      if (!waiting) producer.onDrain(wake);
      waiting = resume;
    },
    async finish() {
      // Ending comes before the check, because it can itself fail the stream, as when held bytes
      // turn out to be incomplete UTF-8.
      producer.end();
      if (refusal) throw new PluginNativeRunError(refusal, name);
      return producer.ref;
    },
    discard: (code) => producer.fail(code),
  };
}

function bufferedSink(ceiling: number, finish: (chunks: Uint8Array[]) => unknown): OutputSink {
  const chunks: Uint8Array[] = [];
  let total = 0;
  const discard = (): void => {
    // Chunks are wiped in place, so the sink owns the memory it accepts and a caller must not
    // reuse it. The splice empties the list, so a repeated call does nothing.
    for (const chunk of chunks.splice(0)) chunk.fill(0);
  };
  return {
    write(chunk) {
      total += chunk.length;
      // With a ceiling of 10, chunks of 6 and 4 bytes fit and one more byte makes 11 and is
      // refused. The total is not taken back, so later writes are refused too.
      if (total > ceiling) return 'output_limit';
      chunks.push(chunk);
      return 'ok';
    },
    // Promise.try turns a synchronous throw into a rejection, and the wipe waits until the result
    // has settled, since sealing may still be reading the chunks.
    finish: () => Promise.try(finish, chunks).finally(discard),
    discard,
  };
}

function decoded(name: OutputName, chunks: readonly Uint8Array[], isJson: boolean): unknown {
  const bytes = Buffer.concat(chunks);
  // Holds the code for the step under way, so the single catch reports bad UTF-8 and bad JSON
  // apart.
  let failure = 'output_decode_failed';
  try {
    // A leading byte order mark stays in plain text but is dropped for JSON, which JSON.parse
    // would otherwise reject.
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: !isJson }).decode(bytes);
    failure = 'output_json_invalid';
    return isJson ? JSON.parse(text) : text;
  } catch {
    throw new PluginNativeRunError(failure, name);
  } finally {
    bytes.fill(0);
  }
}

export function sinkFor(
  name: OutputName,
  output: PluginNativeOutput | undefined,
  producer: PluginTextStreamProducer | undefined,
  seal: (chunks: readonly Uint8Array[]) => Promise<PluginRef>,
): OutputSink {
  // A producer wins over the declared mode, so it is asked first.
  if (producer) return textStreamSink(name, producer);
  if (!output || output.mode === 'discard') return DISCARDING_SINK;
  const { mode } = output;
  return bufferedSink(
    pluginNativeOutputCeiling(output),
    mode === 'resource' ? seal : (chunks) => decoded(name, chunks, mode !== 'text'),
  );
}
