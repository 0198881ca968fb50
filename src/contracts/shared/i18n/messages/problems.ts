import type { Messages } from '../catalogue.ts';

export const problems = {
  position: { en: 'Ln {{line}}, Col {{column}}', ru: 'Стр. {{line}}, стлб. {{column}}' },
} satisfies Messages;
