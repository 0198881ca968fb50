/** The MCP servers that the person's agents are to know. A credential's value is never part of an entry. */
import { hasOnlyDataMembers } from '../records/members.ts';
import { having, listOf, nullable, oneOf, shape, text, textLike, type Tested } from '../records/shapes.ts';
import { isRegistryName, REGISTRY_AGENTS } from './names.ts';

export const MCP_REGISTRY_POLICY = Object.freeze({
  schema: 1,
  bytes: 256 * 1024,
  servers: 64,
  args: 32,
  credentials: 8,
  credentialRefsPerScope: 64,
  /** A configuration's codec takes no longer input. */
  publicationBytes: 8 * 1024,
});

export const MCP_REGISTRY_AGENTS = REGISTRY_AGENTS;
export type McpRegistryAgent = (typeof MCP_REGISTRY_AGENTS)[number];
export const isMcpRegistryAgent = oneOf(...MCP_REGISTRY_AGENTS);

/** The name of a credential is that of the variable by which a server gets it. */
export const isMcpCredentialName = textLike(/^[A-Z][A-Z0-9_]*$/, 63);

const isFrame = shape({
  id: isRegistryName,
  name: isRegistryName,
  transport: oneOf('stdio', 'http'),
  command: nullable(text(1, 256)),
  args: listOf(text(0, 256), 0, MCP_REGISTRY_POLICY.args),
  url: nullable(text(1, 1024)),
  agents: listOf(isMcpRegistryAgent, 0, MCP_REGISTRY_AGENTS.length),
  credentialNames: listOf(isMcpCredentialName, 0, MCP_REGISTRY_POLICY.credentials),
});
export type McpRegistryServer = Tested<typeof isFrame>;

const isUnique = (values: readonly string[]): boolean => new Set(values).size === values.length;

function isPlainHttpUrl(value: string): boolean {
  const url = URL.parse(value);
  if (!url || !['http:', 'https:'].includes(url.protocol)) return false;
  // A bare "?" or "#" leaves no trace in the parsed address.
  return url.username === '' && url.password === '' && !/[?#]/.test(value);
}

export const isMcpRegistryServer = having(isFrame, (server) => {
  const { transport, command, args, url, agents, credentialNames } = server;
  if (!hasOnlyDataMembers(server) || !isUnique(agents) || !isUnique(credentialNames)) return false;
  if (transport === 'stdio') return command !== null && url === null;
  return command === null && args.length === 0 && url !== null && isPlainHttpUrl(url) && credentialNames.length <= 1;
});
