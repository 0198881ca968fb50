/** The rules that a person has chosen for a workspace's documents, as they are stored. */
import { isPluginId } from '../../contracts/identity.ts';
import { hasOnlyKeys, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { unknownMember } from '../closed.ts';
import { isPluginViewContractDigest } from '../ids.ts';
import { PLUGIN_MARKDOWN_BINDING_LIMITS } from './limits.ts';
import { PLUGIN_MARKDOWN_PROVIDER_FIELDS, type PluginMarkdownProvider } from './requirements.ts';
import { isPluginMarkdownLocalName } from './rules.ts';

export const STORED_BINDING_KIND = 'user-choice';
/** The product's own choice. It is never stored. */
export const PREGRANT_BINDING_KIND = 'product-pregrant';

/**
 * A member outside this list gets its binding refused, so a field added to the interface must be
 * added here too.
 */
const BINDING_FIELDS = ['requirementId', 'provider', 'ruleId', 'contractDigest', 'kind', 'owner'];

export interface PluginMarkdownStoredBinding {
  readonly requirementId: string;
  readonly provider: PluginMarkdownProvider;
  readonly ruleId: string;
  /** The rule's digest at the moment of the choice. */
  readonly contractDigest: string;
  readonly kind: typeof STORED_BINDING_KIND;
  /** The plugin whose view asked. Without it the choice holds for the workspace's own documents. */
  readonly owner?: string;
}

/**
 * Returns the first fault found, or null for a sound list; an empty list is sound. The length is
 * tested first, so no entry of a list that is too long is looked at.
 */
export function pluginMarkdownWorkspaceBindingsIssue(
  value: unknown,
  limits: { readonly perWorkspace: number } = PLUGIN_MARKDOWN_BINDING_LIMITS,
): string | null {
  if (!Array.isArray(value)) return 'markdown bindings must be a list';
  if (value.length > limits.perWorkspace) return `a workspace may bind ${limits.perWorkspace} markdown rules`;
  const keys = new Set<string>();
  for (const binding of value) {
    const issue = bindingIssue(binding);
    if (issue) return issue;
    // The cast holds because bindingIssue has just passed this entry.
    const { owner, provider, ruleId } = binding as PluginMarkdownStoredBinding;
    // Publisher, requirement and digest stay out of the key: for the rule tex, acme/math and
    // other/math both give math#tex and clash. An owner opens a space of its own, as in
    // viewer:math#tex.
    const key = `${owner === undefined ? '' : `${owner}:`}${provider.id}#${ruleId}`;
    if (keys.has(key)) return `${key} is bound twice`;
    keys.add(key);
  }
  return null;
}

/**
 * One bad entry fails the whole list, here under the default limit.
 */
export function isPluginMarkdownWorkspaceBindings(value: unknown): value is readonly PluginMarkdownStoredBinding[] {
  return pluginMarkdownWorkspaceBindingsIssue(value) === null;
}

/**
 * Goes from shape to content: a value is known to be a record before its members are read, and a
 * binding with several faults reports the earliest one.
 */
function bindingIssue(binding: unknown): string | null {
  if (!isRecord(binding)) return 'every markdown binding must be an object';
  const stranger = unknownMember(binding, BINDING_FIELDS);
  if (stranger !== undefined) return `a markdown binding has no field ${stranger}`;
  const { requirementId, provider, ruleId, contractDigest, kind, owner } = binding;
  if (!isPluginMarkdownLocalName(requirementId) || !isPluginMarkdownLocalName(ruleId)) {
    return 'a markdown binding names a rule';
  }
  if (!isRecord(provider) || !hasOnlyKeys(provider, PLUGIN_MARKDOWN_PROVIDER_FIELDS)) {
    return 'a markdown binding names a provider as { publisher, id }';
  }
  if (!isPluginId(provider['publisher']) || !isPluginId(provider['id'])) {
    return 'a markdown binding provider is a package name';
  }
  if (!isPluginViewContractDigest(contractDigest)) return 'a markdown binding carries the digest it was chosen at';
  // Turns away the product's own kind, so a pregrant can't pass as a saved choice.
  if (kind !== STORED_BINDING_KIND) return `a stored markdown binding is ${STORED_BINDING_KIND}`;
  return owner === undefined || isPluginId(owner) ? null : 'a markdown binding owner is a package name';
}
