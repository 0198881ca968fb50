/*
 * Tests how a plugin's Markdown rules, fences, document renderers and view drawings pass between
 * the worker and the window. `start` joins a `ViewMarkdown` facet to a test host, with window
 * ports that record what they are given. `send` plays the worker's side, `messages` reads what was
 * posted to it, and `violations` collects refusals. Timeouts are driven by advancing a test clock.
 */
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { expect, test, vi } from 'vitest';
import { documentRenderers, fences } from '../../../workbench/editor/preview/registries.ts';
import { previewProviders, taskToggles, transforms } from '../../../workbench/editor/preview/rules/registry.ts';
import { readMarkdownSourceRange } from '../../api/documents/document-refs.ts';
import { child, createTestViewHost } from '../host/testing.ts';
import { projectFenceSvg } from './diagram-snapshot.ts';
import { ViewMarkdown } from './view-markdown.ts';

/**
 * `quiet` lacks `hoverPreview` on purpose: the first test expects a violation when a preview is
 * bound to it.
 */
const RULES = [
  { id: 'shout', triggers: ['!!'], hoverPreview: 'provider' },
  { id: 'quiet', triggers: ['??'] },
];

/**
 * The default manifest declares rules alone, so a test that registers fences or documents passes
 * its own.
 */
function start(markdown: object = { rules: RULES }) {
  const clock = createTestClock();
  const sample = createTestViewHost({ clock, contributes: { markdown } });
  const opened: string[] = [];
  const drawn: HTMLElement[] = [];
  const released: HTMLElement[] = [];
  const facet = new ViewMarkdown(sample.host, {
    rerenderPreviews() {},
    ownerViews: async () => ({
      bindOwnerViewMarkdownRequirements() {},
      drawOwnerViewMarkdown(element, markup, owner) {
        drawn.push(element);
        element.innerHTML = markup;
        // The fake calls the owner's hook as a real drawing does, so the work that follows a draw
        // runs on its element too.
        owner.afterDraw(element);
      },
      releaseOwnerViewMarkdown: (element) => void released.push(element),
    }),
    openExternal: (url) => opened.push(url),
    projectFenceSvg: async () => ({ imageUrl: 'blob:projected', release() {} }),
  });
  // Without this the host would find no handler for messages such as `fence-result` and report
  // them as violations.
  sample.host.join('markdown', facet);
  return { ...sample, clock, opened, drawn, released, rules: facet.rules, renderers: facet.renderers };
}

test('only what the manifest declares is registered, and it ends with the plugin', async () => {
  const { host, send, rules, violations } = start({ rules: RULES, fences: ['chart'] });
  send({ type: 'document-register' });
  send({ type: 'fence-register', languages: ['Chart', 'js'] });
  // The repeated `shout` leaves one entry and no violation, while `other` is undeclared and
  // refused.
  for (const ruleId of ['shout', 'shout', 'other']) rules.registerMarkdownTransform(ruleId);
  for (const ruleId of ['shout', 'quiet']) rules.bindMarkdownPreview(ruleId);
  const registered = () => [fences, transforms, previewProviders].flatMap((table) => [...table.keys()]);
  // `Chart` is registered in lower case. `sample/shout` appears twice because the transforms and
  // the preview providers each hold it.
  expect([documentRenderers, registered()]).toEqual([[], ['chart', 'sample/shout', 'sample/shout']]);
  expect(violations).toEqual([
    'a document renderer is not declared in contributes.markdown.documents',
    'fence language "js" is not declared in contributes.markdown.fences',
    'markdown rule "other" is not declared in contributes.markdown.rules',
    'markdown rule "quiet" declares no hoverPreview provider',
  ]);
  // The registries belong to their modules, not to the host, so leftovers would reach the tests
  // that follow.
  await host.dispose();
  expect(registered()).toEqual([]);
});

test('a rule reads only its regions, two batches at a time, and only until it has answered', async () => {
  const { rules, refs, messages } = start();
  const size = 300 * 1024;
  // With a size of 307,200 the regions are 0 to 307,200, 307,201 to 614,401 and 614,402 to
  // 921,602. One character between neighbours belongs to no region.
  const regions = [0, 1, 2].map((index) => ({ from: index * (size + 1), to: index * (size + 1) + size }));
  const patches = rules.runTransform('shout', '/a.md', 'x'.repeat(3 * size + 3), regions);
  const asked = () => messages('markdown-transform');
  // The third batch is held back until one of the first two has been answered.
  expect(asked().map(({ batchIndex }) => batchIndex)).toEqual([0, 1]);
  const { source, requestId } = asked()[0]!;
  expect(readMarkdownSourceRange(refs, source, 0, 2)).toBe('xx');
  // Reads 307,199 to 307,202. Both ends lie in granted regions, but the character at 307,200 lies
  // in the gap, so the whole read is refused.
  expect(() => readMarkdownSourceRange(refs, source, size - 1, size + 2)).toThrow('resource_range_not_granted');
  // Staged while the request is open. `AAAA` decodes to three bytes, the size checked below.
  const image = rules.markdownStages.stage(requestId, 'image/png', 'AAAA');
  rules.answerTransform(requestId, 1, ['b']);
  await vi.waitFor(() => expect(asked()).toHaveLength(3));
  // Answers arrive as 1, 2, 0, yet the patches come back in batch order.
  rules.answerTransform(requestId, 2, ['c']);
  rules.answerTransform(requestId, 0, ['a']);
  expect(await patches).toEqual(['a', 'b', 'c']);
  expect(rules.markdownStages.source.read(image)?.size).toBe(3);
  // Once the rule has answered, nothing more can be staged, though the image staged earlier stays
  // readable. The source ref is gone as well.
  expect(() => rules.markdownStages.stage(requestId, 'image/png', 'AAAA')).toThrow('markdown_staging_closed');
  expect(refs.count('ResourceRef')).toBe(0);
});

test('a rule that is silent or out of time publishes nothing', async () => {
  const { rules, clock, violations, messages } = start();
  const regions = [{ from: 0, to: 2 }];
  // With no time left the rule is not even asked, so no message is posted.
  expect(await rules.runTransform('shout', '', '!!', regions, 0)).toBeNull();
  expect(messages('markdown-transform')).toEqual([]);
  const silent = rules.runTransform('shout', '', '!!', regions, 500);
  await clock.advance(500);
  expect(await silent).toBeNull();
  // Both runs give null, and the text of the violation tells a spent budget from a silent batch.
  expect(violations).toEqual([
    'markdown rule "shout": markdown_batch_failed (batch 0: the group ran out of time)',
    'markdown rule "shout": markdown_batch_failed (batch 0: the batch did not answer)',
  ]);
});

test('previews are answered; a ticked task and a click in a document are gestures', async () => {
  const { rules, send, messages, actions } = start({ rules: RULES, documents: true });
  const anchor = { from: 1, to: 2, secret: 'more' };
  const tree = rules.runPreview('shout', 'key', anchor, 3);
  // The anchor is reduced to its range, so the extra `secret` field does not reach the plugin.
  expect(messages('markdown-preview')[0]!.anchor).toEqual({ from: 1, to: 2 });
  rules.answerPreview('preview:1', { type: 'break' });
  // Answering a preview does not count as a gesture, unlike the task toggle below, after which
  // `acting` is true.
  expect([await tree, actions.acting()]).toEqual([{ type: 'break' }, false]);
  rules.bindMarkdownTaskToggle('quiet');
  taskToggles.get('sample/quiet')!('task', true, 4);
  expect([messages('markdown-task-toggle').length, actions.acting()]).toEqual([1, true]);
  send({ type: 'document-register' });
  const markup = documentRenderers[0]!.render('/a.md', '# a');
  send({ type: 'document-result', requestId: 'document:1', error: 'no' });
  // An error from the plugin's renderer becomes null rather than a rejection.
  expect(await markup).toBeNull();
  documentRenderers[0]!.action('open', { 'plugin-action': 'open' });
  expect(messages('document-action')).toMatchObject([{ action: 'open' }]);
});

// The second drawing has the shape of a resource ref and goes through the fake `projectFenceSvg`.
// The third names an image URL of its own and is taken as no drawing.
test.each([
  [{ drawing: '<svg/>' }, '<svg/>'],
  [{ drawing: { handle: 'h'.repeat(43), revision: 'r'.repeat(43) } }, 'blob:projected'],
  [{ drawing: { imageUrl: 'https://example.test/track' } }, 'the plugin answered no drawing'],
  [{ error: 'bad chart' }, 'bad chart'],
  [null, 'the plugin did not answer in time'],
])('a fence answered with %j', async (answer, shown) => {
  const { renderers, send, clock } = start();
  // Text, image URL and error message are brought down to one string, so every case is compared
  // alike.
  const drawing = renderers.renderFence('chart', 'a').then(
    (drawn) => (typeof drawn === 'string' ? drawn : drawn.imageUrl),
    (error: Error) => error.message,
  );
  // The null case sends nothing and lets the clock run instead, so the timeout ends the drawing.
  if (answer) send({ type: 'fence-result', requestId: 'fence:1', ...answer });
  else await clock.advance(60_000);
  expect(await drawing).toBe(shown);
});

test('a diagram snapshot is cleaned, and closed also when it is refused', async () => {
  const closeResource = vi.fn<() => Promise<void>>(async () => undefined);
  const project = (base64: string) =>
    projectFenceSvg({ readResourceBase64: async () => base64, closeResource }, { handle: 'h', revision: 'r' });
  const image = await project(btoa('<svg xmlns="http://www.w3.org/2000/svg"><script>x</script><g/></svg>'));
  expect(await (await fetch(image.imageUrl)).text()).toBe('<svg xmlns="http://www.w3.org/2000/svg"><g/></svg>');
  image.release();
  // Three padding characters fail the pattern, which allows two at most. The second close call
  // shows that the refused resource was closed too.
  await expect(project('A===')).rejects.toThrow('the diagram snapshot is too large or invalid');
  expect(closeResource).toHaveBeenCalledTimes(2);
});

test('a view draws under declared requirements, with safe links; what replaces a drawing releases it', async () => {
  const { mount, drawn, released, opened, violations } = start();
  const text = '<a href="https://example.test/">web</a> <a href="mailto:a@b.c">mail</a>';
  const { root, apply } = await mount(...child(1, 'div'), ...child(2, 'div'), { op: 'markdown', id: 1, text });
  await vi.waitFor(() => expect(root.textContent).toBe('web mail'));
  for (const link of root.querySelectorAll('a')) link.click();
  // Both links were clicked, but just the web address is passed on to be opened; the mail link is
  // not.
  expect(opened).toEqual(['https://example.test/']);
  await apply({ op: 'markdown', id: 2, text: 'second' });
  // Plain text in place of a drawing must release it. Element 1 is untouched, so its drawing is
  // not in the list yet.
  await apply({ op: 'set-text', id: 2, text: 'plain' });
  expect([root.lastElementChild!.innerHTML, released]).toEqual(['plain', [drawn[1]]]);
  await apply({ op: 'markdown', id: 1, text, requirements: ['toc'] });
  expect(violations.join()).toContain('markdown requirement "toc" is not declared');
  // The refused drawing still ends the one before it: element 1 is released although nothing new
  // was drawn there.
  expect(released).toEqual([drawn[1], drawn[0]]);
});
