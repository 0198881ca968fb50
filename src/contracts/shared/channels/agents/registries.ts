/** The MCP servers and the skills that the person's agents are to have, for the machine and for the window's project. */
import {
  isMcpCredentialName,
  isMcpRegistryServer,
  type McpRegistryServer,
} from '../../agent-registries/mcp-servers.ts';
import { isRegistryName, isRegistryScope, type RegistryScope } from '../../agent-registries/names.ts';
import {
  isSkillsRegistrySkill,
  type SkillsRegistrySkill,
  type SkillsRegistryTarget,
} from '../../agent-registries/skills.ts';
import { request } from '../channel.ts';
import { nullable, textLike, type Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

/** How one registry's document was found. Only an absent or a current one can be changed. */
export interface RegistryDocumentState {
  readonly scope: RegistryScope;
  readonly status: 'absent' | 'current' | 'future' | 'damaged';
  /** To be named by the next change; null while there is no document. */
  readonly digest: string | null;
}

export interface McpRegistryRow extends McpRegistryServer {
  readonly scope: RegistryScope;
  /** Those of its credentials that have a value. */
  readonly storedCredentials: readonly string[];
}

export interface McpRegistrySnapshot {
  /** Another one after every change of what agents get. */
  readonly generation: string;
  readonly documents: readonly RegistryDocumentState[];
  readonly rows: readonly McpRegistryRow[];
}

export interface SkillsRegistryRow {
  readonly scope: RegistryScope;
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly targets: readonly SkillsRegistryTarget[];
  readonly files: readonly string[];
}

export interface SkillsRegistrySnapshot {
  readonly generation: string;
  readonly documents: readonly RegistryDocumentState[];
  readonly rows: readonly SkillsRegistryRow[];
}

export type RegistryAnswer =
  | { readonly ok: true; readonly digest: string }
  | { readonly ok: false; readonly code: string; readonly digest: string | null };

export type SkillsRegistryRead =
  | { readonly ok: true; readonly skill: SkillsRegistrySkill }
  | { readonly ok: false; readonly code: string };

function proved<Value>(test: (value: unknown) => value is Value, name: string): Check<Value> {
  return (value, field) => (test(value) ? null : `${field} must be ${name}`);
}

const scope = proved(isRegistryScope, 'machine or project');
const digest = nullable(textLike(/^[0-9a-f]{64}$/, "a document's digest", 64));
const id = proved(isRegistryName, 'the id of an entry');

export const agentRegistryChannels = {
  mcpRegistryInspect: request<(principal: Principal) => McpRegistrySnapshot>('mcp-registry:inspect', [principal]),
  /** Replaces the server of the same id. */
  mcpRegistrySave: request<
    (principal: Principal, scope: RegistryScope, expected: string | null, server: McpRegistryServer) => RegistryAnswer
  >('mcp-registry:save', [principal, scope, digest, proved(isMcpRegistryServer, 'an MCP server')]),
  mcpRegistryRemove: request<
    (principal: Principal, scope: RegistryScope, expected: string | null, id: string) => RegistryAnswer
  >('mcp-registry:remove', [principal, scope, digest, id]),
  /** Lets the person sign in at the server, and keeps the token as this credential. */
  mcpRegistryOAuth: request<
    (
      principal: Principal,
      scope: RegistryScope,
      id: string,
      name: string,
    ) => { readonly ok: boolean; readonly code?: string }
  >('mcp-registry:oauth', [principal, scope, id, proved(isMcpCredentialName, 'the name of a credential')]),

  skillsRegistryInspect: request<(principal: Principal) => SkillsRegistrySnapshot>('skills-registry:inspect', [
    principal,
  ]),
  skillsRegistryRead: request<(principal: Principal, scope: RegistryScope, id: string) => SkillsRegistryRead>(
    'skills-registry:read',
    [principal, scope, id],
  ),
  skillsRegistrySave: request<
    (principal: Principal, scope: RegistryScope, expected: string | null, skill: SkillsRegistrySkill) => RegistryAnswer
  >('skills-registry:save', [principal, scope, digest, proved(isSkillsRegistrySkill, 'a skill')]),
  skillsRegistryRemove: request<
    (principal: Principal, scope: RegistryScope, expected: string | null, id: string) => RegistryAnswer
  >('skills-registry:remove', [principal, scope, digest, id]),
};
