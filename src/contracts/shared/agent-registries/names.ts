import { isReservedDeviceName } from '../files/portable-path.ts';
import { having, oneOf, textLike } from '../records/shapes.ts';

/** The registry of the whole machine, or that of the window's project. */
export const REGISTRY_SCOPES = Object.freeze(['machine', 'project'] as const);
export type RegistryScope = (typeof REGISTRY_SCOPES)[number];
export const isRegistryScope = oneOf(...REGISTRY_SCOPES);

/** The agents whose own files can take an entry. */
export const REGISTRY_AGENTS = Object.freeze([
  'claude',
  'codex',
  'copilot',
  'gemini',
  'opencode',
  'vorn',
  'zuzu',
] as const);

/** An id or a name. It becomes a key in other tools' files, and a folder. */
export const isRegistryName = having(
  textLike(/^[A-Za-z0-9][A-Za-z0-9_-]*$/, 64),
  (name) => !isReservedDeviceName(name),
);
