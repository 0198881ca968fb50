import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { LANGUAGE_CODES } from '../src/contracts/shared/i18n/languages.ts';
import { textsOf } from '../src/contracts/shared/i18n/texts.ts';

/** Below the built page, from which a page can fetch them. */
const FOLDER = 'texts';
/** What a page says when it can't load anything, the texts among it. */
const ALWAYS_THERE = ['editor.startupFailed'];

/** One file a language. Half of each start was reading the texts of both as a script. */
export function writeTexts(page) {
  mkdirSync(join(page, FOLDER), { recursive: true });
  for (const code of LANGUAGE_CODES) {
    writeFileSync(join(page, FOLDER, `${code}.json`), JSON.stringify(textsOf(code)));
  }
}

/** The host reads a language when it first says something in it. Its files lie in `dist/host` and below. */
const OF_HOST = `
  import { readFileSync } from 'node:fs';
  const built = import.meta.url.slice(0, import.meta.url.lastIndexOf('/host/'));
  const known = new Map();
  export function textsOf(language) {
    if (!known.has(language)) {
      const file = new URL(built + '/page/${FOLDER}/' + language + '.json');
      known.set(language, JSON.parse(readFileSync(file, 'utf8')));
    }
    return known.get(language);
  }
  export async function loadTexts() {}
`;

const first = LANGUAGE_CODES.map((code) => [
  code,
  Object.fromEntries(ALWAYS_THERE.map((key) => [key, textsOf(code)[key]])),
]);
const OF_PAGE = `
  const first = new Map(${JSON.stringify(first)});
  const known = new Map();
  const loading = new Map();
  export const textsOf = (language) => known.get(language) ?? (known.size === 0 ? first.get(language) : null);
  async function load(language) {
    const answer = await fetch('${FOLDER}/' + language + '.json');
    if (!answer.ok) throw new Error('The texts of "' + language + '" are not there');
    known.set(language, await answer.json());
  }
  export function loadTexts(language) {
    if (!loading.has(language)) {
      const loaded = load(language);
      loading.set(language, loaded);
      loaded.catch(() => loading.delete(language));
    }
    return loading.get(language);
  }
`;

/** Has a bundle read the texts from their files. */
export function textsFromFiles(where) {
  return {
    name: 'texts-from-files',
    setup(build) {
      const contents = where === 'host' ? OF_HOST : OF_PAGE;
      build.onLoad({ filter: /\/shared\/i18n\/texts\.ts$/ }, () => ({ contents }));
    },
  };
}
