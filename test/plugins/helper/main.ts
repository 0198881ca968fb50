/** Offers agents an action, and the tool that it needs. */
import { plugin } from '../client.ts';

export const activate = plugin(({ init, agentContribution }) => {
  agentContribution('look', () => ({ content: [{ type: 'text', text: `${init.plugin.id} has looked` }] }));
});
