/*
 * Feeds real `JSON.parse` failures through the scrubber and expects none of the quoted text to
 * survive.
 */
import { expect, test } from 'vitest';
import { scrubReport } from './scrub-report.ts';

test.each(['diary', '{"a": diary}', '{"a long beginning": 1,\n"b": diary, "and a long end": 2}'])(
  'the failure to parse %j leaves without the text',
  async (text) => {
    const { message } = (await Promise.try(() => JSON.parse(text)).catch((error: unknown) => error)) as Error;
    // Without this, an engine that quoted nothing would let the test prove nothing.
    expect(message).toContain('diary');
    expect(scrubReport({ exception: { values: [{ type: 'SyntaxError', value: message }] } }, {})).toEqual({
      exception: { values: [{ type: 'SyntaxError', value: 'A text is not valid JSON' }] },
    });
  },
);
