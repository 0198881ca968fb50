const SERVICE_NAME = /^[A-Za-z][A-Za-z0-9]*(?:[._/-][A-Za-z0-9]+)*$/;
const MAX_SERVICE_NAME_LENGTH = 128;
export const MAX_PLUGIN_SERVICE_VERSION = 1000;

/** The whole life of a service call, the provider's activation included. */
export const PLUGIN_SERVICE_CALL_TOTAL_MS = 120_000;

/** Words of letters and digits, joined by ".", "_", "/" or "-": "acme.spell-check". */
export function isPluginServiceName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_SERVICE_NAME_LENGTH && SERVICE_NAME.test(value);
}

/** Names that differ only in case are one service. Key tables by this spelling, and compare no other. */
export function canonicalPluginServiceName(name: string): string {
  return name.toLowerCase();
}

export function isPluginServiceVersion(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= MAX_PLUGIN_SERVICE_VERSION;
}

/** Whether the product keeps this name from packages of the "standard" tier. */
export function isLegacyAiServiceAlias(name: unknown, aliases: readonly string[]): boolean {
  if (typeof name !== 'string') return false;
  return aliases.some((alias) => canonicalPluginServiceName(alias) === canonicalPluginServiceName(name));
}

/** Operations are members of a service's API object, so the names that every object has are none. */
export const SERVICE_OPERATION_NAME_RE = /^(?!(?:constructor|prototype)$)[A-Za-z][A-Za-z0-9_.-]{0,63}$/;

/** Arguments of one call of a service operation. */
export const MAX_PLUGIN_SERVICE_ARGUMENTS = 16;

export function isPluginServiceOperationName(value: unknown): value is string {
  return typeof value === 'string' && SERVICE_OPERATION_NAME_RE.test(value);
}
