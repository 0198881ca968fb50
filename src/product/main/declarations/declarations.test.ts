/*
 * Ships small packages into a temporary build, signs and verifies them, and checks what the plugin
 * host is composed of and which files may be read. Most tests go through ship, which writes the
 * deployment, and compose, which reads it back as the application does at its start. The later
 * ones alter files on disk after that and expect the fence or the artifact reader to refuse.
 * Within those tests the order of steps matters, because each change is undone or built upon by
 * the next.
 */
import {
  linkSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MANAGED_OPENCODE_NATIVE_PROFILE_ID } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { HOST_SERVICE_CONTRACTS } from '#contracts/plugin-api/services/host-contracts.ts';
import { authorityPin } from '#contracts/shared/product/policy.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { descriptorRow, identitiesOf } from '#core/main/plugin-host/config/catalog/testing.ts';
import {
  BUILTIN_PLUGINS_FOLDER,
  PACKAGE_INVENTORY_FILE,
  SIGNING_POLICY_FILE,
} from '#core/main/plugin-host/packages/admission/builtins/deployment.ts';
import type { PackageSigningPolicy } from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { verifyBuiltinPackageInventory } from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { pluginPackageDigestFromDirectory } from '#core/main/plugin-host/packages/admission/cache/content/directory-inventory.ts';
import { writePackage } from '#core/main/plugin-host/packages/admission/testing.ts';
import { createSampleProduct, USAGE_DESCRIPTOR } from '#core/main/plugin-host/services/testing.ts';
import { writeBuiltinDeployment } from './builtin-deployment.ts';
import { withProductDeclarationDeployment } from './deploy.ts';
import { artifact, deploymentFence, ownedRead } from './owned-artifacts.ts';

const TASK_VIEW = { id: 'view', kind: 'agent.task-view@1', title: 'Tasks', config: {} };

/**
 * The policy, inventory and signature are read back from disk and verified, so that the tests work
 * with what was really written. Verification reports a failure as an object with a code, which
 * becomes an exception here: a broken fixture then fails at once and not in some later assertion.
 */
function ship(...packages: string[]) {
  // The real path is needed because ownedRead refuses a file whose resolved path differs from the
  // one it built. A temporary folder behind a link would make every read fail.
  const built = join(realpathSync(temporaryFolder()), 'dist');
  writeBuiltinDeployment(built, packages);
  const root = join(built, BUILTIN_PLUGINS_FOLDER);
  const policy = JSON.parse(readFileSync(join(built, SIGNING_POLICY_FILE), 'utf8')) as PackageSigningPolicy;
  const text = readFileSync(join(root, PACKAGE_INVENTORY_FILE), 'utf8');
  const signature = readFileSync(join(root, 'package-inventory.signature.json'), 'utf8');
  const inventory = verifyBuiltinPackageInventory(text, signature, policy);
  if ('code' in inventory) throw new Error(inventory.code);
  return { built, root, policy, inventory };
}

/**
 * With an empty plugin host to start from, whatever the result holds was added by the composition.
 * The switches stand in for the process arguments, so those of the test runner have no effect.
 */
const compose = (built: string, ...switches: string[]) =>
  withProductDeclarationDeployment({ pluginHost: {} }, built, switches).pluginHost!;

/**
 * The sample descriptor is given this package's id as its provider, so the same content can be
 * shipped under several names. Shipping it twice is how a test produces two claims to the usage
 * part.
 */
const withDescriptor = (id: string) =>
  writePackage(
    id,
    {
      hostCodecs: [{ id: 'codec', entry: 'codec.js', operations: ['ready', 'usage'] }],
      hostDescriptors: [{ id: 'tool', entry: 'tool.json', schema: 'native-usage@1', codecId: 'codec' }],
    },
    {
      'codec.js': '',
      'tool.json': JSON.stringify({ ...USAGE_DESCRIPTOR, provider: { pluginId: id, descriptorId: 'tool' } }),
    },
  );

test('the composition holds what one shipped package claims, and nothing that two do', () => {
  const capabilities = ['agent-orchestration'];
  const agents = writePackage('agents', { capabilities, contributes: { agentContributions: [TASK_VIEW] } });
  const { built } = ship(agents, withDescriptor('usage'));
  const composition = compose(built);
  expect(composition).toMatchObject({
    ideActionProviders: ['agents'],
    nativeUsage: { provider: { pluginId: 'usage', descriptorId: 'tool' }, identities: [{ coordinate: 'sample.tool' }] },
  });
  // The record has a single plan, under the catalogue generation; taking its value spares the test
  // from knowing that key.
  const [plan] = Object.values(composition.serviceCataloguePlans!);
  const [sample] = createSampleProduct('https://a.example').catalogue.entries.filter(
    ({ coordinate }) => coordinate === 'sample.tool',
  );
  // Strict about order too: the host's contracts first, then the one entry that the usage
  // descriptor adds.
  expect(plan!.entries).toEqual([...HOST_SERVICE_CONTRACTS, sample]);

  // Who runs agents is the person's to choose. A task view alone makes nobody one of them.
  const rival = writePackage('rival', { capabilities, contributes: { agentContributions: [TASK_VIEW] } });
  const viewer = writePackage('viewer', { contributes: { agentContributions: [TASK_VIEW] } });
  // Three packages show the task view, but viewer lacks the capability and is left out. The two
  // usage descriptors cancel each other, so nativeUsage is undefined although each alone would be
  // accepted.
  const both = compose(ship(agents, rival, viewer, withDescriptor('usage'), withDescriptor('meter')).built);
  expect([both.ideActionProviders, both.nativeUsage]).toEqual([['agents', 'rival'], undefined]);
});

test('a configuration target is expected from the package that describes it', () => {
  const rows = [descriptorRow()];
  const describing = (id: string, document: object) =>
    writePackage(
      id,
      {
        hostCodecs: [{ id: 'codec', entry: 'codec.js', operations: ['config-target.inspect'] }],
        hostDescriptors: [{ id: 'targets', entry: 'targets.json', schema: 'config-targets@1', codecId: 'codec' }],
      },
      { 'codec.js': '', 'targets.json': JSON.stringify(document) },
    );
  const sound = describing('tool', { generation: 1, rows, automations: [] });
  expect(compose(ship(sound).built)).toMatchObject({
    configTargetGeneration: 1,
    configTargetIdentities: identitiesOf(rows),
  });
  // The same rows without a generation and automations are refused as a whole. The package then
  // has no targets, and the keys are missing from the composition instead of holding an empty
  // list.
  expect(compose(ship(describing('tool', { rows })).built).configTargetIdentities).toBeUndefined();
});

test('a tunnel operation is a data file of its package, and a broken one leaves out those of its package', () => {
  const file = 'tunnels/forward.json';
  const shipping = (id: string, text: string) => writePackage(id, { build: { packageData: [file] } }, { [file]: text });
  const { built } = ship(shipping('ssh', '{"format":"any"}'), shipping('other', '{'));
  // The lone brace of the second package does not parse, so its operations are dropped and logged,
  // while the object of the first package still comes through.
  expect(compose(built).tunnelOperationAssets).toEqual([{ format: 'any' }]);
});

test('the build pins the reviewed profiles of its own packages', () => {
  const nativeProfiles = (['linux', 'darwin'] as const).map((platform) =>
    sampleNativeProfile({ id: MANAGED_OPENCODE_NATIVE_PROFILE_ID, surface: 'process', platform }),
  );
  const { policy } = compose(ship(writePackage('runtime', { nativeProfiles })).built);
  const pin = (platform: string) => authorityPin(policy, 'MANAGED_OPENCODE_AUTHORITY_DIGESTS', platform);
  // The first two platforms get the digest of their own profile and win32 has none. The name
  // constructor exists on every plain object by inheritance, so it shows that the lookup does not
  // mistake an inherited member for a pin.
  expect(['linux', 'darwin', 'win32', 'constructor'].map(pin)).toEqual([
    nativeProfiles[0]!.authorityDigest,
    nativeProfiles[1]!.authorityDigest,
    undefined,
    undefined,
  ]);
  expect(authorityPin(policy, 'CODEX_USAGE_AUTHORITY_DIGESTS', 'linux')).toBeUndefined();
});

test('without plugins nothing is read, without a valid policy nothing starts, and an edited list composes nothing', () => {
  const { built, root } = ship(writePackage('agents', { contributes: { agentContributions: [TASK_VIEW] } }));
  // One added space leaves the list valid as JSON but no longer the text that was signed. The
  // composition is then given up and the plugin host comes back as it was, here empty.
  writeFileSync(join(root, PACKAGE_INVENTORY_FILE), ' ', { flag: 'a' });
  expect(compose(built)).toEqual({});
  // The policy is spoiled after the previous check, which needed a valid one. With the switch the
  // application is returned before the policy is read; without it the same folder throws.
  writeFileSync(join(built, SIGNING_POLICY_FILE), '{}');
  expect(compose(built, '--disable-plugins')).toEqual({});
  expect(() => compose(built)).toThrow('product_declaration_signing_policy_invalid');
});

test('the fence falls with any change of the deployment, and stays down', () => {
  const { built, root } = ship();
  const restart = expect.objectContaining({ code: 'product_declaration_restart_required' });
  const { declarationDeployment } = compose(built);
  const assertCurrent = deploymentFence(root);
  assertCurrent();
  const list = join(root, PACKAGE_INVENTORY_FILE);
  // The bytes are the same, but the write renews the file's times, and the fence compares those
  // along with inode, size and link count. An identical rewrite therefore counts as a change.
  writeFileSync(list, readFileSync(list));
  // The first fence is asked twice to show that it stays down. The third check is the fence that
  // the composition took for itself before the write.
  for (const check of [assertCurrent, assertCurrent, declarationDeployment!.assertCurrent]) {
    expect(check).toThrow(restart);
  }
  // A new fence takes the present state as its start, so the earlier rewrite does not trip it.
  // Moving the folder away makes its lookup fail, and moving it back does not help, since the
  // failure is remembered.
  const again = deploymentFence(root);
  renameSync(root, `${root}.old`);
  expect(again).toThrow(restart);
  renameSync(`${root}.old`, root);
  expect(again).toThrow(restart);
  rmSync(list);
  // A missing list at capture time is a refusal and not a demand to restart: there is no earlier
  // state to compare with.
  expect(() => deploymentFence(root)).toThrow('product_deployment_refused');
});

test('only a listed file of its own is read', () => {
  const notes = writePackage('notes', { assets: { text: 'text/a.txt' } }, { 'text/a.txt': 'milk' });
  const { root, policy, inventory } = ship(notes, writePackage('other'));
  const read = (path: string, id = 'notes', maximum = 100, rules = policy) =>
    artifact(root, inventory, rules, id, path, maximum).toString();
  const refusal = 'product_deployment_refused';
  expect(read('text/a.txt')).toBe('milk');
  // The limit is raised to 1000 so that size is not the reason; the entry is code, and artifact
  // gives out just data files and host descriptors. The next check is the opposite case: a
  // permitted file of 4 bytes against a limit of 3.
  expect(() => read('main.js', 'notes', 1000)).toThrow(refusal);
  expect(() => read('text/a.txt', 'notes', 3)).toThrow(refusal);
  expect(() => read('text/b.txt')).toThrow(refusal);
  expect(() => ownedRead(root, '../host/signing-policy.json', 10_000)).toThrow(refusal);

  // The digest taken from the folder has to equal the one that artifact derives from the inventory
  // rows, otherwise the revocation would not be noticed. It concerns one package, so the other
  // stays readable under the same policy.
  const revoked = { ...policy, revokedPackageDigests: [pluginPackageDigestFromDirectory(join(root, 'notes'))] };
  expect(() => read('text/a.txt', 'notes', 100, revoked)).toThrow(refusal);
  expect(read('plugin.json', 'other', 1000, revoked)).toContain('other');

  const file = join(root, 'notes/text/a.txt');
  // A second hard link raises the link count to 2, and a file counts as owned with exactly 1.
  // Removing the link brings the count back, so the next refusal has its own cause.
  linkSync(file, join(root, 'second'));
  expect(() => read('text/a.txt')).toThrow(refusal);
  rmSync(join(root, 'second'));
  // The new word has 4 bytes like the old one, so the size check passes and the SHA-256 comparison
  // has to catch it.
  writeFileSync(file, 'salt');
  expect(() => read('text/a.txt')).toThrow(refusal);
  writeFileSync(file, 'milk');
  // The content is right again and the file has one link, but its folder is now reached through a
  // symbolic link. The resolved path ends in elsewhere and differs from the expected one, which is
  // enough for a refusal.
  renameSync(join(root, 'notes/text'), join(root, 'elsewhere'));
  mkdirSync(join(root, 'notes'), { recursive: true });
  symlinkSync(join(root, 'elsewhere'), join(root, 'notes/text'));
  expect(() => read('text/a.txt')).toThrow(refusal);
});
