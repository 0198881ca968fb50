/*
 * Builds the variables for a launched program by laying an env file over the inherited
 * environment, and explicit variables over both. The plan function reads the file when one is
 * named, hands the three layers to the composer and adds the file's name to the counts that come
 * back. Reading starts with a scope check, goes on to a bounded read through the caller's
 * authorization and ends with parsing; a refusal at any of these throws a coded error. The
 * composer touches no files and answers null for an oversized result, which the plan function
 * turns into an error.
 */
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import { isInsideFsPath, pathForPlatform } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { environmentError, type EnvironmentErrorCode, type Variables } from './contract.ts';
import { parseDotenv } from './dotenv.ts';
import { MAX_DOTENV_FILE_BYTES, MAX_TOTAL_ENV_BYTES } from './limits.ts';

/** Counts only: these may be shown and logged, which no value may. */
export interface CompositionFacts {
  readonly inheritedKeyCount: number;
  readonly envFileKeyCount: number;
  readonly explicitKeyCount: number;
  /**
   * Names the env file repeats from the inherited layer, counted even when the value is the same.
   */
  readonly overriddenByEnvFile: number;
  readonly overriddenByExplicit: number;
}

export interface EnvironmentPlanOptions {
  readonly workspaceRoot: string;
  /** Relative to the root, or an absolute path inside it. */
  readonly envFile?: string | null | undefined;
  readonly explicitEnv?: Variables | undefined;
  readonly inheritedEnv: Environment;
  /** The canonical path that may be read; throws for any other. */
  readonly authorize: (path: string) => string;
  readonly platform?: NodeJS.Platform;
}

export interface EnvironmentPlan {
  readonly env: Record<string, string>;
  readonly facts: CompositionFacts & { readonly envFileScope: string | null };
}

/** Each layer over the one before; null when the whole is too large to start a program with. */
export function composeProcessEnvironment(
  inherited: Environment,
  envFile: Variables,
  explicit: Variables,
  caseInsensitiveKeys = false,
): { readonly env: Record<string, string>; readonly facts: CompositionFacts } | null {
  // Keyed by the name used for comparison, while the entry keeps the spelling of its layer. With
  // folded keys, an inherited Path and an explicit PATH share one entry, and the later spelling
  // and value survive.
  const variables = new Map<string, readonly [name: string, value: string]>();
  const lay = (layer: Environment): readonly [count: number, overridden: number] => {
    const before = variables.size;
    let count = 0;
    for (const [name, value] of Object.entries(layer)) {
      // An undefined value is no entry: it neither counts nor removes what a lower layer has set.
      if (typeof value !== 'string') continue;
      variables.set(caseInsensitiveKeys ? name.toUpperCase() : name, [name, value]);
      count += 1;
    }
    // New names make the map grow; the rest of the count replaced something. With 5 names present
    // and a layer of 3 that repeats one, the size becomes 7 and the result is 3 - (7 - 5) = 1.
    return [count, count - (variables.size - before)];
  };
  const [inheritedKeyCount] = lay(inherited);
  const [envFileKeyCount, overriddenByEnvFile] = lay(envFile);
  const [explicitKeyCount, overriddenByExplicit] = lay(explicit);
  // Measured after merging, so a value that was replaced costs nothing.
  const bytes = variables.values().reduce((sum, [name, value]) => sum + utf8Length(name) + utf8Length(value), 0);
  if (bytes > MAX_TOTAL_ENV_BYTES) return null;
  return {
    env: Object.fromEntries(variables.values()),
    facts: { inheritedKeyCount, envFileKeyCount, explicitKeyCount, overriddenByEnvFile, overriddenByExplicit },
  };
}

/** The whole environment of one launch. Every failure has a code that begins with "VORN_ENV_FILE_". */
export async function resolveProcessEnvironmentPlan(options: EnvironmentPlanOptions): Promise<EnvironmentPlan> {
  const { envFile, inheritedEnv, explicitEnv = {}, platform = process.platform } = options;
  // An empty string counts as no file, here and in the reported scope.
  const entries = envFile ? await readEnvFile(envFile, options) : {};
  const composed = composeProcessEnvironment(inheritedEnv, entries, explicitEnv, platform === 'win32');
  if (!composed) throw environmentError('VORN_ENV_FILE_TOO_LARGE', 'Composed environment exceeds the total budget');
  return { env: composed.env, facts: { ...composed.facts, envFileScope: envFile || null } };
}

async function readEnvFile(envFile: string, options: EnvironmentPlanOptions): Promise<Variables> {
  const { workspaceRoot, authorize, platform = process.platform } = options;
  const path = pathForPlatform(platform);
  const refusal = (code: EnvironmentErrorCode, reason: string, cause?: unknown): Error =>
    environmentError(code, `${reason}: ${envFile}`, cause);
  // An absolute path is compared by real paths on both sides, so a root that was opened through a
  // link still matches.
  const isInside = path.isAbsolute(envFile)
    ? isInsideFsPath(realPathOrParent(envFile), realPathOrParent(workspaceRoot), platform)
    : isWorkspaceRelativePath(envFile);
  if (!isInside) throw refusal('VORN_ENV_FILE_UNAUTHORIZED', 'Env file must be a workspace-relative path');

  // An absolute path passes through resolve unchanged; a relative one lands under the root.
  const file = path.resolve(workspaceRoot, envFile);
  const { bytes } = await readAuthorizedFileBounded(file, authorize, MAX_DOTENV_FILE_BYTES).catch((error: unknown) => {
    const code = errorCode(error);
    if (code === 'EFBIG')
      throw refusal('VORN_ENV_FILE_TOO_LARGE', `Env file exceeds ${MAX_DOTENV_FILE_BYTES} bytes`, error);
    // An error with none of the codes named here ends as unauthorized, be it a denied read or a
    // throw from the authorization.
    throw code === 'ENOENT' || code === 'ENOTDIR' || code === 'EISDIR'
      ? refusal('VORN_ENV_FILE_MISSING', 'Env file does not exist', error)
      : refusal('VORN_ENV_FILE_UNAUTHORIZED', 'Env file is outside the authorized scope', error);
  });
  const parsed = parseDotenv(bytes.toString('utf8'));
  if (!parsed.ok)
    throw refusal('VORN_ENV_FILE_INVALID', `Env file is invalid (${parsed.failure} at line ${parsed.line})`);
  return parsed.entries;
}
