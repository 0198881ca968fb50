/*
 * Checks which failure messages are translated and which pass through unchanged.
 */
import { expect, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { plainAssistantFailure } from './failure-text.ts';

setLanguage('en');

// The third has the form of a code but no sentence of its own, so it is quoted in the general one.
// The last starts like a code, but its dot and spaces rule it out.
test.each([
  ['ide_action_source_stale', /^What the agent was asked about has changed/],
  ['provider_generation_stale', /^The plugin that runs the agents’ tasks is off/],
  ['task_not_known_here', 'The agent’s task has failed (task_not_known_here)'],
  ['The selected debug stop changed', 'The selected debug stop changed'],
  ['ide_notes.txt is saved', 'ide_notes.txt is saved'],
])('the failure "%s" reads as a sentence', (message, sentence) => {
  expect(plainAssistantFailure(message)).toMatch(sentence);
});
