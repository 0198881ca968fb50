/*
 * Exercises the checks on builtin packages with real keys and real files. Each test builds its
 * deployment through one helper, which writes and signs a small package and reads back the
 * inventory text, the signature and the policy. The tests then alter one of these and expect a
 * particular refusal, or follow a live attestation as files are refused, accepted again or
 * replaced. One test has openssl confirm the signature independently, and the last covers the
 * shape of answers that come from a thread.
 */
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync, hash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { parsePackageInventory } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { program } from '#test/program.ts';
import type { PackageAttestation } from '../records.ts';
import { packageProfile, startPackages, writePackage } from '../testing.ts';
import { PACKAGE_INVENTORY_FILE, PACKAGE_INVENTORY_SIGNATURE_FILE, readBuiltinDeployment } from './deployment.ts';
import { isInventoryPolicyEnvelope, validateInventoryPolicyAnswer } from './inventory-policy-runner.ts';
import {
  inventorySignatureIssue,
  isSigningPolicy,
  PACKAGE_INVENTORY_SIGNATURE_DOMAIN,
  type PackageInventorySignature,
  type PackageSigningPolicy,
  verifyBuiltinPackageInventory,
} from './inventory-signature.ts';

/**
 * Package `a` carries two data files, `9` holding the four bytes of `nine` and `10` holding the
 * three of `ten`. Later tests rely on these names and sizes.
 */
function deployment() {
  const profile = packageProfile([
    writePackage('a', { build: { packageData: ['9', '10'] } }, { 9: 'nine', 10: 'ten' }),
  ]);
  const read = (name: string): string => readFileSync(join(profile.builtin, name), 'utf8');
  const signature = JSON.parse(read(PACKAGE_INVENTORY_SIGNATURE_FILE)) as PackageInventorySignature;
  const policy = readBuiltinDeployment(profile.built).policy as PackageSigningPolicy;
  return { profile, text: read(PACKAGE_INVENTORY_FILE), signature, policy };
}

test('only a signature of an accepted key over the very text counts', () => {
  const { text, signature, policy } = deployment();
  const { keyId } = signature;
  const pair = generateKeyPairSync('ed25519');
  const keyed = (key: unknown) => ({ keys: { [keyId]: key } });
  // Each row overrides members of the signature or the policy, and undefined means accepted. A key
  // may be current or next, but not both. A revoked digest is reported ahead of a revoked key.
  // Padding after the signature and an unknown member are each refused, though neither touches the
  // signed text.
  const cases: [signature: object, policy: object, code: string | undefined][] = [
    [{}, {}, undefined],
    [{}, { currentKeyIds: [], nextKeyIds: [keyId] }, undefined],
    [{}, { currentKeyIds: [] }, 'inventory_signing_key_unknown'],
    [{}, { revokedKeyIds: [keyId] }, 'inventory_signing_key_revoked'],
    [{}, { revokedKeyIds: [keyId], revokedInventoryDigests: [signature.inventorySha256] }, 'inventory_digest_revoked'],
    [{}, { nextKeyIds: [keyId] }, 'inventory_signature_invalid'],
    [{}, keyed(pair.publicKey.export({ type: 'spki', format: 'pem' })), 'inventory_signature_invalid'],
    [{ signature: `${signature.signature}==` }, {}, 'inventory_signature_invalid'],
    [{ note: 1 }, {}, 'inventory_signature_invalid'],
  ];
  for (const [signatureChange, policyChange, code] of cases) {
    const signed = JSON.stringify({ ...signature, ...signatureChange });
    const verified = verifyBuiltinPackageInventory(text, signed, { ...policy, ...policyChange });
    // The second argument labels a failure with the row that caused it.
    expect('code' in verified ? verified.code : undefined, JSON.stringify([signatureChange, policyChange])).toBe(code);
  }
  // The digest is recomputed for the altered text, so it matches; only the signature, made over
  // the original text, can give the forgery away.
  const forged = JSON.stringify({ ...signature, inventorySha256: hash('sha256', `${text} `) });
  expect(inventorySignatureIssue(`${text} `, forged, policy)).toBe('inventory_signature_invalid');
  // A private key where a public one belongs makes the whole policy invalid.
  expect(isSigningPolicy({ ...policy, ...keyed(pair.privateKey.export({ type: 'pkcs8', format: 'pem' })) })).toBe(
    false,
  );
  // With no signature and no policy given, the refusal comes from the edited inventory text
  // itself: a size that was changed alone, from 4 to 5, is enough.
  expect(verifyBuiltinPackageInventory(text.replace('"size":4', '"size":5'), null, null)).toEqual({
    code: 'package_unlisted',
  });
});

test('openssl verifies the signature with the key of the policy', () => {
  const { profile, text, signature, policy } = deployment();
  writeFileSync(join(profile.built, 'key.pem'), policy.keys[signature.keyId]!);
  // The signed message is the domain string followed directly by the inventory text, so both must
  // be written without a separator.
  writeFileSync(join(profile.built, 'message'), PACKAGE_INVENTORY_SIGNATURE_DOMAIN + text);
  // The signature file holds base64url text, while openssl expects the raw bytes.
  writeFileSync(join(profile.built, 'signature'), Buffer.from(signature.signature, 'base64url'));
  // `-rawin` makes openssl take the message itself and not a digest of it, as Ed25519 needs. The
  // file names are relative, hence the working directory below.
  const words = 'pkeyutl -verify -pubin -inkey key.pem -rawin -in message -sigfile signature'.split(' ');
  expect(execFileSync(program('openssl'), words, { cwd: profile.built }).toString()).toContain('Verified');
});

test('a refused file keeps its package untrusted until it is opened with the right bytes', () => {
  const { profile } = deployment();
  const { attestation, failures } = startPackages(profile);
  const assess = (): PackageAttestation => attestation.assess('a', join(profile.builtin, 'a'), 'main.js');
  expect(assess().status).toBe('verified');
  // `NINE` is as long as `nine`, so the size check passes and the digest alone must catch it.
  attestation.verifyOpenedArtifact('a', '9', Buffer.from('NINE'));
  expect(assess()).toEqual({ status: 'untrusted', refusal: { path: '9', code: 'artifact_digest_mismatch' } });
  // One failure, although the package was assessed again after the refusal: a standing refusal is
  // answered without another report.
  expect(failures.map(({ code }) => code)).toEqual(['plugin_package_artifact_digest_mismatch']);
  attestation.verifyOpenedArtifact('a', '9', Buffer.from('nine'));
  expect(assess().status).toBe('verified');
});

test('a capture goes stale with the inventory, and none is made after the end', async () => {
  const { profile, text } = deployment();
  const { attestation } = startPackages(profile);
  const captured = (await attestation.captureCacheInventoryAsync('a', () => {}))!;
  expect(captured.artifacts).toHaveLength(4);
  await captured.proveCurrentAsync!(() => {});
  // The same text is written back, so the content stays equal and only the file's identity moves.
  // That must be enough to make the capture stale.
  writeFileSync(join(profile.builtin, PACKAGE_INVENTORY_FILE), text);
  // Polled for up to ten seconds, because the change need not be noticed at once.
  await vi.waitFor(() => expect(() => captured.assertCurrent()).toThrow('captured builtin inventory changed'), 10_000);
  await attestation.dispose();
  await expect(attestation.captureCacheInventoryAsync('a', () => {})).rejects.toThrow('inventory proof owner closed');
});

test("a thread's answer is believed only in its exact shape", async () => {
  const refusal = { code: 'package_unlisted' };
  // In turn: the exact shape, one member too many, and a code that isn't known.
  const accepted = [refusal, { ...refusal, more: 1 }, { code: 'other' }].map((value) =>
    isInventoryPolicyEnvelope({ key: 'key', value }, 'key'),
  );
  // The added fourth case has a valid value under another key than the one asked for, so only the
  // first of the four is accepted.
  expect([...accepted, isInventoryPolicyEnvelope({ key: 'other', value: refusal }, 'key')]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  const { packages } = parsePackageInventory(deployment().text)!;
  // The entry of `a` is filed under `b`, so the map's key contradicts the entry it leads to.
  const value = { schemaVersion: 2, packages: new Map([['b', packages.get('a')!]]) } as const;
  await expect(validateInventoryPolicyAnswer({ key: '', value }, () => {})).rejects.toThrow(
    'invalid inventory policy answer',
  );
});
