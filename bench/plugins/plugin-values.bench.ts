/*
 * Runs one array of 10,000 text edits through the check, the result encoder and the size
 * measurement of the plugin worker protocol. `structuredClone` of the same array is the peer
 * throughout, so the three ratios can be compared with each other.
 */
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import { encodeBrokerResultMeasured } from '#contracts/plugin-api/workers/result-encoding.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import type { Bench } from '../support/harness.ts';

/** What the checks of the worker protocol add to sending 10,000 edits of an editor to or from a plugin. */
const bench: Bench = async (compare) => {
  const edits = Array.from({ length: 10_000 }, (_, line) => ({
    range: { start: { line, character: 4 }, end: { line, character: 12 } },
    text: `renamed${line}`,
  }));
  if (!isPluginWorkerRpcValue(edits)) throw new Error('The edits may not cross, so their walk would end early');
  // Spread into all three comparisons, so that they share peer and rounds.
  const beside = { peer: { name: 'structuredClone', run: () => void structuredClone(edits) }, rounds: 21 };
  await compare({
    name: 'checking 10,000 edits of a plugin',
    run: () => void isPluginWorkerRpcValue(edits),
    ...beside,
    atMost: { ratio: 1.5 },
  });
  await compare({
    name: 'encoding them as a result',
    run: () => void encodeBrokerResultMeasured(edits),
    ...beside,
    atMost: { ratio: 2 },
  });
  // Has no `atMost`: the ratio is reported, but there is no goal to miss.
  await compare({ name: 'measuring them for a lane', run: () => void measurePluginContainerWire(edits), ...beside });
};
export default bench;
