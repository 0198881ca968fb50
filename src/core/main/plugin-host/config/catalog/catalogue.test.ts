/*
 * Exercises the catalogue of configuration targets from adoption of descriptors to reading and
 * writing through ports. Most cases start from catalogueOf(), which adopts one source with a home
 * row, a project row and one automation, and then change a single thing: the admitted generation,
 * the open project, the descriptors or the target. Sources can be retired, which is how the tests
 * see that earlier captures lose their force. Cases that touch the disk work in folders from
 * makeFolder; the others use /home/ada merely as a string.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '#test/driver/fixture.ts';
import { createProductConfigTargetAuthority } from './catalogue.ts';
import type { ConfigAutomationRecipe } from './contract.ts';
import { admitHostConfigDescriptorData, selectorIssue } from './descriptors.ts';
import { createSignedConfigTargetPorts, protectedConfigSaveOwner } from './target-ports.ts';
import { descriptorRow, descriptorSource, identitiesOf, operationContract } from './testing.ts';

const SLOT = { id: 'registry', kind: 'host-source', required: true, compatibility: 'mcp:v1', source: 'mcp' } as const;
/**
 * Its contract has a host-source slot, which changes the contract's digest; the recipe and the
 * target further down take that digest from here, so they stay in step.
 */
const home = descriptorRow({ contracts: [operationContract({ bindings: [SLOT] })] });
const project = descriptorRow({ coordinate: 'tool.project', scope: 'project', projectFile: ['.tool', 'mcp.json'] });
const rows = [home, project];
const digest = `sha256:${'1'.repeat(64)}`;
const recipe: ConfigAutomationRecipe = {
  id: 'connect',
  coordinate: 'tool.connect',
  contractDigest: digest,
  targets: [{ localId: 'mcp', coordinate: 'tool.mcp', targetDigest: home.entry.contractDigest, label: 'Tool' }],
  operation: 'upsert-owned-if-absent',
  sourceClass: 'gateway',
  operationDigest: digest,
  sourceClassDigest: digest,
  legacySettingKey: 'connect',
};

/**
 * activeProject is a function so that a test can switch projects after the catalogue is built.
 */
function catalogueOf(activeProject: () => string | null = () => null, homeDir = '/home/ada') {
  const source = descriptorSource(rows, { automations: [recipe] });
  const catalogue = createProductConfigTargetAuthority(homeDir, activeProject, [source], identitiesOf(rows));
  // Asks with the row's own digest and operations, so a refusal stems from the generation, the
  // scope or the descriptor and not from a mismatch of identity. Answers the path on success and
  // the message otherwise, which lets one expect() cover both.
  const ask = (row: typeof home, admittedGeneration: number | null = 1) => {
    const { coordinate, contractDigest, operations } = row.entry;
    const answer = catalogue.resolve({ admittedGeneration, coordinate, contractDigest, operations });
    return answer.ok ? answer.binding.location : answer.message;
  };
  return { catalogue, source, ask };
}

test('a plugin finds its target under the plan that it was admitted at', () => {
  const { ask, catalogue } = catalogueOf();
  expect(ask(home)).toBe('/home/ada/.tool/settings.json');
  expect(ask(home, null)).toBe('tool.mcp has no signed config-target catalogue pin');
  expect(ask(home, 2)).toBe('tool.mcp was admitted at 2, not 1');
  // The row is known and admitted, but with no project open its location comes out null.
  expect(ask(project)).toBe('the target has no active configuration scope');
  // "home" reads the path stored in the binding and doesn't ask for the active project, so even
  // the project row has an answer.
  expect(catalogue.locationForCoordinate('tool.project', 'home')).toBe('/home/ada/.tool/settings.json');
  // Public entries carry coordinates and digests but no paths; those stay in the bindings of the
  // host.
  expect(JSON.stringify(catalogue.entries())).not.toContain('.tool');
});

test('a project’s file lies in the project, whatever links say', () => {
  const folder = makeFolder({ 'home/a': '', 'project/b': '', 'outside/c': '' });
  // Read through the closure at each ask(), so assigning it is the same as switching projects.
  let open: string | null = join(folder, 'project');
  const { ask } = catalogueOf(() => open, join(folder, 'home'));
  expect(ask(project)).toBe(join(folder, 'project/.tool/mcp.json'));
  // The home directory itself doesn't count as a project, though it is an existing folder.
  open = join(folder, 'home');
  expect(ask(project)).toContain('no active');
  open = join(folder, 'project');
  // The link sits in the middle of the path, at .tool, and leads out of the project; comparing the
  // joined strings alone wouldn't show that.
  symlinkSync(join(folder, 'outside'), join(open, '.tool'));
  expect(ask(project)).toContain('no active');
  mkdirSync(join(folder, 'other'));
  open = join(folder, 'other');
  // A dangling link is refused as well. A missing .tool was accepted above, so "doesn't exist" has
  // to be told apart from "is a link to nothing".
  symlinkSync(join(folder, 'nowhere'), join(open, '.tool'));
  expect(ask(project)).toContain('no active');
});

test('the same descriptors renew what was captured; others need a higher generation', () => {
  const { catalogue, source } = catalogueOf();
  const captured = catalogue.descriptorForCoordinate('tool.mcp')!;
  const automation = catalogue.automationFor('tool', 'connect')!;
  const adopt = (...sources: (typeof source)[]) => catalogue.adoptDescriptors(sources, '/home/ada');
  // Equal content counts as the same set although the source is a new object, so the generation
  // may stay at 1.
  expect(adopt(descriptorSource(rows, { automations: [recipe] }))).toMatchObject({ ok: true, generation: 1 });
  expect(() => captured.assertCurrent()).not.toThrow();

  source.retire();
  // Retiring the first source is enough to lose the target, even though an equal one was adopted
  // after it: the earlier adoption had kept the origin that was still current.
  expect(catalogue.descriptorForCoordinate('tool.mcp')).toBeNull();
  expect(catalogue.automationPlans()).toEqual([]);
  expect(adopt(descriptorSource(rows, { automations: [recipe] }))).toMatchObject({ ok: true, generation: 1 });
  // Now the origin has been replaced. The catalogue answers again, but what was captured from the
  // retired source stays dead and has to be captured anew.
  expect(() => captured.assertCurrent()).toThrow('config_descriptor_retired');
  expect(() => automation.assertCurrent()).toThrow('config_descriptor_retired');
  expect(catalogue.automationPlans()).toMatchObject([{ pluginId: 'tool', recipe: { id: 'connect' } }]);

  // Leaving out the automation makes it another set, and at an unchanged generation 1 that is
  // refused. The plans in force stay, as the next line checks; generation 2 then gets through and
  // takes the automation away.
  expect(adopt(descriptorSource(rows))).toMatchObject({ ok: false, code: 'config_catalogue_generation_rollback' });
  expect(catalogue.automationPlans()).toHaveLength(1);
  expect(adopt(descriptorSource(rows, { generation: 2 }))).toMatchObject({ ok: true, generation: 2 });
  expect(catalogue.automationPlans()).toEqual([]);
});

// Each case lists the arguments of one descriptorSource() call per source, and the code that the
// faulty set must throw. Both rows are expected, so giving just the home row is already
// incomplete.
test.each<[string, Parameters<typeof descriptorSource>[], string]>([
  ['a missing row', [[[home]]], 'config_descriptor_cohort_incomplete'],
  ['a row twice', [[rows], [[home], { id: 'more' }]], 'config_descriptor_cohort_incomplete'],
  ['one descriptor twice', [[rows], [[]]], 'config_descriptor_origin_duplicate'],
  ['two generations', [[rows], [[], { id: 'more', generation: 2 }]], 'config_descriptor_data_invalid'],
  ['another schema', [[rows, { schema: 'native-usage@1' }]], 'config_descriptor_schema_invalid'],
])('a set with %s changes nothing', (_, sources, code) => {
  // Built without sources, so that generation() is null beforehand and any trace of a half-adopted
  // set would show.
  const catalogue = createProductConfigTargetAuthority('/home/ada', undefined, undefined, identitiesOf(rows));
  const all = sources.map((source) => descriptorSource(...source));
  expect(() => catalogue.adoptDescriptors(all, '/home/ada')).toThrow(code);
  expect(catalogue.generation()).toBeNull();
});

test.each<[string, object]>([
  ['a file outside its directory', { relativeFile: ['..', 'passwd'] }],
  ['a step with a separator', { relativeFile: ['a/b'] }],
  ['an operation without its contract', { operations: {} }],
  [
    'another contract than it pins',
    {
      operations: {
        'replace-owned': { selector: ['a'], contract: operationContract({ bindings: [SLOT, { ...SLOT, id: 'b' }] }) },
      },
    },
  ],
  ['a selector of a prototype', { adapter: { ...home.adapter, selector: ['__proto__'] } }],
])('a descriptor row with %s is refused', (_, change) => {
  const admitted = (row: object) => admitHostConfigDescriptorData({ generation: 1, rows: [row], automations: [] });
  // The unchanged row is admitted first; without that check a row refused for some other reason
  // would let the cases pass.
  expect(admitted(home)).not.toBeNull();
  expect(admitted({ ...home, ...change })).toBeNull();
  expect(selectorIssue([])).toBe('a selector has 1..32 segments');
});

/**
 * Declares what a plugin's manifest would, pinned to the digest of the home row.
 */
const target = {
  id: 'mcp',
  catalog: 'tool.mcp',
  contractDigest: home.entry.contractDigest,
  operations: ['replace-owned'],
  required: true,
};

test('ports give a place for an operation, and none for a blocked target or a retired package', () => {
  const { catalogue, source } = catalogueOf();
  const ports = createSignedConfigTargetPorts(
    catalogue,
    () => 1,
    (_, id) => id === 'blocked',
  );
  expect(ports.resolve('tool', target, 'replace-owned')).toEqual({
    handle: '/home/ada/.tool/settings.json',
    format: 'json',
    adapterId: 'json.mcp.vorn',
    path: ['mcp', 'vorn'],
    maxCurrentBytes: 1024 * 1024,
    maxStagedBytes: 1024 * 1024,
  });
  expect(ports.resolveInspect('tool', target)).toMatchObject({ label: 'Tool settings', path: ['mcp', 'vorn'] });
  expect(ports.resolveOperationContract('tool', target, 'replace-owned')?.id).toBe('replace-owned');
  // The operation asked for is one the row offers, yet the declared remove-owned isn't, and that
  // is enough to refuse the whole target.
  expect(
    ports.resolve('tool', { ...target, operations: ['replace-owned', 'remove-owned'] }, 'replace-owned'),
  ).toBeNull();
  // The same target under another id is refused by the third argument of the ports, not by the
  // catalogue.
  expect(ports.resolve('tool', { ...target, id: 'blocked' }, 'replace-owned')).toBeNull();

  const owner = protectedConfigSaveOwner(
    catalogue,
    () => 1,
    () => 'i',
    () => 'p',
  );
  const saved = { targetKey: `tool.mcp@${target.contractDigest}`, targetPath: '/home/ada/.tool/settings.json' };
  expect(owner('tool', 'mcp', saved)).toEqual({
    installationId: 'i',
    packageDigest: 'p',
    catalogueDigest: catalogue.digest(),
  });
  // Key and digest still match; the path alone differs from the one the catalogue gives, and so
  // there is no owner.
  expect(owner('tool', 'mcp', { ...saved, targetPath: '/etc/passwd' })).toBeNull();
  source.retire();
  expect(ports.resolveInspect('tool', target)).toBeNull();
});

test('a file is read whole with its byte-order mark, or not at all', async () => {
  const folder = makeFolder({ 'mark.json': '\uFEFF{}' });
  // Written as latin1, the Cyrillic letters keep their low bytes, which are ASCII (0x3F, 0x30 and
  // so on), but é becomes a lone 0xE9. In UTF-8 that byte opens a three-byte sequence, and here
  // the file ends after it.
  writeFileSync(join(folder, 'latin1'), Buffer.from('пароль=caf\u00e9', 'latin1'));
  const ports = createSignedConfigTargetPorts(catalogueOf().catalogue, () => 1);
  const read = (name: string, maxCurrentBytes = 100) => ports.read({ handle: join(folder, name), maxCurrentBytes });
  expect(await read('mark.json')).toBe('\uFEFF{}');
  // Even the parent folder is absent here, and that still counts as no file rather than as an
  // error.
  expect(await read('missing/file')).toBeNull();
  await expect(read('latin1')).rejects.toMatchObject({ code: 'EILSEQ' });
  // The mark takes three bytes and the braces two, so the file has 5 bytes against a limit of 2.
  await expect(read('mark.json', 2)).rejects.toMatchObject({ code: 'EFBIG' });
  await expect(read('.')).rejects.toMatchObject({ code: 'EISDIR' });
  const location = { ...ports.resolve('tool', target, 'replace-owned')!, maxStagedBytes: 2 };
  const change = { pluginId: 'tool', targetId: 'mcp', snapshot: null, secret: false };
  // Two letters but four bytes in UTF-8: the limit counts bytes, so a check of the string's length
  // would let this through.
  await expect(ports.writeAtomic(location, 'яя', change)).rejects.toMatchObject({ code: 'EFBIG' });
});
