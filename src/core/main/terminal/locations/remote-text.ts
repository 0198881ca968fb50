/*
 * Answers a link to a file on another machine by running the command that the declaring plugin
 * gave for its scheme. A request is first checked against the current declarations, the path
 * pattern and the parts of the provider's session id; only then is a process started. A verify
 * command, if declared, must pass before the probe or read command runs. The processes of one
 * request share one signal, whose owner is released when the request ends, whether it succeeds or
 * fails.
 */
import {
  fillTerminalCatalogArguments,
  readTerminalSessionParts,
  type TerminalCatalogArgument,
} from '#contracts/plugin-api/views/terminal-locations.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { RemoteTextLink, TerminalLinkEffect } from '#contracts/shared/terminal/locations.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { DeclaredTerminalLocation, ResolvedRemoteLocation } from './contract.ts';
import { TERMINAL_REMOTE_READ_TIMEOUT_MS } from './limits.ts';

export interface RemoteTextPorts {
  readonly terminalLocations: () => readonly DeclaredTerminalLocation[];
  /** Makes a process the plugin's, so that it ends with the plugin and the window. */
  readonly ownExec: (page: Page, pluginId: string) => { readonly signal: AbortSignal; release(): void };
  readonly runProcess: (
    command: string,
    args: readonly string[],
    options: { readonly timeoutMs: number; readonly env: Environment; readonly signal: AbortSignal },
  ) => Promise<{ readonly code: number; readonly stdout: string }>;
  /** The search path of plugins' processes. */
  readonly execPath: () => string;
  readonly environment: Environment;
}

export interface TerminalRemoteTextReader {
  declaredLocation(scheme: string): DeclaredTerminalLocation | undefined;
  /** Null for every refusal; what running the command throws is passed on. */
  readRemoteText(
    page: Page,
    resolved: ResolvedRemoteLocation,
    pluginId: string | undefined,
    effect: TerminalLinkEffect,
    line?: number,
    column?: number,
  ): Promise<RemoteTextLink | null>;
}

/** The path was printed by anybody, and a shell on the other machine may read it: so it holds no sign of a shell. */
const HARMLESS_PATH = /^[\p{L}\p{M}\p{Nd}_./@+,=:-]+$/u;

/** Reads files of other machines with the commands that plugins declare for that. */
export function createTerminalRemoteTextReader(ports: RemoteTextPorts): TerminalRemoteTextReader {
  const declaredLocation = (scheme: string): DeclaredTerminalLocation | undefined =>
    ports.terminalLocations().find(({ contribution }) => contribution.scheme === scheme);
  return {
    declaredLocation,
    async readRemoteText(page, { ref, canonicalPath: path, providerSessionId }, pluginId, effect, line, column) {
      const { scheme, displayAuthority } = ref;
      const declared = declaredLocation(scheme);
      const remoteText = declared?.contribution.remoteText;
      // The pattern has neither a space nor a tilde, so a location that still stands at the home
      // alias is refused here, as is a plugin other than the one that now declares the scheme.
      if (!remoteText || declared.pluginId !== pluginId || !HARMLESS_PATH.test(path)) return null;
      const parts = readTerminalSessionParts(declared.contribution, providerSessionId);
      if (!parts) return null;
      const { command, verify, probeArgs, readArgs } = remoteText;
      // The inherited search path is dropped in any spelling, since a 'Path' left beside the
      // 'PATH' set below would give the process two.
      const inherited = Object.entries(ports.environment).filter(([name]) => name.toUpperCase() !== 'PATH');
      const env = { ...Object.fromEntries(inherited), PATH: ports.execPath() };
      // Taken only after the refusals above, which return without releasing anything.
      const owner = ports.ownExec(page, pluginId);
      const outputOf = async (template: readonly TerminalCatalogArgument[]): Promise<string | null> => {
        const args = fillTerminalCatalogArguments(template, parts, path);
        if (!args) return null;
        const options = { timeoutMs: TERMINAL_REMOTE_READ_TIMEOUT_MS, env, signal: owner.signal };
        const { code, stdout } = await ports.runProcess(command, args, options);
        return code === 0 ? stdout : null;
      };
      try {
        // A failed verify command gives null and not undefined, because undefined would equal a
        // part that the session id lacks.
        if (verify && ((await outputOf(verify.args))?.trim() ?? null) !== parts[verify.equalsPart]) return null;
        const output = await outputOf(effect === 'probe' ? probeArgs : readArgs);
        // Empty output is a good answer, as for an empty file; a NUL character marks content that
        // is not text.
        if (output === null || output.includes('\0')) return null;
        return {
          kind: 'remote-text',
          scheme,
          displayAuthority,
          path,
          content: effect === 'open' ? output : '',
          ...(line !== undefined && { line }),
          ...(column !== undefined && { column }),
        };
      } finally {
        owner.release();
      }
    },
  };
}
