/*
 * Drives the real application through its page to check admission and permissions end to end. The
 * helpers call the host API inside the page, and the one test lets two instances share a home and
 * a folder, decides in each, reads the effect in the other, and then restarts.
 */
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { type Application, startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';

/**
 * The extra fields are spread last, so they replace defaults of the same name whole and don't
 * merge with them.
 */
function packageFolder(id: string, more: object): string {
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const manifest = { id, name: id, version: '1.0.0', api: 3, main: 'main.js', activationEvents: ['onCommand:run'] };
  const files = {
    'plugin.json': JSON.stringify({ ...manifest, contributes, ...more }),
    'main.js': 'export function activate() {}',
  };
  return makeFolder(files);
}

/** Lists the plugins as a window does that takes part in every drain. */
function listRuntimes({ page }: Application) {
  return page.evaluate(async () => {
    const { vorn } = globalThis as unknown as { vorn: HostApi };
    // Subscribed before the list is asked for, so that a drain that begins meanwhile gets its
    // acknowledgement.
    vorn.onPluginsQuiesce(({ opId, phase }) => void vorn.pluginsQuiesceAck(opId, phase, {}));
    const entries = await vorn.pluginsRuntimeList();
    // The principal is reduced to whether there is one, which keeps its value out of the
    // expectation.
    return entries.map(({ id, attestation, principal, error }) => [id, attestation, Boolean(principal), error ?? null]);
  });
}

function decide({ page }: Application, capability: string, decision: 'grant' | 'deny') {
  // The function runs in the page and can't see this scope, so both values are passed in as an
  // argument.
  return page.evaluate(
    async ([capability, decision]) => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      // The digest and generation are read right before the decision, so it refers to the package
      // and journal as they stand.
      const { packageDigest, generation } = (await vorn.pluginsPermissions('notes'))!;
      return vorn.pluginsPermissionDecide('notes', capability, decision, packageDigest, generation);
    },
    [capability, decision] as const,
  );
}

function permitted({ page }: Application) {
  return page.evaluate(async () => {
    const facts = await (globalThis as unknown as { vorn: HostApi }).vorn.pluginsPermissions('notes');
    return facts!.rows.filter((row) => row.permitted).map((row) => row.capability);
  });
}

test('a shipped and an installed plugin are admitted, and what two instances decide holds in both and after a restart', async () => {
  const [home, folder] = [makeFolder({}), makeFolder({})];
  const notes = packageFolder('notes', { capabilities: ['http'], optionalCapabilities: ['secrets'] });
  {
    const builtinPackages = [packageFolder('shipped', {})];
    await using first = await startApplication({ home, folder, builtinPackages, installedPackages: [notes] });
    await first.page.evaluate(() => (globalThis as unknown as { vorn: HostApi }).vorn.pluginsSetEnabled('notes', true));
    expect(await listRuntimes(first)).toEqual([
      ['shipped', 'verified', true, null],
      ['notes', 'unattested', true, null],
    ]);
    // Gets no packages of its own, so what it knows of notes comes from the shared home and
    // folder.
    await using second = await startApplication({ home, folder });
    await listRuntimes(second);
    // The required capability is permitted without a decision, the optional one is not.
    expect(await permitted(second)).toEqual(['http']);

    expect(await decide(first, 'http', 'deny')).toBe('saved');
    // The other instance learns of the decision with a delay, hence the polling.
    await expect.poll(() => permitted(second), { timeout: 20_000 }).toEqual([]);
    // Not awaited yet: it settles after the dialog is answered, so waiting here would hang the
    // test.
    const grant = decide(second, 'secrets', 'grant');
    await second.takePicture('plugin-grant', await second.dialog());
    await second.answer('Allow');
    expect(await grant).toBe('saved');
    await expect.poll(() => permitted(first), { timeout: 20_000 }).toEqual(['secrets']);
  }
  // The block above has ended, which disposed both instances, so the grant can't come from one
  // still running.
  await using restarted = await startApplication({ home, folder });
  expect(await permitted(restarted)).toEqual(['secrets']);
}, 240_000);
