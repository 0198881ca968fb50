/*
 * Follows a consent from manifest and recipe to the stored entry, with real files in temporary
 * folders; only the presenter, the permission slots, the resolver and the recipe's currency check
 * are faked. The tests share one recipe with the single target `mcp`, the subject made from it for
 * installation `i`, and a copy of that subject with another package digest. `consentIn` puts a
 * consent object over a folder and returns a shortcut that plays the person's answer.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_CONFIG_AUTOMATION_CONSENT_FILENAME, PluginConfigAutomationConsentStore } from './consent-store.ts';
import { type ConfigAutomationSubject, resolveProductConfigAutomationConsentSubject } from './consent-subject.ts';
import { type ConfigAutomationPresenter, PluginConfigAutomationConsent } from './consent.ts';
import { automationContract, automationManifest, automationRecipe, projectRow, sampleDigest } from './testing.ts';

const rows = { mcp: projectRow(automationContract({ slotId: 'gateway', sourceId: 'gateway', compatibility: 'v1' })) };
const recipe = automationRecipe(rows);
/**
 * The recipe counts as current unless a test passes its own `assertCurrent` to `subjectOf`.
 */
const captured = { recipe, assertCurrent() {} };
const packageDigest = sampleDigest('1');

function subjectOf(manifest: unknown, change: { assertCurrent?: () => void } = {}, digest = packageDigest) {
  return resolveProductConfigAutomationConsentSubject(manifest, 'i', digest, 'connect', { ...captured, ...change });
}
const subject = subjectOf(automationManifest(rows, recipe))!;
/**
 * Same installation and automation, so it finds the same stored entry, but the entry's digest no
 * longer matches it.
 */
const updated: ConfigAutomationSubject = { ...subject, packageDigest: sampleDigest('2') };
const running = { enabled: true, revoked: false, blocked: false };
const unpublished = { ...running, blocked: true, blockedReason: 'publisher-unavailable' } as const;

/**
 * Passing a directory lets two consent objects work on one file.
 */
function consentIn(directory = temporaryFolder()) {
  const consent = new PluginConfigAutomationConsent(new PluginConfigAutomationConsentStore(directory));
  // `asked` is what the person is shown, `current` what the resolver finds after the answer. A
  // test makes them differ to play a change that happens meanwhile.
  const configure = (answer: unknown, current: ConfigAutomationSubject | null = subject, asked = subject) =>
    consent.configureAfterPermission(
      asked,
      running,
      { present: async () => answer } as ConfigAutomationPresenter,
      () => current,
    );
  return { consent, configure, file: path.join(directory, PLUGIN_CONFIG_AUTOMATION_CONSENT_FILENAME) };
}

test('a subject stands only for what manifest and recipe both say', () => {
  expect(subject).toMatchObject({
    catalogPlanDigest: recipe.contractDigest,
    targetLabels: ['Tool settings'],
    pins: [{ localId: 'mcp', targetDigest: rows.mcp.entry.contractDigest, operationDigest: recipe.operationDigest }],
  });
  // The manifest is made from this recipe while `subjectOf` still captures the first one, so their
  // contract digests disagree.
  const other = automationRecipe(rows, { contractDigest: sampleDigest('f') });
  expect(subjectOf(automationManifest(rows, other))).toBeNull();
  // Without rows there is no target for the recipe to match.
  expect(subjectOf(automationManifest({}, recipe))).toBeNull();
  // Passes the first check and throws at the second, so the null comes from the check after the
  // subject has been built.
  const retired = vi
    .fn()
    .mockReturnValueOnce(undefined)
    .mockImplementation(() => {
      throw new Error('config_descriptor_retired');
    });
  expect(subjectOf(automationManifest(rows, recipe), { assertCurrent: retired })).toBeNull();
});

test('nothing is on before the person has said so, for exactly what it does now', async () => {
  const { consent, configure } = consentIn();
  const stateOf = (...question: Parameters<PluginConfigAutomationConsent['inspect']>) =>
    consent.inspect(...question).state;
  // With no entry stored, the older setting gets at most as far as a review, even when it says
  // "on".
  expect([undefined, 'off', 'ask', 'on'].map((legacy) => stateOf(subject, running, legacy))).toEqual([
    'off',
    'off',
    'review-required',
    'review-required',
  ]);
  // There is no decision yet that an outcome could belong to.
  expect(consent.recordOutcome(subject, 'applied')).toBe(false);
  // "yes" isn't among the answers a presenter may give, so it counts as no answer at all.
  expect([await configure('cancel'), await configure('dismiss'), await configure('yes')]).toEqual([
    { outcome: 'cancelled' },
    { outcome: 'dismissed' },
    { outcome: 'unavailable' },
  ]);
  // The package was updated while the question stood.
  expect(await configure('enable', updated)).toEqual({ outcome: 'unavailable' });
  // Had the enabling of a changed subject been stored, this would read "review-required" and not
  // "off".
  expect(stateOf(subject, running)).toBe('off');

  expect(await configure('enable')).toMatchObject({ status: { state: 'on', lastOutcome: 'never' } });
  expect(consent.recordOutcome(subject, 'applied')).toBe(true);
  // The reason blocks although the decision is "on", and the last outcome still shows.
  expect(consent.inspect(subject, unpublished)).toEqual({
    localId: 'connect',
    state: 'blocked',
    lastOutcome: 'applied',
    blockedReason: 'publisher-unavailable',
  });
  expect(stateOf(subject, { ...running, enabled: false })).toBe('suspended');
  // The entry is found under the same key, but its package digest is the old one.
  expect([stateOf(updated, running), consent.recordOutcome(updated, 'failed')]).toEqual(['review-required', false]);
  // The "applied" recorded for the earlier package isn't carried over to the new one.
  expect(await configure('enable', updated, updated)).toMatchObject({ status: { state: 'on', lastOutcome: 'never' } });
  await configure('disable', updated, updated);
  // The entry now holds the updated digest, yet the earlier subject reads "off" too, since a
  // refusal is looked at before the match.
  expect([stateOf(updated, running), stateOf(subject, running)]).toEqual(['off', 'off']);
});

test('two processes never lose each other’s decisions, and an uninstall forgets those of one installation', () => {
  const directory = temporaryFolder();
  // Two objects over one file stand in for two processes.
  const [ours, theirs] = [consentIn(directory), consentIn(directory)];
  ours.consent.writeDecision(subject, 'on');
  theirs.consent.writeDecision({ ...subject, installationId: 'j' }, 'on');
  // Ours must read the file afresh here, or it would drop the entry that theirs has just added.
  // The decision was revision 1, so the outcome makes it 2.
  ours.consent.recordOutcome(subject, 'unchanged');
  const stored = () => JSON.parse(readFileSync(ours.file, 'utf8')).entries;
  expect(stored()).toMatchObject([
    { installationId: 'i', lastOutcome: 'unchanged', revision: 2 },
    { installationId: 'j', revision: 1 },
  ]);
  // "a b" isn't an identifier and is refused before the store is touched.
  expect([theirs.consent.uninstall('i'), theirs.consent.uninstall('a b')]).toEqual([true, false]);
  expect(stored()).toMatchObject([{ installationId: 'j' }]);
});

test('a file that can’t be read blocks, and stays', async () => {
  const { consent, configure, file } = consentIn();
  // Well-formed JSON, but with a schema version that the store doesn't accept.
  writeFileSync(file, '{"schemaVersion":2}');
  expect(consent.inspect(subject, running)).toMatchObject({ state: 'blocked', lastOutcome: 'never' });
  // The question is still asked; it is the write after it that fails.
  expect(await configure('enable')).toEqual({ outcome: 'unavailable' });
  expect(consent.uninstall('i')).toBe(false);
  // A failed change must not replace what it couldn't read.
  expect(readFileSync(file, 'utf8')).toBe('{"schemaVersion":2}');
});

test('a permission is spent before the question, and only a fresh one', async () => {
  const present = vi.fn(async () => 'enable' as const);
  // `delete` answers true only while the slot is still in the set, which makes it a permission for
  // one use.
  const slots = new Set(['slot']);
  const consent = new PluginConfigAutomationConsent(new PluginConfigAutomationConsentStore(temporaryFolder()), {
    presenter: { present },
    permissionSlots: { consumeFreshPermission: (slot) => slots.delete(slot as string) },
    resolveCurrent: () => subject,
  });
  // Seventeen pins against a single label make the subject invalid.
  const pins = Array.from({ length: 17 }, (_, index) => ({ ...subject.pins[0]!, localId: `p${index}` }));
  // This call and the next are refused before the slot is spent, which is why the third can still
  // use it.
  expect(await consent.configure({ ...subject, pins }, running, 'slot')).toEqual({ outcome: 'unavailable' });
  expect(await consent.configure(subject, unpublished, 'slot')).toEqual({ outcome: 'unavailable' });
  expect(await consent.configure(subject, running, 'slot')).toMatchObject({ outcome: 'configured' });
  expect(await consent.configure(subject, running, 'slot')).toEqual({ outcome: 'unavailable' });
  // One question for four calls: the refused ones never reached the person.
  expect(present).toHaveBeenCalledOnce();
});
