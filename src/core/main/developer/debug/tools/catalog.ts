/** The checks that a catalogue passes, whole, before any of its tools is used. Each throws at the first fault. */
import { isPlainRecord, list, optional, text, textLike, wholeNumber } from '#contracts/shared/channels/checks.ts';
import {
  type DeveloperToolCatalog,
  type DeveloperToolDefinition,
  developerToolError,
  type DeveloperToolId,
  type DeveloperToolTarget,
} from '../../../language-services/packages/developer-tools.ts';

type Kinds = readonly [DeveloperToolDefinition['runtime']['kind'], DeveloperToolDefinition['recipe']['kind']];

/**
 * The runtime kind and then the recipe kind that each tool must declare. The keys are also the
 * list of known tools, because `isDeveloperToolId` looks here, and the `Record` type makes the
 * compiler ask for an entry when an id is added.
 */
const EXPECTED_KINDS: Readonly<Record<DeveloperToolId, Kinds>> = {
  debugpy: ['base-python', 'wheel-env'],
  delve: ['bundled-go', 'go-build'],
  'js-debug': ['host-node', 'node-entry'],
  codelldb: ['native', 'native-entry'],
  netcoredbg: ['native', 'native-entry'],
  'java-debug': ['jdtls', 'jdtls-bundle'],
  'vscode-php-debug': ['host-node', 'node-entry'],
  prettier: ['host-node', 'node-entry'],
};

/**
 * This looks at the shape only; `validateTarget` afterwards checks that each path is relative.
 */
const paths = list(text({ min: 1 }), Number.MAX_SAFE_INTEGER);
/**
 * `validateTarget` uses the keys as the names of required fields and the values as their checks,
 * so a field added here becomes required and checked at once.
 */
const TARGET_FIELDS = {
  sha256: textLike(/^[0-9a-f]{64}$/, 'a sha256 digest', 64),
  size: wholeNumber({ min: 1 }),
  archive: text({ min: 1 }),
  maxUnpackedSize: wholeNumber({ min: 1 }),
  maxEntries: wholeNumber({ min: 1 }),
  requiredPaths: paths,
};

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the call and the
 * compiler can narrow types after it.
 */
const invalid = (message: string, cause?: unknown): Error =>
  developerToolError('VORN_DEVTOOL_CATALOG_INVALID', message, cause);

/**
 * `Object.hasOwn` matters here: with `in`, an inherited name such as `constructor` would pass as a
 * tool.
 */
export function isDeveloperToolId(id: string): id is DeveloperToolId {
  return Object.hasOwn(EXPECTED_KINDS, id);
}

/**
 * Goes through the tools one by one and hands each part to its own check, with a label such as
 * `delve.targets.any` that says where a fault lies. The result holds the very records that were
 * read, not copies, and of the document's top-level fields it carries over `tools` alone.
 */
export function validateDeveloperToolCatalog(document: unknown): DeveloperToolCatalog {
  const tools = recordAt(recordAt(document, 'catalog')['tools'], 'catalog.tools');
  for (const [id, value] of Object.entries(tools)) {
    if (!isDeveloperToolId(id)) throw invalid(`catalog.tools has unknown field ${id}`);
    const tool = recordAt(value, id);
    const [runtimeKind, recipeKind] = EXPECTED_KINDS[id];
    assertExactKeys(tool, ['version', 'targets', 'runtime', 'recipe'], [], id);
    // It names a folder of the store.
    assertLike(tool['version'], /^\d[\w.+-]{0,63}$/, `${id}.version is invalid`);
    for (const [name, target] of Object.entries(recordAt(tool['targets'], `${id}.targets`))) {
      validateTarget(target, `${id}.targets.${name}`);
    }
    validateRuntime(tool['runtime'], runtimeKind, `${id}.runtime`);
    validateRecipe(tool['recipe'], recipeKind, `${id}.recipe`);
  }
  return { tools };
}

/**
 * `required` fields must be there as own keys, `allowed` ones may be, and others are refused. A
 * missing field is reported before an unknown one, so a misspelt required field shows up as
 * missing.
 */
export function assertExactKeys(
  value: object,
  required: readonly string[],
  allowed: readonly string[],
  label: string,
): void {
  const missing = required.find((key) => !Object.hasOwn(value, key));
  if (missing !== undefined) throw invalid(`${label} is missing required field ${missing}`);
  const unknown = Object.keys(value).find((key) => !required.includes(key) && !allowed.includes(key));
  if (unknown !== undefined) throw invalid(`${label} has unknown field ${unknown}`);
}

/**
 * Text that can't be parsed gives the general catalogue error, while a well-formed URL with
 * another scheme or with a user name or password gets a code of its own.
 */
export function assertSecureDeveloperToolUrl(value: unknown, label: string): void {
  if (typeof value !== 'string') throw invalid(`${label} must be a string URL`);
  let url: URL;
  try {
    url = new URL(value);
  } catch (error) {
    throw invalid(`${label} is not a valid URL`, error);
  }
  if (url.protocol !== 'https:' || url.username !== '' || url.password !== '') {
    throw developerToolError('VORN_DEVTOOL_INSECURE_URL', `${label} must be an HTTPS URL without embedded credentials`);
  }
}

/**
 * Accepts a path only if each of its segments is a real name, so that joining it to a folder can't
 * climb out through `..`.
 */
export function assertRelativeEntryPath(value: unknown, label: string): void {
  if (typeof value !== 'string' || value === '' || value.includes('\0')) {
    throw invalid(`${label} must be a non-empty relative path`);
  }
  // Backslashes count as separators on every platform, so that a catalogue is judged alike
  // everywhere: `a\..\b` becomes `a/../b` and is refused below.
  const path = value.replaceAll('\\', '/');
  // After the replacement one pattern covers `/x`, `\\host\x` and `C:\x`.
  if (/^(?:\/|[A-Za-z]:(?:$|\/))/.test(path)) throw invalid(`${label} must be relative: ${value}`);
  // Empty segments are refused as well, so neither `a//b` nor `a/` gets through.
  if (path.split('/').some((segment) => ['', '.', '..'].includes(segment))) {
    throw invalid(`${label} contains traversal: ${value}`);
  }
}

/**
 * The kind is compared first, because it decides which fields may follow: `minVersion` is required
 * for `base-python` and an unknown field for the others.
 */
export function validateRuntime(runtime: unknown, expectedKind: string, label: string): void {
  if (!isPlainRecord(runtime) || runtime['kind'] !== expectedKind) {
    throw invalid(`${label} must declare runtime kind ${expectedKind}`);
  }
  const isPython = expectedKind === 'base-python';
  assertExactKeys(runtime, isPython ? ['kind', 'minVersion'] : ['kind'], [], label);
  // `versionNumbers` returns null for a malformed version; an array is truthy even when it is
  // `[0]`.
  if (isPython && !versionNumbers(runtime['minVersion'])) throw invalid(`${label}.minVersion is invalid`);
}

/**
 * The expected kind comes from `EXPECTED_KINDS` and not from the recipe, so a recipe can't choose
 * a looser set of rules for itself.
 */
export function validateRecipe(recipe: unknown, expectedKind: string, label: string): void {
  if (!isPlainRecord(recipe) || recipe['kind'] !== expectedKind) {
    throw invalid(`${label} must declare recipe kind ${expectedKind}`);
  }
  if (expectedKind === 'wheel-env') {
    assertExactKeys(recipe, ['kind', 'module'], [], label);
    // The first character can't be a dot, so the part before the first dot is never empty. The
    // debugpy stage uses that part as a folder name.
    assertLike(recipe['module'], /^[A-Za-z_][\w.]{0,127}$/, `${label}.module is not a valid python module path`);
  } else if (expectedKind === 'go-build') {
    assertExactKeys(recipe, ['kind', 'packagePath', 'binaryName', 'dependencyMode', 'vendorManifest'], [], label);
    assertLike(recipe['packagePath'], /^[a-z0-9./-]{1,256}$/, `${label}.packagePath is not a valid go package path`);
    assertLike(recipe['binaryName'], /^[\w-]{1,64}$/, `${label}.binaryName is not a valid binary name`);
    // The Go build runs with `-mod=vendor`, so no other mode could be honoured.
    assertLike(recipe['dependencyMode'], /^vendor$/, `${label}.dependencyMode must be vendor`);
    assertRelativeEntryPath(recipe['vendorManifest'], `${label}.vendorManifest`);
  } else {
    // The kinds that are left, `node-entry`, `native-entry` and `jdtls-bundle`, all have a single
    // `entry` path.
    assertExactKeys(recipe, ['kind', 'entry'], [], label);
    assertRelativeEntryPath(recipe['entry'], `${label}.entry`);
  }
}

/**
 * An unreadable version on either side gives false instead of an error.
 */
export function isPythonRuntimeCompatible(actualVersion: string, minimumVersion: string): boolean {
  const actual = versionNumbers(actualVersion);
  const minimum = versionNumbers(minimumVersion);
  if (!actual || !minimum) return false;
  // Only as many parts as the minimum has are compared, and the first difference that isn't zero
  // decides. For 3.11.9 against 3.12 the differences are 0 and -1, so the answer is false; 3.12.4
  // against 3.12 gives 0 and 0, which is enough.
  const differences = minimum.map((number, index) => (actual[index] ?? 0) - number);
  return (differences.find((difference) => difference !== 0) ?? 0) >= 0;
}

export function developerToolDefinition(catalog: DeveloperToolCatalog, toolId: string): DeveloperToolDefinition {
  // The id is tested before the lookup, so that an inherited property can't be returned as a tool.
  const tool = isDeveloperToolId(toolId) ? catalog.tools[toolId] : undefined;
  if (!tool) throw developerToolError('VORN_DEVTOOL_UNKNOWN', `Unknown developer tool: ${toolId}`);
  return tool;
}

export function resolveDeveloperToolTarget(
  catalog: DeveloperToolCatalog,
  toolId: string,
  targetName: string,
): { readonly tool: DeveloperToolDefinition; readonly target: DeveloperToolTarget } {
  const tool = developerToolDefinition(catalog, toolId);
  // An entry for the exact target wins over `any`, which serves tools that are the same on every
  // platform.
  const target = tool.targets[targetName] ?? tool.targets['any'];
  if (target) return { tool, target };
  throw developerToolError(
    'VORN_DEVTOOL_TARGET_UNSUPPORTED',
    `Developer tool ${toolId} is unavailable for ${targetName}`,
  );
}

function validateTarget(value: unknown, label: string): void {
  const target = recordAt(value, label);
  assertExactKeys(target, ['url', ...Object.keys(TARGET_FIELDS)], ['optionalSymlinkPaths'], label);
  assertSecureDeveloperToolUrl(target['url'], `${label}.url`);
  // Each check returns the text of a fault, or null when the value is fine. `optionalSymlinkPaths`
  // joins the others here, wrapped in `optional`, because it may be absent.
  for (const [key, check] of Object.entries({ ...TARGET_FIELDS, optionalSymlinkPaths: optional(paths) })) {
    const fault = check(target[key], `${label}.${key}`);
    if (fault !== null) throw invalid(fault);
  }
  for (const key of ['requiredPaths', 'optionalSymlinkPaths']) {
    // The cast relies on the loop above, which has already refused a value that isn't a list. An
    // absent optional list counts as empty.
    for (const entry of (target[key] ?? []) as unknown[]) assertRelativeEntryPath(entry, `${label}.${key}`);
  }
}

function recordAt(value: unknown, label: string): Record<string, unknown> {
  if (!isPlainRecord(value)) throw invalid(`${label} must be a record`);
  return value;
}

function assertLike(value: unknown, pattern: RegExp, fault: string): void {
  if (typeof value !== 'string' || !pattern.test(value)) throw invalid(fault);
}

/**
 * The whole string must be numbers joined by dots: `3.12.1` gives 3, 12 and 1, while `3.13.0rc1`
 * and `3.` give null.
 */
function versionNumbers(value: unknown): number[] | null {
  return typeof value === 'string' && /^\d+(?:\.\d+)*$/.test(value) ? value.split('.').map(Number) : null;
}
