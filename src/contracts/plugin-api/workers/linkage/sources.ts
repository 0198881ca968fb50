/** A plugin's module stands alone: it loads no other and re-exports from none. Only a product's may use the library. */
import { PLUGIN_BUILTIN_STD } from '../builtin-library.ts';
import { skipLine } from './lexemes.ts';
import { Reading, type PluginLinkageViolation } from './reading.ts';

export type PluginSourceViolation = PluginLinkageViolation | 'std-header' | 'std-import';

/** Real code is read once or twice. A source that needs more is made to hide something, and is refused. */
const MAX_PASSES = 16;
const MIN_WORK = 64 * 1024;

/** Any identifier that reads `import` counts, also a member's name. In strings, comments and patterns it does not. */
export function pluginWorkerSourceViolation(source: string): PluginLinkageViolation | null {
  let allowance = MIN_WORK + MAX_PASSES * source.length;
  // The browser drops a byte order mark before it looks for "#!".
  const readings = [new Reading(source, /^\uFEFF?#!/.test(source) ? skipLine(source, 0) : 0)];
  for (let reading = readings.pop(); reading; reading = readings.pop()) {
    const violation = reading.scanCode(allowance);
    if (violation) return violation;
    allowance -= reading.work;
    if (allowance < 0) return 'import';
    readings.push(...reading.successors);
  }
  return null;
}

/** The first line of a module that imports from the builtin library. */
export const BUILTIN_STD_HEADER = '// vorn-plugin-std@1\n';

const STD_SPECIFIER = /^\/std\/([0-9a-f]{64})\/[A-Za-z0-9_-][A-Za-z0-9._-]*$/;
const STD_IMPORT = /import (?:\{[\w$, ]*\}|\* as [\w$]+|[\w$]+) from "([^"\\\n]+)";\n*/y;

type Library = typeof PLUGIN_BUILTIN_STD;

/** "/std/", the digest of the library's build, and a file: an address within whichever container runs the module. */
export function isBuiltinStdEntrySpecifier(value: unknown): value is string {
  return typeof value === 'string' && STD_SPECIFIER.test(value);
}

/** The header, then one import or more, all of permitted entries of one build, then code that stands alone. */
export function builtinStdSourceViolation(
  source: string,
  permitted: readonly string[],
  library: Library = PLUGIN_BUILTIN_STD,
): PluginSourceViolation | null {
  if (!source.startsWith(BUILTIN_STD_HEADER)) return 'std-header';
  const builds = new Set(permitted.map((specifier) => STD_SPECIFIER.exec(specifier)?.[1]));
  const isSound = new Set(permitted).size === permitted.length && permitted.length <= library.assets.length;
  if (!isSound || builds.size !== 1 || !permitted.every(isBuiltinStdEntrySpecifier)) return 'std-import';
  let at = BUILTIN_STD_HEADER.length;
  do {
    STD_IMPORT.lastIndex = at;
    const specifier = STD_IMPORT.exec(source)?.[1];
    if (specifier === undefined || !permitted.includes(specifier)) return 'std-import';
    at = STD_IMPORT.lastIndex;
  } while (source.startsWith('import ', at));
  return pluginWorkerSourceViolation(source.slice(at));
}

/** `builtinStd` is the digest of the library that the session may use; only a product's session has one. */
export function pluginContainerSourceViolation(
  source: string,
  builtinStd?: string,
  library: Library = PLUGIN_BUILTIN_STD,
): PluginSourceViolation | null {
  if (builtinStd === undefined || !source.startsWith(BUILTIN_STD_HEADER)) return pluginWorkerSourceViolation(source);
  const entries = builtinStd === library.digest ? library.assets : [];
  const permitted = entries.map(({ file }) => `/std/${builtinStd}/${file}`);
  return builtinStdSourceViolation(source, permitted, library);
}

/** What a window tells a plugin's author when it refuses to start a source. */
export const PLUGIN_LINKAGE_REFUSALS: Readonly<Record<PluginLinkageViolation, string>> = Object.freeze({
  import:
    'v3 plugin source cannot load modules: `import`, `import()` and `import.meta` are unavailable, so a dependency has to be bundled into the plugin file. A method named `import` reads the same way here — rename it or quote the key.',
  're-export':
    'v3 plugin source cannot re-export from another module: `export *` and `export … from` are unavailable, so what a plugin exports has to be defined in its own file.',
});
