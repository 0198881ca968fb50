import { type Check, flag, having, oneOf, optional, record, text, textLike } from '../../channels/checks.ts';
import { workspaceRelativePath } from '../workspace-relative-path.ts';

/** What a Playwright run asks for beyond its scope. */
export interface PlaywrightRunOptions {
  readonly mode: 'run' | 'list' | 'codegen' | 'trace';
  readonly project?: string;
  /** Passed on as written. */
  readonly grep?: string;
  readonly headed?: boolean;
  readonly inspector?: boolean;
  /** The page on which a recording starts. */
  readonly url?: string;
  /** A trace file of the project. */
  readonly trace?: string;
  /** The id of a trace kept from an earlier run; wins over `trace`. */
  readonly traceRef?: string;
}

function isPlainWebAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password } = new URL(address);
  return (protocol === 'http:' || protocol === 'https:') && username === '' && password === '';
}

function hasWhatItsModeNeeds({ mode, url, trace, traceRef }: PlaywrightRunOptions): boolean {
  if (mode === 'trace') return trace !== undefined || traceRef !== undefined;
  return mode !== 'codegen' || url !== undefined;
}

const line = having(text({ max: 512 }), (value) => !/[\r\n]/.test(value) && !value.includes('\0'), 'must be one line');

export const testArtifactId = textLike(/^[0-9a-f-]{36}$/i, 'the id of an artifact', 36);

export const playwrightRunOptions: Check<PlaywrightRunOptions> = having(
  record({
    mode: oneOf('run', 'list', 'codegen', 'trace'),
    project: optional(line),
    grep: optional(line),
    headed: optional(flag),
    inspector: optional(flag),
    url: optional(having(text({ max: 2048 }), isPlainWebAddress, 'must be a web address without a login')),
    trace: optional(having(workspaceRelativePath, (path) => /\.zip$/i.test(path), 'must be a zip file')),
    traceRef: optional(testArtifactId),
  }),
  hasWhatItsModeNeeds,
  'lacks what its mode needs',
);

export function isPlaywrightRunOptions(value: unknown): value is PlaywrightRunOptions {
  return playwrightRunOptions(value, 'options') === null;
}
