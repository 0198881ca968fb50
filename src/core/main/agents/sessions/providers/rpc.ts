import { isProviderIdentifier } from './records.ts';

export type RpcId = string | number;

export const METHOD_NOT_FOUND = -32_601;

export function isRpcId(value: unknown): value is RpcId {
  return isProviderIdentifier(value) || Number.isSafeInteger(value);
}

/** To a request that this client never offered to serve. */
export function rpcError(): { readonly code: number; readonly message: string } {
  return { code: METHOD_NOT_FOUND, message: 'Method not supported by Vorn' };
}
