/*
 * Checks the capture of activation facts and the prewarm that follows it, against ports made of
 * plain objects. The capture helper returns the preparation with its mocks and a mutable install
 * generation, which a test raises to make the captured facts stale.
 */
import { expect, test, vi } from 'vitest';
import { isPluginActivationFacts } from '#core/shared/plugin-api/activation/facts.ts';
import { capturePluginActivationPreparation, type PluginPrewarmContainers } from './activation-preparation.ts';

function capture(windowId = 1) {
  const installed = { generation: 3 };
  // Refuses by default, so a test that gets as far as the containers also sees how a refusal is
  // handled.
  const prewarm = vi.fn<PluginPrewarmContainers['prewarm']>(async () => ({ ok: false, error: 'no room' }));
  const reportFailure = vi.fn();
  const preparation = capturePluginActivationPreparation(
    { id: windowId, knownProcessId: 9, destroyed: false },
    {
      plugins: {
        installGeneration: () => installed.generation,
        captureContainerRuntime: (id) => {
          // Just the id 'installed' stands for a plugin that isn't a product; it gets its own
          // containment and must be passed over.
          const product = id !== 'installed';
          return { product, containment: product ? 'product' : 'dedicated', packageKey: id, isCurrent: () => true };
        },
      },
      projectBinding: () => 'project',
      captureProject: () => ({ assertCurrent() {}, run: (effect) => effect() }),
      resolvePrincipal: (_window, principal) => principal,
      containers: () => ({ prewarm }),
      reportFailure,
    },
  );
  return { preparation, installed, prewarm, reportFailure };
}

/**
 * The principal equals the id, and resolvePrincipal echoes it, so an entry is eligible unless the
 * changes say otherwise.
 */
const entry = (id: string, changes = {}) => ({ id, enabled: true, principal: id, ...changes });

test("the facts are valid, and each window's own", () => {
  const { facts } = capture().preparation;
  expect(isPluginActivationFacts(facts)).toBe(true);
  expect(facts.context).not.toBe(capture(2).preparation.facts.context);
});

test('only the first eligible entry is prewarmed, and a refusal is only reported', async () => {
  const { preparation, prewarm, reportFailure } = capture();
  // One entry for each ground of exclusion: disabled, a principal that resolves to another id, and
  // a containment other than 'product'.
  const unfit = [entry('off', { enabled: false }), entry('foreign', { principal: 'other' }), entry('installed')];
  await preparation.prewarm([...unfit, entry('first'), entry('second')]);
  expect(prewarm.mock.calls.map(([{ packageKey }]) => packageKey)).toEqual(['first']);
  expect(reportFailure.mock.calls).toEqual([[new Error('no room')]]);
});

test('an installation during a prewarm fences it', async () => {
  const { preparation, prewarm, installed } = capture();
  const prewarming = preparation.prewarm([entry('first')]);
  // The prewarm is suspended at its first await, with generation 3 captured. Raising it to 4 makes
  // the check after the answer throw, before the refusal is reported.
  installed.generation++;
  await expect(prewarming).rejects.toThrow('plugin_activation_facts_fenced');
  expect(prewarm.mock.calls[0]![0].isCurrent()).toBe(false);
});
