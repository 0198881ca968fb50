/*
 * Asks which program to use for the tool that `{{tool}}` names.
 */
import type { Messages } from '../catalogue.ts';

export const profiles = {
  selectTool: { en: 'Select the program for {{tool}}', ru: 'Выберите программу для {{tool}}' },
} satisfies Messages;
