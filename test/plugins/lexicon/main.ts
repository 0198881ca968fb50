/** Explains words to other plugins. Its id tells whose words they are. */
import { plugin } from '../client.ts';

const WORDS: Readonly<Record<string, string>> = { ebb: 'the tide going out', flood: 'the tide coming in' };

export const activate = plugin(async ({ init, services }) => {
  const by = init.plugin.id;
  const added: string[] = [];
  const entries = new Map<string, string>();

  // Throws word_unknown for a word that WORDS lacks, which makes the service call fail instead of
  // answering with an empty text.
  function define(word: string): string {
    const text = WORDS[word];
    if (!text) throw new Error('word_unknown');
    return text;
  }

  await services.provide('sample.lexicon', 1, {
    define({ word }) {
      // The event goes out before the lookup, so listeners hear of unknown words as well.
      services.emit('sample.lexicon', 1, 'looked-up', word);
      return { text: define(word), by };
    },
    open({ word }) {
      // The callback drops the text when the entry is closed. From then on, read finds nothing
      // under that handle and answers "closed".
      const entry = services.open(() => entries.delete(entry.handle));
      entries.set(entry.handle, define(word));
      return { entry };
    },
    read: ({ entry }) => entries.get(entry.handle) ?? 'closed',
    /** Answers only when it is cancelled, and tells that it waits. */
    wait(_request, { signal }) {
      services.emit('sample.lexicon', 1, 'looked-up', 'slack water');
      return new Promise((resolve) => signal.addEventListener('abort', () => resolve('cancelled')));
    },
    // push returns the new length, so the first call answers 1 and the second 2.
    add: ({ word }) => added.push(word),
    stamp: () => `stamped by ${by}`,
  });
  await services.provide('sample.glossary', 1, { define: (word) => `${define(word)} (${by})` });
});
