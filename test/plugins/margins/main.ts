/** Draws a "margin" fence as a callout with a formula, a task, two pictures and a link that has a hover preview. */
import { plugin } from '../client.ts';

const text = (value: string) => ({ type: 'text', value });
const paragraph = (...children: object[]) => ({ type: 'paragraph', children });

/**
 * One constant tree serves every fence, whatever the fence contains. Its taskKey and previewKey
 * are what the toggle and preview handlers get back.
 */
const margin = {
  type: 'callout',
  kind: 'note',
  title: 'In the margin',
  children: [
    { type: 'math', value: 'a^2 + b^2', display: true },
    { type: 'list', children: [{ type: 'taskItem', taskKey: 'sails', children: [text('Mend the sails')] }] },
    paragraph(
      { type: 'image', source: 'chart.png', alt: 'Chart' },
      { type: 'image', source: 'linked.png', alt: 'Linked' },
    ),
    paragraph({ type: 'link', href: '#notes', previewKey: 'harbour', children: [text('The harbour')] }),
  ],
};

export const activate = plugin(async ({ on, call }) => {
  // Toggles write this set and previews read it. With the sails ticked, the preview says "About
  // the harbour. Done: sails".
  const done = new Set<string>();
  // Each patch keeps the fields of its region and adds the node. The answer repeats requestId and
  // batchIndex, which tie it to the request.
  on('markdown-transform', ({ requestId, batchIndex, regions }) => {
    const patches = regions.map((region: object) => ({ ...region, node: margin }));
    return call('markdown.transformResult', requestId, batchIndex, patches);
  });
  on('markdown-task-toggle', ({ taskKey, checked }) => (checked ? done.add(taskKey) : done.delete(taskKey)));
  on('markdown-preview', ({ requestId, previewKey }) =>
    call('markdown.previewResult', requestId, paragraph(text(`About the ${previewKey}. Done: ${[...done].join()}`))),
  );
  // The bindings come after the handlers, so that no event can arrive before there is something to
  // answer it.
  for (const method of ['bindPreview', 'bindTaskToggle', 'registerTransform'])
    await call(`markdown.${method}`, 'margin');
});
