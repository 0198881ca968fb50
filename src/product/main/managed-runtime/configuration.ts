/** What a plugin may put into the runtime's configuration, and the document that is made of it. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MANAGED_AGENT_RUNTIME_SECRET_ENV } from '#contracts/shared/product/managed-runtime.ts';
import { utf8Length } from '#contracts/shared/json/index.ts';
import { MANAGED_OPENCODE_CONFIG_LIMITS as LIMITS } from './limits.ts';

type Config = Readonly<Record<string, unknown>>;

/** All that start programs, load code or share sessions are left out. */
const TOP_LEVEL_KEYS: readonly string[] = [
  '$schema',
  'agent',
  'compaction',
  'default_agent',
  'disabled_providers',
  'enabled_providers',
  'instructions',
  'mcp',
  'model',
  'permission',
  'provider',
  'small_model',
  'snapshot',
  'tools',
  'username',
];

/** The runtime brings these along. It would fetch and run any other. */
const SDK_PACKAGES: readonly unknown[] = [
  '@ai-sdk/alibaba',
  '@ai-sdk/amazon-bedrock',
  '@ai-sdk/anthropic',
  '@ai-sdk/azure',
  '@ai-sdk/cerebras',
  '@ai-sdk/cohere',
  '@ai-sdk/deepinfra',
  '@ai-sdk/gateway',
  '@ai-sdk/google',
  '@ai-sdk/google-vertex',
  '@ai-sdk/groq',
  '@ai-sdk/mistral',
  '@ai-sdk/openai',
  '@ai-sdk/openai-compatible',
  '@ai-sdk/perplexity',
  '@ai-sdk/togetherai',
  '@ai-sdk/vercel',
  '@ai-sdk/xai',
];

const HOST_MCP_URL = '{env:VORN_MCP_URL}';
const REGISTRY_NAME = /^VORN_MCP_[0-9A-F]{16}_[A-Z][A-Z0-9_]{0,62}$/;
const MAX_REGISTRY_NAMES = 4;
const ENVIRONMENT_REFERENCE = /\{env:([^}]*)\}/g;
const FILE_REFERENCE = '{file:';

function isHttpUrl(value: unknown): boolean {
  return typeof value === 'string' && /^https?:\/\/[^\s/]/i.test(value) && URL.canParse(value);
}

function textIssue(path: string, text: string, names: readonly string[]): string | null {
  if (text.includes('\0')) return `${path}: NUL`;
  if (text.includes(FILE_REFERENCE)) return `${path}: file substitution`;
  const foreign = [...text.matchAll(ENVIRONMENT_REFERENCE)].find(([, name]) => !names.includes(name!));
  return foreign ? `${path}: env reference ${foreign[1]}` : null;
}

/** Answers the first fault of a tree of values, depth first. */
function treeIssue(root: unknown, names: readonly string[]): string | null {
  let nodes = 0;
  const walk = (value: unknown, path: string, depth: number): string | null => {
    nodes += 1;
    if (nodes > LIMITS.nodes) return 'too many nodes';
    if (depth > LIMITS.depth) return `${path}: too deep`;
    if (value === null || typeof value === 'boolean') return null;
    if (typeof value === 'number') return Number.isFinite(value) ? null : `${path}: number`;
    if (typeof value === 'string') return textIssue(path, value, names);
    if (Array.isArray(value)) {
      for (const [index, item] of value.entries()) {
        const issue = walk(item, `${path}[${index}]`, depth + 1);
        if (issue !== null) return issue;
      }
      return null;
    }
    if (!isPlainRecord(value)) return `${path}: not a plain object`;
    for (const [member, item] of Object.entries(value)) {
      const issue = textIssue(`${path}.key`, member, names) ?? walk(item, `${path}.${member}`, depth + 1);
      if (issue !== null) return issue;
    }
    return null;
  };
  return walk(root, 'config', 0);
}

const sdkIssue = (name: string, npm: unknown): string | null =>
  npm === undefined || SDK_PACKAGES.includes(npm) ? null : `${name}.npm is not an AI SDK package this runtime loads`;

/** A model may name a package of its own, which the runtime prefers to its provider's. */
function modelsIssue(name: string, models: unknown): string | null {
  if (!isPlainRecord(models)) return null;
  for (const [id, model] of Object.entries(models)) {
    const own = isPlainRecord(model) && isPlainRecord(model['provider']) ? model['provider'] : {};
    const issue = sdkIssue(`${name}.models.${id}.provider`, own['npm']);
    if (issue !== null) return issue;
  }
  return null;
}

function providerIssue(providers: unknown): string | null {
  if (providers === undefined) return null;
  if (!isPlainRecord(providers)) return 'config.provider must be an object';
  for (const [id, provider] of Object.entries(providers)) {
    const name = `config.provider.${id}`;
    if (!isPlainRecord(provider)) return `${name} must be an object`;
    const { npm, options, models } = provider;
    const issue = sdkIssue(name, npm) ?? modelsIssue(name, models);
    if (issue !== null) return issue;
    if (options === undefined) continue;
    if (!isPlainRecord(options)) return `${name}.options must be an object`;
    if (options['baseURL'] !== undefined && !isHttpUrl(options['baseURL'])) {
      return `${name}.options.baseURL must be an http(s) URL`;
    }
  }
  return null;
}

function mcpIssue(servers: unknown): string | null {
  if (servers === undefined) return null;
  if (!isPlainRecord(servers)) return 'config.mcp must be an object';
  for (const [id, server] of Object.entries(servers)) {
    if (!isPlainRecord(server) || server['type'] !== 'remote') return `config.mcp.${id} must be a remote server`;
    const { url } = server;
    if (url !== HOST_MCP_URL && !isHttpUrl(url)) return `config.mcp.${id}.url must be an http(s) URL`;
  }
  return null;
}

export function managedOpencodeConfigIssue(config: unknown, registryEnvironment: unknown = []): string | null {
  const isNames =
    Array.isArray(registryEnvironment) &&
    registryEnvironment.length <= MAX_REGISTRY_NAMES &&
    new Set(registryEnvironment).size === registryEnvironment.length &&
    registryEnvironment.every((name) => typeof name === 'string' && REGISTRY_NAME.test(name));
  if (!isNames) return 'registry environment admission';
  if (!isPlainRecord(config)) return 'config must be an object';
  const foreign = Object.keys(config).find((member) => !TOP_LEVEL_KEYS.includes(member));
  if (foreign !== undefined) return `config.${foreign} is not a managed runtime setting`;
  let text: string | undefined;
  try {
    text = JSON.stringify(config);
  } catch {
    // A circle, or a number without a JSON form.
  }
  if (text === undefined) return 'config is not JSON';
  if (utf8Length(text) > LIMITS.bytes) return 'config exceeds its byte ceiling';
  const names = [...MANAGED_AGENT_RUNTIME_SECRET_ENV, ...(registryEnvironment as string[])];
  return treeIssue(config, names) ?? providerIssue(config['provider']) ?? mcpIssue(config['mcp']);
}

/** What the runtime reads. It lists only the providers that are configured, since it knows thousands of models. */
export function managedOpencodeConfigDocument(
  config: Config,
  instructionsPath: string,
  imageInput = false,
): Record<string, unknown> {
  const document = structuredClone(config) as Record<string, unknown>;
  const modalities = { input: imageInput ? ['text', 'image'] : ['text'], output: ['text'] };
  const providers = isPlainRecord(document['provider']) ? document['provider'] : {};
  for (const provider of Object.values(providers)) {
    const models = isPlainRecord(provider) && isPlainRecord(provider['models']) ? provider['models'] : {};
    for (const model of Object.values(models)) if (isPlainRecord(model)) Object.assign(model, { modalities });
  }
  document['instructions'] = [instructionsPath];
  document['enabled_providers'] ??= Object.keys(providers);
  return document;
}

/**
 * The runtime fills variables into the text of the document, and then the files that the text names. So a value, or the
 * lack of one, could complete a reference to a file, or end a string early. Answers what is wrong with the filled text.
 */
export function filledDocumentIssue(
  document: Readonly<Record<string, unknown>>,
  environment: Readonly<Record<string, string | undefined>>,
): string | null {
  const fill = (text: string): string =>
    text.replaceAll(ENVIRONMENT_REFERENCE, (_reference, name: string) => environment[name] ?? '');
  const filled = fill(JSON.stringify(document));
  if (filled.includes(FILE_REFERENCE)) return 'config: file substitution';
  const asMeant = JSON.stringify(document, (_member, value: unknown) => {
    if (typeof value === 'string') return fill(value);
    if (!isPlainRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([member, item]) => [fill(member), item]));
  });
  return filled === asMeant ? null : 'config: a variable holds characters that JSON must escape';
}
