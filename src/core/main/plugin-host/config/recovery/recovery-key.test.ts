/*
 * Runs the recovery key provider on files in temporary folders, with a test vault in place of the
 * system's, and then checks the report made at the start. Every key test goes through keyIn, which
 * builds a new provider for each call, so no provider object is shared between two reads. The last
 * test feeds made-up startup states to the report and collects the codes that it sends.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { transactMachineSecrets } from '../../../settings/secrets/secrets-file.ts';
import { AgentGatewaySourceComposition, NO_GATEWAY_CREDENTIALS } from '../catalog/gateway-source.ts';
import { testVault } from '../publication/testing.ts';
import { PluginConfigRecoveryKeyProvider } from './recovery-key.ts';
import { reportMainPluginConfigStartupRecovery } from './startup-report.ts';

const keyIn = (file: string, vault = testVault) =>
  new PluginConfigRecoveryKeyProvider({ file, vault, transact: transactMachineSecrets }).loadOrCreate();

test('all instances get one key, which lies wrapped beside the other members', async () => {
  const file = path.join(temporaryFolder(), 'keys.json');
  writeFileSync(file, '{"other":"kept"}');
  // Both calls start before either has finished. Whichever transaction comes second must find the
  // first one's key and return it, not draw its own.
  const [first, second] = await Promise.all([keyIn(file), keyIn(file)]);
  expect(first).toMatchObject({ ok: true, key: { length: 32 } });
  expect(second).toEqual(first);
  const stored = readFileSync(file, 'utf8');
  expect(stored).toContain('"other": "kept"');
  if (first.ok) expect(stored).not.toContain(first.key.toString('base64url'));
});

// "vault.v1:" is 9 characters long, so places 12 to 15 lie inside the Base64. The third text
// therefore passes the prefix and Base64 checks and fails only once the vault has to open it.
test.each([
  ['a wrong prefix', (text: string) => `x${text}`],
  ['a cut end', (text: string) => text.slice(0, -1)],
  ['another vault', (text: string) => `${text.slice(0, 12)}AAAA${text.slice(16)}`],
])('a stored key with %s is corrupt and stays as it is', async (_, damage) => {
  const file = path.join(temporaryFolder(), 'keys.json');
  await keyIn(file);
  const members = JSON.parse(readFileSync(file, 'utf8')) as Record<string, string>;
  const damaged = JSON.stringify(Object.fromEntries(Object.entries(members).map(([key, text]) => [key, damage(text)])));
  writeFileSync(file, damaged);
  expect(await keyIn(file)).toEqual({ ok: false, code: 'corrupt' });
  // An equal text shows that the refused key wasn't replaced by a fresh one.
  expect(readFileSync(file, 'utf8')).toBe(damaged);
});

test('without a vault there is no key and no file', async () => {
  const file = path.join(temporaryFolder(), 'keys.json');
  expect(await keyIn(file, { ...testVault, available: () => false })).toEqual({ ok: false, code: 'unavailable' });
  expect(existsSync(file)).toBe(false);
});

const source = { slotId: 'gateway', sourceId: 'machine-gateway', compatibility: 'machine-gateway:v1' };

test('a start reports once whatever is unfinished, and waits for the gateway’s credentials', async () => {
  const codes: string[] = [];
  const report = (startup: object) =>
    reportMainPluginConfigStartupRecovery(
      {
        protectedStorage: 'available',
        agentGateway: null,
        recovery: { blockedAll: false, unresolved: 0 },
        ...startup,
      },
      ({ code }) => codes.push(code),
    );
  const gateway = (current: () => Promise<unknown>) =>
    new AgentGatewaySourceComposition({
      source,
      activeProject: () => null,
      endpoint: () => null,
      credentials: { ...NO_GATEWAY_CREDENTIALS, current },
    });
  await report({});
  await report({ agentGateway: gateway(() => setImmediate()) });
  expect(codes).toEqual([]);
  // Three faults in one start must still give a single code.
  await report({ recovery: { blockedAll: true, unresolved: 3 }, protectedStorage: 'unavailable' });
  await report({
    agentGateway: gateway(async () => {
      // The rejection comes a turn later, so it counts only if the report waits for the gateway to
      // initialize.
      await setImmediate();
      throw new Error('corrupt');
    }),
  });
  expect(codes).toEqual(['plugin_config_recovery_required', 'plugin_config_recovery_required']);
});
