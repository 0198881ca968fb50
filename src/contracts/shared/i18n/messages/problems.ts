import type { Messages } from '../catalogue.ts';

export const problems = {
  position: { en: 'Ln {{line}}, Col {{column}}', ru: 'Стр {{line}}, Стлб {{column}}' },
} satisfies Messages;
