/*
 * Holds the tagline and the texts for a data folder that can't be used, each of which ends in
 * something the user can do.
 */
import type { Messages } from '../catalogue.ts';

/**
 * The three failures differ in what is known: noHome has no path to name, homeMissing names one
 * that does not exist, and cannotWrite adds the error in brackets, as in "/data (EACCES)".
 */
export const app = {
  tagline: { en: 'A desktop IDE that loses nothing', ru: 'Среда разработки, которая ничего не теряет' },
  noHome: {
    en: 'Vorn found no home folder for its data: set HOME to one that you can write to.',
    ru: 'Vorn не нашёл домашней папки для своих данных: укажите в HOME папку, доступную для записи.',
  },
  homeMissing: {
    en: 'The home folder {{path}} does not exist: make it, or set HOME to one that you can write to.',
    ru: 'Домашней папки {{path}} нет: создайте её или укажите в HOME папку, доступную для записи.',
  },
  cannotWrite: {
    en: 'Vorn cannot write its data to {{path}} ({{code}}): make that possible, or set HOME to a folder that you can write to.',
    ru: 'Vorn не может записать свои данные в {{path}} ({{code}}): исправьте это или укажите в HOME папку, доступную для записи.',
  },
} satisfies Messages;
