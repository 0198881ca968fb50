/*
 * Links a plugin to the Markdown rules and the media of its views, and renders its visuals through
 * the host. Most calls look up a facet of the view host and pass their arguments on. Copying or
 * rasterizing a picture also carries a callback that pays for the clipboard, so the media facet
 * decides at which point the slot is spent.
 */
import type { ViewHostFacets } from '../../../../views/host/contract.ts';
import { spendActionSlot, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

function facet<Name extends keyof ViewHostFacets>({ host }: BrokerCall, name: Name): NonNullable<ViewHostFacets[Name]> {
  // A broker without a view host and a view host without this facet end in the same error.
  const joined = host.views?.facets[name];
  if (!joined) throw new Error('view_host_unavailable: this broker has no view owner');
  return joined;
}

const rulesOf = (call: BrokerCall) => facet(call, 'markdown').rules;

function spendClipboard({ host, invocation, effect }: BrokerCall): void {
  // The abort check comes first, so a cancelled call doesn't use up its slot.
  effect?.signal.throwIfAborted();
  spendActionSlot(host, 'clipboard', invocation);
}

/** A plugin's Markdown rules, and the pictures in its views. */
export const viewContent: BrokerHandlers = {
  'markdown.registerTransform': (call, [ruleId]) => rulesOf(call).registerMarkdownTransform(ruleId),
  'markdown.bindPreview': (call, [ruleId]) => rulesOf(call).bindMarkdownPreview(ruleId),
  'markdown.bindTaskToggle': (call, [ruleId]) => rulesOf(call).bindMarkdownTaskToggle(ruleId),
  'markdown.transformResult': (call, answer) => rulesOf(call).answerTransform(...answer),
  'markdown.previewResult': (call, answer) => rulesOf(call).answerPreview(...answer),
  'markdown.stageResource': (call, image) => rulesOf(call).markdownStages.stage(...image),

  'view.loadImage': (call, request) => facet(call, 'media').loadDecodedViewImage(...request),
  async 'visual.render'({ api, principal, effect }, [visualId, operationId, input, options]) {
    const answer = await api.visualRender(principal, { visualId, operationId, input, ...options });
    if (!answer.ok) throw new Error(`${answer.code}: ${answer.detail}`);
    const { resource, mediaType, bytes } = answer;
    // An answer can arrive after the call was aborted. Its resource is already open and the plugin
    // won't receive it, so it is closed before the abort is thrown.
    if (effect?.signal.aborted) await api.closeResource(resource, principal);
    effect?.signal.throwIfAborted();
    // The answer is narrowed to these three members, which leaves the ok flag out.
    return { resource, mediaType, bytes };
  },
  'view.samplePixel': (call, request) => facet(call, 'media').samplePixel(...request),
  'view.rasterize': (call, request) => facet(call, 'media').rasterize(request, () => spendClipboard(call)),
  'view.copyImage': (call, node) => facet(call, 'media').copyImage(...node, () => spendClipboard(call)),
};
