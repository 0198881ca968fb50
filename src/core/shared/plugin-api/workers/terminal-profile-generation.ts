import { sha256Hex } from '#contracts/shared/json/sha256.ts';

export const TERMINAL_PROFILE_DESCRIPTOR_FORMAT = 'vorn-terminal-profile@1';

export interface TerminalProfileDescriptor {
  readonly command?: string | null | undefined;
  readonly args?: readonly unknown[] | undefined;
  readonly env?: Readonly<Record<string, unknown>> | undefined;
}

/** What a plugin gets in place of a profile's command: it changes when what the profile runs does, and shows nothing. */
export function terminalProfileGeneration({ command, args = [], env = {} }: TerminalProfileDescriptor): string {
  const variables = Object.entries(env).sort(([left], [right]) => (left < right ? -1 : 1));
  const descriptor = [TERMINAL_PROFILE_DESCRIPTOR_FORMAT, command ?? '', args.map(String), variables];
  return `tpg1-${sha256Hex(JSON.stringify(descriptor)).slice(0, 32)}`;
}
