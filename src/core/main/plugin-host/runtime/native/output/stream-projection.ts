/** A long process whose output is projected: its plugin reads one line of projected data for each JSON value. */
import { pluginNativeOutputProjector } from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { PluginNativeProjector } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import type { PluginTextStreamProducer } from '../../../resources/streams/text-stream.ts';
import type { NativeProjectorClient } from '../contract.ts';
import { NATIVE_STREAM_PROJECTION_LIMITS } from '../limits.ts';
import { projectedRowOf, type SignedOutputContext } from './routing.ts';

/** Finds where the objects and lists of a stream of JSON end, without parsing them. */
export class ObjectBoundaries {
  #unfinished = '';
  #depth = 0;
  #isInString = false;
  #isEscaped = false;

  get open(): boolean {
    return this.#depth > 0;
  }

  /** The values that this text completes, also those before a refusal. */
  feed(text: string): { values: string[]; refused?: 'malformed' | 'too_large' } {
    const values: string[] = [];
    let start = 0;
    for (let index = 0; index < text.length; index += 1) {
      const character = text[index]!;
      if (this.#isInString) {
        this.#isInString = this.#isEscaped || character !== '"';
        this.#isEscaped = !this.#isEscaped && character === '\\';
      } else if (character === '{' || character === '[') {
        if (this.#depth === 0) start = index;
        this.#depth += 1;
      } else if (this.#depth === 0) {
        if (!/\s/.test(character)) return { values, refused: 'malformed' };
      } else if (character === '"') {
        this.#isInString = true;
      } else if (character === '}' || character === ']') {
        this.#depth -= 1;
        if (this.#depth > 0) continue;
        values.push(this.#unfinished + text.slice(start, index + 1));
        this.#unfinished = '';
      }
    }
    if (this.open) this.#unfinished += text.slice(start);
    const fits = Buffer.byteLength(this.#unfinished) <= NATIVE_STREAM_PROJECTION_LIMITS.objectBytes;
    return fits ? { values } : { values, refused: 'too_large' };
  }
}

/** It pauses its writer while values wait for the projector. Protected sets and entities stay in the host. */
export function projectingStreamProducer(
  inner: PluginTextStreamProducer,
  projector: PluginNativeProjector,
  client: NativeProjectorClient,
): PluginTextStreamProducer {
  const decoder = new TextDecoder('utf-8', { fatal: true });
  const boundaries = new ObjectBoundaries();
  const drainListeners = new Set<() => void>();
  let work = Promise.resolve();
  let isOpen = true;
  let resume: (() => void) | undefined;
  inner.onTerminal(() => {
    isOpen = false;
    resume?.();
  });

  async function publish(value: string): Promise<void> {
    const projection = await client.project(projector, value);
    if (!projection.ok) return inner.fail(projection.code);
    if (inner.write(Buffer.from(`${JSON.stringify(projection.dto)}\n`)) !== 'paused') return;
    await new Promise<void>((resolve) => inner.onDrain((resume = resolve)));
  }

  function enqueue(step: () => unknown): void {
    const mine = work
      .then(() => isOpen && step())
      .catch(() => inner.fail('projection_unavailable'))
      .then(() => {
        if (work !== mine) return;
        for (const listener of new Set(drainListeners)) if (drainListeners.delete(listener)) listener();
      });
    work = mine;
  }

  return {
    ...inner,
    write(bytes) {
      let text = '';
      try {
        text = decoder.decode(bytes, { stream: true });
      } catch {
        inner.fail('output_decode_failed');
      }
      if (!isOpen) return 'refused';
      const { values, refused } = boundaries.feed(text);
      for (const value of values) enqueue(() => publish(value));
      if (refused) enqueue(() => inner.fail(`projection_${refused}`));
      return values.length > 0 || refused ? 'paused' : 'accepted';
    },
    /** The stream itself ends when the last value has been projected. */
    end() {
      enqueue(() => (boundaries.open ? inner.fail('projection_malformed') : inner.end()));
      return isOpen ? 'open' : inner.end();
    },
    onDrain(listener) {
      drainListeners.add(listener);
      return () => void drainListeners.delete(listener);
    },
  };
}

/** Null when nothing is projected; else the producer that takes the place of `stdout`, or a refusal. */
export function signedStreamProjection(
  context: SignedOutputContext,
  stdout: PluginTextStreamProducer | undefined,
): PluginTextStreamProducer | 'refused' | null {
  const signed = projectedRowOf(context);
  if (!signed) return null;
  const { pluginId, bundled, projector, outputCatalogue } = context;
  const row = pluginNativeOutputProjector(pluginId, signed.operation.id, outputCatalogue);
  if (!stdout || !bundled || !projector || row?.coordinate !== signed.coordinate) return 'refused';
  return projectingStreamProducer(stdout, row.projector, projector);
}
