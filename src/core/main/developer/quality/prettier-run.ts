import { realpathSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { stripVTControlCharacters } from 'node:util';
import {
  formatFailure,
  type FormatFailureReason,
  PRETTIER_MAX_INPUT_BYTES,
  type QualityFormatAnswer,
  type QualityFormatFailure,
} from '#contracts/shared/developer/quality.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import {
  MAX_CLASSIFIED_CHARS,
  PRETTIER_FORMAT_TIMEOUT_MS,
  PRETTIER_MAX_OUTPUT_BYTES,
  PROJECT_CODE_REFUSED,
} from './limits.ts';
import { findPrettierConfig, formattableRoot } from './prettier-config.ts';
import { entryFingerprint, type PrettierResolution } from './prettier-installation.ts';

export interface PrettierRequest {
  readonly content: string;
  readonly workspaceRoot: string;
  /** Absolute. */
  readonly filePath: string;
  readonly resolution: PrettierResolution;
  /** The built "own-modules.worker.ts": with it a Prettier that is not the project's own runs none of the project's code. */
  readonly ownModules?: URL | undefined;
  readonly exec: ExecuteProcess;
  readonly nodeExecPath: string;
  readonly environment: Environment;
  readonly timeoutMs?: number | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** The first match wins. */
const FAILURES: readonly (readonly [RegExp, FormatFailureReason])[] = [
  // The first three are the words of `executeProcess`.
  [/Process aborted/, 'cancelled'],
  [/timed out after \d+ ms/, 'timeout'],
  [/maxBuffer exceeded/, 'output-too-large'],
  [new RegExp(PROJECT_CODE_REFUSED), 'project-code'],
  [/Cannot find (?:package|module)/i, 'plugin-unavailable'],
  // A configuration that is a script has syntax errors too, which are not the document's.
  [/^\s*\[error\] Invalid configuration/, 'config-invalid'],
  [/SyntaxError|Unexpected token|Unexpected character/, 'syntax-error'],
  [/(?:Invalid|Failed to (?:parse|load)).{0,120}config(?:uration)?/i, 'config-invalid'],
];
const BLAME_CONFIG: ReadonlySet<FormatFailureReason> = new Set([
  'config-invalid',
  'plugin-unavailable',
  'project-code',
]);
/** A line of the document that an error quotes, and which may say anything. */
const QUOTED_LINE = /^\[error\][ >]+\d+ \|.*$/gm;

export function classifyFailure(stderr: string): QualityFormatFailure {
  const said = stripVTControlCharacters(stderr.slice(0, MAX_CLASSIFIED_CHARS)).replaceAll(QUOTED_LINE, '');
  return formatFailure(FAILURES.find(([pattern]) => pattern.test(said))?.[1] ?? 'provider-failed');
}

/** One process, which is told its configuration and finds no global installation to take plugins from. */
export async function formatWithPrettier(request: PrettierRequest): Promise<QualityFormatAnswer> {
  const { content, filePath, resolution, timeoutMs = PRETTIER_FORMAT_TIMEOUT_MS, signal } = request;
  if (Buffer.byteLength(content) > PRETTIER_MAX_INPUT_BYTES) return formatFailure('document-too-large');
  const root = formattableRoot(request.workspaceRoot, filePath);
  if (root === null) return formatFailure('inapplicable-document');
  const config = findPrettierConfig(root, filePath);
  const pinned = config === null ? ['--no-config'] : ['--config', config];
  const args = [
    ...ownModulesOnly(request),
    resolution.entryPath,
    '--stdin-filepath',
    filePath,
    '--no-editorconfig',
    ...pinned,
  ];
  if (resolution.source === 'project-local' && entryFingerprint(resolution.entryPath) !== resolution.entryIdentity) {
    return formatFailure('provider-failed');
  }

  const inherited = Object.entries(request.environment).filter(([name]) => !/^(?:NODE_)?PATH$/i.test(name));
  const { code, stdout, stderr } = await request.exec(request.nodeExecPath, args, {
    cwd: root,
    env: { ...Object.fromEntries(inherited), PATH: '', NODE_PATH: '' },
    stdin: content,
    timeoutMs,
    ...(signal && { signal }),
  });
  if (code !== 0) {
    const failure = signal?.aborted ? formatFailure('cancelled') : classifyFailure(stderr);
    return BLAME_CONFIG.has(failure.reason) && config !== null
      ? { ...failure, file: path.relative(root, config) }
      : failure;
  }
  if (Buffer.byteLength(stdout) > PRETTIER_MAX_OUTPUT_BYTES) return formatFailure('output-too-large');
  // A script of the project's that ends the process early would otherwise empty the document.
  if (stdout === '' && /[^\s;]/.test(content)) return formatFailure('provider-failed');
  return Object.freeze({ ok: true, formatted: stdout, changed: stdout !== content });
}

function ownModulesOnly({ ownModules, resolution }: PrettierRequest): readonly string[] {
  if (ownModules === undefined || resolution.source !== 'managed') return [];
  const script = new URL(ownModules);
  script.searchParams.set('own', pathToFileURL(`${realpathSync(resolution.root)}${path.sep}`).href);
  return ['--import', script.href];
}
