/** A rule that a running plugin has switched on, and the digest that names what it is asked about. */
import { sha256Hex } from '../../../shared/json/sha256.ts';
import { isPluginId } from '../../contracts/identity.ts';
import { asText } from '../../contracts/own.ts';
import type { PluginMarkdownDeclaredRule } from '../../packages/contributions/markdown.ts';
import { membersOf } from '../../workers/argument-primitives/primitives.ts';
import { listed } from './refusal.ts';
import { PLUGIN_MARKDOWN_FOREIGN_GRANTS, type PluginMarkdownGrant } from './requirement-admission.ts';
import type { PluginMarkdownProvider } from './requirements.ts';

export interface PluginMarkdownRegisteredRule extends Required<PluginMarkdownDeclaredRule> {
  readonly provider: PluginMarkdownProvider;
  readonly contractDigest: string;
  /** What its plugin is served. */
  readonly grants: readonly PluginMarkdownGrant[];
}

/** A choice made at one digest stops holding when the provider widens the rule. Stored: the text must never change. */
export function pluginMarkdownRuleContractDigest(rule: unknown): string {
  const { id, phase, priority, fences, triggers, spans, hoverPreview } = membersOf(rule);
  const sorted = (list: unknown) => Array.from(listed(list), asText).sort();
  const canonical = [
    'vorn.markdown-rule/1',
    asText(id ?? ''),
    asText(phase ?? 'transform'),
    Number.isInteger(priority) ? priority : 0,
    sorted(fences),
    sorted(triggers),
    ...(listed(spans).length > 0 ? [['spans', ...sorted(spans)]] : []),
    ...(hoverPreview === 'provider' ? ['hover:provider'] : []),
  ];
  return `sha256:${sha256Hex(JSON.stringify(canonical))}`;
}

/** Requirements and bindings name a publisher like a package, so a plugin without such a name is its own publisher. */
export function pluginMarkdownProviderCoordinate(manifest: unknown): PluginMarkdownProvider {
  const { publisher, id: declared } = membersOf(manifest);
  const id = asText(declared ?? '');
  return Object.freeze({ publisher: isPluginId(publisher) ? publisher : id, id });
}

export function pluginMarkdownRegisteredRule(
  rule: Partial<PluginMarkdownDeclaredRule>,
  manifest: unknown,
  grants: readonly string[] = [],
): PluginMarkdownRegisteredRule {
  return Object.freeze({
    id: asText(rule.id),
    pluginId: asText(rule.pluginId),
    phase: rule.phase ?? 'transform',
    priority: rule.priority ?? 0,
    fences: [...listed(rule.fences)],
    triggers: [...listed(rule.triggers)],
    spans: [...listed(rule.spans)],
    hoverPreview: rule.hoverPreview === 'provider' ? 'provider' : 'none',
    provider: pluginMarkdownProviderCoordinate(manifest),
    contractDigest: pluginMarkdownRuleContractDigest(rule),
    grants: Object.freeze(PLUGIN_MARKDOWN_FOREIGN_GRANTS.filter((grant) => listed(grants).includes(grant))),
  });
}
