/*
 * Folds paths in text that arrives in pieces, where one path may be split over two chunks. Each
 * push decodes its bytes, joins them to the held end, picks a cut that no path should cross, folds
 * what lies before it and holds the rest. A flush folds all that is left, so it must come last.
 * Invalid UTF-8 ends the stream for good.
 */
import type { PluginTextStreamProducer, PluginTextStreamWrite } from '../../../resources/streams/text-stream.ts';
import { ROOTED_STREAM_HOLD_CHARS, SYSTEM_LOOKAHEAD } from '../limits.ts';
import { FOLD_SPELLINGS, SYSTEM_LOCATIONS, type Fold } from './fold.ts';

/** None of these stands in a path, but for the blanks of a known location. */
const CUT_AFTER = /[\s"'<>|\0]/;

/** Both answer the text that is released; null from the first bytes on that are not UTF-8. */
export interface StreamFold {
  push(bytes: Uint8Array): string | null;
  flush(): string | null;
}

/** Folds a stream without cutting it inside a path, holding back a bounded end. */
export function rootedStreamFold(fold: Fold, holdChars = ROOTED_STREAM_HOLD_CHARS): StreamFold {
  const known = FOLD_SPELLINGS.get(fold) ?? { spellings: SYSTEM_LOCATIONS, insensitive: false };
  const cased = (text: string): string => (known.insensitive ? text.toLowerCase() : text);
  const spellings = known.spellings.map(cased);
  const longest = Math.max(...spellings.map(({ length }) => length));
  const margin = longest + SYSTEM_LOOKAHEAD;
  // At least twice the margin, so a forced cut releases more than one margin of text and still
  // holds a full margin back.
  const hold = Math.max(holdChars, 2 * margin);
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let pending: string | null = '';

  // Known locations may contain blanks: a cut after "C:/Program " is refused, because those 11
  // characters begin "C:/Program Files".
  function straddles(text: string, cut: number): boolean {
    const before = cased(text.slice(Math.max(0, cut - longest), cut));
    return spellings.some((spelling) => {
      for (let end = spelling.indexOf(before.at(-1)!) + 1; end > 0; end = spelling.indexOf(before.at(-1)!, end) + 1) {
        if (before.endsWith(spelling.slice(0, end))) return true;
      }
      return false;
    });
  }

  function safeCut(text: string): number {
    for (let cut = text.length; cut > Math.max(0, text.length - hold); cut -= 1) {
      if (CUT_AFTER.test(text[cut - 1]!) && !straddles(text, cut)) return cut;
    }
    // With no good cut, a short text is held whole; a longer one is cut anyway, so the held end
    // stays bounded.
    if (text.length <= hold) return 0;
    const forced = text.length - margin;
    // Steps back by one when the cut would split a surrogate pair.
    return forced - Number(text.codePointAt(forced - 1)! > 0xff_ff);
  }

  function release(decode: () => string, cutOf: (text: string) => number): string | null {
    if (pending === null) return null;
    let text: string;
    try {
      text = pending + decode();
    } catch {
      // Null is kept as the state, so the held text is dropped and later calls answer null as
      // well.
      return (pending = null);
    }
    const cut = cutOf(text);
    pending = text.slice(cut);
    return fold(text.slice(0, cut));
  }

  return {
    push: (bytes) => release(() => decoder.decode(bytes, { stream: true }), safeCut),
    flush: () =>
      release(
        () => decoder.decode(),
        ({ length }) => length,
      ),
  };
}

export function foldingStreamProducer(inner: PluginTextStreamProducer, fold: Fold): PluginTextStreamProducer {
  const stream = rootedStreamFold(fold);
  const deliver = (text: string | null): PluginTextStreamWrite => {
    if (text !== null) return inner.write(Buffer.from(text));
    inner.fail('output_decode_failed');
    return 'refused';
  };
  return {
    ...inner,
    write: (bytes) => deliver(stream.push(bytes)),
    end() {
      // The held end must be written before the inner stream ends, or it would be lost.
      deliver(stream.flush());
      return inner.end();
    },
  };
}
