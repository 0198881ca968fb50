/** Draws "flag" fences in the colour that they name, and has a rule that shouts "loud" ones. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ on, send, call }) => {
  on('fence-render', ({ source }) => ({
    drawing:
      '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><style>h1 { display: none }</style>' +
      `<rect width="90" height="60" fill="${source.trim()}"/></svg>`,
  }));
  on('markdown-transform', async ({ requestId, batchIndex, source, regions }) => {
    const patches = [];
    for (const { from, to } of regions) {
      const fence = await call<string>('resource.readRange', source, from, to);
      const value = fence.split('\n')[1]!.toUpperCase();
      patches.push({ from, to, node: { type: 'strong', children: [{ type: 'text', value }] } });
    }
    await call('markdown.transformResult', requestId, batchIndex, patches);
  });
  send({ type: 'fence-register', languages: ['flag'] });
  await call('markdown.registerTransform', 'loud');
});
