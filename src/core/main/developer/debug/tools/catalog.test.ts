/*
 * Checks the catalogue rules from two sides: the catalogue that the application carries must pass,
 * and catalogues with one damaged part must be refused. The refusal cases hand `catalogWith` just
 * the part that differs, and their second column need only occur somewhere in the thrown message.
 * The last test compares Python versions alone, without a catalogue.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { shippedPrettier } from '../../quality/prettier-installation.ts';
import { isPythonRuntimeCompatible, resolveDeveloperToolTarget, validateDeveloperToolCatalog } from './catalog.ts';
import { APP_PATH, catalogWith, TARGET } from './testing.ts';

test('the application’s own catalogue is sound, and pins the Prettier that comes with it', () => {
  const text = readFileSync(path.join(APP_PATH, 'scripts/developer-tools/packages.catalog.json'), 'utf8');
  const catalog = validateDeveloperToolCatalog(JSON.parse(text));
  // This ties the two versions together: moving Prettier to another version without the catalogue
  // entry fails here.
  expect(catalog.tools.prettier?.version).toBe(shippedPrettier(APP_PATH)?.version);
  expect(() => resolveDeveloperToolTarget(catalog, 'netcoredbg', 'linux-x64')).toThrow(
    'Developer tool netcoredbg is unavailable for linux-x64',
  );
  // Each plain object inherits `constructor`, so this passes only while ids are looked up among
  // own keys.
  expect(() => resolveDeveloperToolTarget(catalog, 'constructor', 'any')).toThrow(
    'Unknown developer tool: constructor',
  );
});

const entry = (value: string) => ({ 'js-debug': { recipe: { kind: 'node-entry', entry: value } } });
const url = (value: unknown) => ({ delve: { targets: { any: { ...TARGET, url: value } } } });

test.each([
  [entry('C:/x'), 'js-debug.recipe.entry must be relative: C:/x'],
  [entry('a\\..\\b'), 'js-debug.recipe.entry contains traversal: a\\..\\b'],
  [url('http://tools.example/a'), 'must be an HTTPS URL without embedded credentials'],
  [url('https://me:pw@tools.example/a'), 'must be an HTTPS URL without embedded credentials'],
  [url(1), 'must be a string URL'],
  [{ delve: { targets: { any: { ...TARGET, sha256: '' } } } }, 'must be a sha256 digest'],
  [{ delve: { version: '../1' } }, 'delve.version is invalid'],
  [{ debugpy: { runtime: { kind: 'native' } } }, 'debugpy.runtime must declare runtime kind base-python'],
  [{ debugpy: { recipe: { kind: 'wheel-env', module: 'a', more: 1 } } }, 'debugpy.recipe has unknown field more'],
])('a catalogue with %j is refused', (changes, fault) => {
  expect(() => validateDeveloperToolCatalog(catalogWith(changes))).toThrow(fault);
});

test('Python versions are compared by their numbers', () => {
  // As text or as a decimal, 3.10 would come before 3.9. A missing part counts as zero, so 3.12
  // satisfies 3.12.0, and a version that can't be read satisfies nothing.
  const pairs = [
    ['3.10', '3.9'],
    ['3.12', '3.12.0'],
    ['3.11.9', '3.12'],
    ['new', '3'],
  ] as const;
  expect(pairs.map(([actual, minimum]) => isPythonRuntimeCompatible(actual, minimum))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});
