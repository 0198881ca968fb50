import type { Environment } from '../../platform/process/environment.ts';

export const TERMINAL_CONTROL_ENDPOINT_ENV = 'VORN_CONTROL_ENDPOINT';
export const TERMINAL_CONTROL_CAPABILITY_ENV = 'VORN_CONTROL_CAPABILITY';
export const TERMINAL_CONTROL_GENERATION_ENV = 'VORN_CONTROL_GENERATION';
/** The script of the bridge, for shells that can't open a socket, and the runtime for it. */
export const TERMINAL_CONTROL_CLIENT_ENV = 'VORN_CONTROL_CLIENT';
export const TERMINAL_CONTROL_NODE_ENV = 'VORN_CONTROL_NODE';
/** The directory in which the bridge makes its FIFOs. */
export const TERMINAL_CONTROL_POSIX_ENV = 'VORN_CONTROL_POSIX';

const NAMES = new Set([
  TERMINAL_CONTROL_ENDPOINT_ENV,
  TERMINAL_CONTROL_CAPABILITY_ENV,
  TERMINAL_CONTROL_GENERATION_ENV,
  TERMINAL_CONTROL_CLIENT_ENV,
  TERMINAL_CONTROL_NODE_ENV,
  TERMINAL_CONTROL_POSIX_ENV,
]);

/** Only the host gives a shell the way to its control channel. */
export function withoutTerminalControlBootstrap(environment: Environment): Environment {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !NAMES.has(name)));
}
