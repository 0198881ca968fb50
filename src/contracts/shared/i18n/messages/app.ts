import type { Messages } from '../catalogue.ts';

export const app = {
  tagline: { en: 'A desktop IDE that loses nothing', ru: 'Среда разработки, которая ничего не теряет' },
} satisfies Messages;
