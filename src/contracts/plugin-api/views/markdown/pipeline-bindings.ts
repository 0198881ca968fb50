/** The bindings that hold for a document: a person's saved choices, and the product's. Malformed ones are skipped. */
import { asText } from '../../contracts/own.ts';
import { isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import {
  isPluginMarkdownWorkspaceBindings,
  PREGRANT_BINDING_KIND,
  STORED_BINDING_KIND,
  type PluginMarkdownStoredBinding,
} from './bindings.ts';
import { listed } from './refusal.ts';
import type { PluginMarkdownRequirement } from './requirements.ts';
import { isPluginMarkdownLocalName } from './rules.ts';

export type PluginMarkdownBinding = Omit<PluginMarkdownStoredBinding, 'kind'> & { readonly kind: string };

interface BoundRule {
  readonly id: string;
  readonly pluginId: string;
  readonly provider?: { readonly publisher?: string | null; readonly id: string };
  readonly contractDigest?: string;
}

/** What to save when a person enables a rule for the workspace, or, with `answering`, for one plugin's views. */
export function pluginMarkdownWorkspaceBinding(
  rule: BoundRule,
  answering?: { readonly requirementId?: string | undefined; readonly owner?: string | undefined },
): Pick<PluginMarkdownStoredBinding, keyof PluginMarkdownStoredBinding> {
  const id = rule.provider?.id ?? rule.pluginId;
  return Object.freeze({
    requirementId: answering?.requirementId ?? rule.id,
    provider: Object.freeze({ publisher: rule.provider?.publisher ?? id, id }),
    ruleId: asText(rule.id),
    contractDigest: asText(rule.contractDigest ?? ''),
    kind: STORED_BINDING_KIND,
    ...(typeof answering?.owner === 'string' && { owner: answering.owner }),
  });
}

/** The entries of the product's catalogue, if it is signed. */
export function pluginMarkdownProductPregrants(catalogue: unknown): readonly PluginMarkdownBinding[] {
  const { signed, entries } = membersOf(catalogue);
  const pregrants = (signed === true ? listed(entries) : []).filter(isRecord).flatMap((entry) => {
    const asStored: unknown = [{ ...entry, kind: STORED_BINDING_KIND }];
    if ('owner' in entry || !isPluginMarkdownWorkspaceBindings(asStored)) return [];
    return asStored.map((binding) =>
      Object.freeze({ ...binding, provider: Object.freeze({ ...binding.provider }), kind: PREGRANT_BINDING_KIND }),
    );
  });
  return Object.freeze(pregrants);
}

/** A saved choice replaces the product's for the same rule. */
export function pluginMarkdownWorkspaceBindings(saved: unknown, pregrants: unknown): readonly PluginMarkdownBinding[] {
  const own = listed(saved).filter(isOwnerless);
  const named = new Set(own.map(keyOf));
  const granted = listed(pregrants).filter((pregrant) => !named.has(keyOf(pregrant)));
  return Object.freeze([...own, ...granted] as PluginMarkdownBinding[]);
}

/** A choice made for the workspace or for another plugin answers nothing in this one's views. */
export function pluginMarkdownOwnerBindings(saved: unknown, ownerPluginId: unknown): readonly PluginMarkdownBinding[] {
  if (typeof ownerPluginId !== 'string') return Object.freeze([]);
  const own = listed(saved).filter((binding) => membersOf(binding)['owner'] === ownerPluginId);
  return Object.freeze(own as PluginMarkdownBinding[]);
}

/** Each workspace binding stands for an optional requirement: a bound rule that can't run is marked, no more. */
export function pluginMarkdownWorkspaceRequirements(bindings: unknown): readonly PluginMarkdownRequirement[] {
  const rows = listed(bindings)
    .filter(isOwnerless)
    .flatMap((binding) => {
      const { requirementId: id, provider, ruleId, contractDigest } = membersOf(binding);
      if (!isRecord(provider) || !isPluginMarkdownLocalName(id) || !isPluginMarkdownLocalName(ruleId)) return [];
      return Object.freeze({
        id,
        provider: Object.freeze({ publisher: asText(provider['publisher']), id: asText(provider['id']) }),
        ruleId,
        contractDigest: asText(contractDigest ?? ''),
        optional: true,
        selection: 'single',
        when: Object.freeze({ origin: Object.freeze(['workspace', 'transcluded']) }),
      });
    });
  return Object.freeze(rows);
}

function isOwnerless(binding: unknown): boolean {
  return isRecord(binding) && binding['owner'] === undefined;
}

function keyOf(binding: unknown): string {
  const { provider, ruleId } = membersOf(binding);
  return `${asText(membersOf(provider)['id'])}#${asText(ruleId)}`;
}
