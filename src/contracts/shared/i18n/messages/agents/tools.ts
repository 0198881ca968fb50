/*
 * Words the question, in English and Russian, of whether an agent that ran the user's program in
 * its own copy of the project may have what is shown.
 */
import type { Messages } from '../../catalogue.ts';

export const agentTools = {
  shareTitle: { en: 'Share this with the agent?', ru: 'Передать это агенту?' },
  shareHint: {
    en: 'An agent ran your program in its own copy of the project. This is all that it would get.',
    ru: 'Агент запустил вашу программу в своей копии проекта. Это всё, что он получит.',
  },
  share: { en: 'Share', ru: 'Передать' },
  withhold: { en: 'Don’t share', ru: 'Не передавать' },
} satisfies Messages;
