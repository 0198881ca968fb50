/*
 * Opens a terminal tab for a plugin through the opener it is given, and returns that opener's
 * handle. The launch takes one of two forms: a command with its arguments and environment, or only
 * the token of a prepared launch. The tab's own options and the principal go beside the launch in
 * both forms.
 */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { TerminalRequest } from '../../../application/terminals/terminal-tabs.ts';
import type { TerminalLaunchHandle } from '../../../workbench/terminal/contract.ts';
import { presentMembers } from '../../api/facades/contract.ts';

export type OpenTerminal = (request: TerminalRequest) => TerminalLaunchHandle;

const TAB_OPTIONS = ['cwd', 'remote', 'historyMode', 'title', 'backgroundOnClose'] as const;

export type PluginTerminalOptions = {
  readonly [Name in (typeof TAB_OPTIONS)[number]]?: TerminalRequest[Name] | undefined;
} & {
  readonly env?: Readonly<Record<string, string>> | undefined;
  /** Of a launch that the host has prepared, which then knows the command itself. */
  readonly runToken?: string;
};

export function launchInTerminal(
  open: OpenTerminal,
  principal: PluginPrincipal,
  command: string,
  args: readonly string[],
  options: PluginTerminalOptions,
): TerminalLaunchHandle {
  const { runToken } = options;
  // With a run token, the command, arguments and env are left out even if given.
  const launch =
    runToken === undefined ? { command, args: [...args], ...presentMembers(options, ['env']) } : { runToken };
  return open({ ...presentMembers(options, TAB_OPTIONS), launch, principal });
}
