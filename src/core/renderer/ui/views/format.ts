import { localeForLanguage } from '#contracts/shared/i18n/languages.ts';
import { currentLanguage } from '#contracts/shared/i18n/translation.ts';

const KIB = 1024;
const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte'] as const;

/** Formatters take long to make: each is made once for a language. */
function perLocale<Formatter>(make: (locale: string) => Formatter): () => Formatter {
  const made = new Map<string, Formatter>();
  return () => {
    const locale = localeForLanguage(currentLanguage(), navigator.language);
    const formatter = made.get(locale) ?? make(locale);
    made.set(locale, formatter);
    return formatter;
  };
}

const moments = perLocale((locale) => new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'medium' }));
const times = perLocale((locale) => new Intl.DateTimeFormat(locale, { timeStyle: 'medium' }));
const numbers = perLocale((locale) => new Intl.NumberFormat(locale, { maximumFractionDigits: 2 }));
const tenths = perLocale(
  (locale) => new Intl.NumberFormat(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 }),
);
const milliseconds = perLocale(
  (locale) => new Intl.NumberFormat(locale, { style: 'unit', unit: 'millisecond', maximumFractionDigits: 2 }),
);
const sizes = UNITS.map((unit) => {
  // The short form of bytes has no plural.
  const unitDisplay = unit === 'byte' ? 'long' : 'short';
  const options = { style: 'unit', unit, unitDisplay, maximumFractionDigits: 1 } as const;
  return perLocale((locale) => new Intl.NumberFormat(locale, options));
});

/** A moment with date and time, as a person writes it. */
export function formatTime(time: number): string {
  return moments().format(time);
}

/** The time of day alone, for logs. */
export function formatTimeOfDay(time: number): string {
  return times().format(time);
}

export function formatNumber(value: number): string {
  return numbers().format(value);
}

/** With one decimal, also where it is a zero. */
export function formatTenths(value: number): string {
  return tenths().format(value);
}

/** A measured amount. Units other than "ms" stand as they are given. */
export function formatAmount(value: number, unit: string): string {
  return unit === 'ms' ? milliseconds().format(value) : `${formatNumber(value)} ${unit}`;
}

export function formatSize(bytes: number): string {
  const power = bytes < KIB ? 0 : Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length - 1);
  return sizes[power]?.().format(bytes / KIB ** power) ?? '';
}
