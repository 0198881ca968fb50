/** Keeps what a process was given in secret out of what it prints, also when that comes in several writes. */
import { REDACTED } from '#contracts/shared/boundary/index.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from '../../../../platform/process/limits.ts';
import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import { MAX_REMEMBERED_SECRETS } from '../limits.ts';

export type OutputStream = 'stdout' | 'stderr';
export const OUTPUT_STREAMS = ['stdout', 'stderr'] as const;

/** From where the end of the text could be the beginning of a secret; its length when it can't. */
export function unfinishedSecretStart(text: string, secrets: Iterable<string>): number {
  let start = text.length;
  for (const secret of secrets) {
    let at = text.indexOf(secret[0]!, Math.max(0, text.length - secret.length + 1));
    while (at >= 0 && at < start && !secret.startsWith(text.slice(at))) at = text.indexOf(secret[0]!, at + 1);
    if (at >= 0) start = Math.min(start, at);
  }
  return start;
}

export class ServiceRedactionSet {
  /** The spellings of each secret, oldest first. */
  readonly #recent = new Map<string, readonly string[]>();
  readonly #kept = new Map<string, readonly string[]>();

  get empty(): boolean {
    return this.#spellings().length === 0;
  }

  add(secret: string): void {
    this.#recent.delete(secret);
    this.#recent.set(secret, spellingsOf(secret));
    if (this.#recent.size > MAX_REMEMBERED_SECRETS) this.#recent.delete(this.#recent.keys().next().value!);
  }

  /** For secrets that the process is known to hold on to: no later one displaces them. */
  keep(name: string, secrets: readonly string[]): void {
    this.#kept.set(name, secrets.flatMap(spellingsOf));
  }

  letGo(name: string): void {
    this.#kept.delete(name);
  }

  redact(text: string): string {
    let result = '';
    let position = 0;
    for (const [start, end] of this.#ranges(text)) {
      if (start >= position) result += text.slice(position, start) + REDACTED;
      position = Math.max(position, end);
    }
    return result + text.slice(position);
  }

  /** `push` answers what is safe to publish now, `flush` the tail that it kept back, as it came. */
  textRedactor(): { push(text: string): string; flush(): string } {
    let tail = '';
    return {
      push: (piece) => {
        const text = tail + piece;
        const unfinished = unfinishedSecretStart(text, this.#spellings());
        const cutThrough = this.#ranges(text).find(([start, end]) => start < unfinished && unfinished < end);
        const cut = cutThrough?.[0] ?? unfinished;
        tail = text.slice(cut);
        return this.redact(text.slice(0, cut));
      },
      flush: () => tail,
    };
  }

  #spellings(): string[] {
    return [...this.#kept.values(), ...this.#recent.values()].flat();
  }

  #ranges(text: string): [start: number, end: number][] {
    const ranges: [number, number][] = [];
    for (const secret of this.#spellings()) {
      for (let at = text.indexOf(secret); at >= 0; at = text.indexOf(secret, at + secret.length)) {
        ranges.push([at, at + secret.length]);
      }
    }
    return ranges.toSorted(([one], [other]) => one - other);
  }
}

function spellingsOf(secret: string): string[] {
  return secretForms(secret.trim()).filter(
    (form) => Buffer.byteLength(form) >= PLUGIN_SECRET_SINK_LIMITS.minMatchBytes,
  );
}

const bound = new Map<string, { patterns: ServiceRedactionSet; held: Record<OutputStream, string> }>();

/** Answers the end of the binding, which also drops what is still held back. */
export function bindServiceRedaction(processId: string, patterns: ServiceRedactionSet): () => void {
  bound.set(processId, { patterns, held: { stdout: '', stderr: '' } });
  return () => void bound.delete(processId);
}

export function redactServiceOutput(processId: string, stream: OutputStream, chunk: string): string {
  const entry = bound.get(processId);
  if (!entry) return chunk;
  const redactor = entry.patterns.textRedactor();
  const text = redactor.push(entry.held[stream] + chunk);
  entry.held[stream] = redactor.flush();
  return text;
}

export function flushServiceOutput(processId: string): { stream: OutputStream; chunk: string }[] {
  const entry = bound.get(processId);
  if (!entry) return [];
  const { patterns, held } = entry;
  entry.held = { stdout: '', stderr: '' };
  return OUTPUT_STREAMS.filter((stream) => held[stream] !== '').map((stream) => ({
    stream,
    chunk: patterns.redact(held[stream]),
  }));
}
