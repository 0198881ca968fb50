import { hash } from 'node:crypto';
import { textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { normalizeFsPath } from '../../../platform/paths/comparable-path.ts';

/** It travels in headers, so it holds nothing of the folder's name. */
export const isAgentGatewayProjectKey = textLike(/^[0-9a-f]{32}$/, 32);

/** Names a project at the gateway. Every instance that opens the folder answers the same. */
export function agentGatewayProjectKey(folder: string | null): string | null {
  return folder === null ? null : hash('sha256', `vorn.agent-gateway\0${normalizeFsPath(folder)}`).slice(0, 32);
}
