/*
 * Checks the two credential handlers against a small fake plugin manager, without a host.
 * `register` collects the handlers in the order they are registered and returns them as a pair, so
 * swapping the registrations would swap their roles here. The grants live in a set, which lets a
 * revocation show in the next question.
 */
import { expect, test } from 'vitest';
import { registerProductCompatibilityIpc } from './product-compatibility.ts';

/** "quota" declares the credential flow, "notes" another service; "asks" was never allowed the flow. */
function register(credentialHttp: object[]) {
  const handlers: (() => unknown)[] = [];
  const granted = new Set(['quota']);
  const catalogOf: Record<string, string> = { quota: 'sample.http', notes: 'sample.other', asks: 'sample.http' };
  registerProductCompatibilityIpc(
    { handle: (_channel: unknown, handler: () => unknown) => void handlers.push(handler) } as never,
    {
      composition: { credentialHttp },
      executablePluginIds: () => Object.keys(catalogOf),
      admittedManifest: (id: string) => ({
        dependencies: { hostServices: [{ id: 'account', catalog: catalogOf[id], operations: ['read'] }] },
      }),
      resolveHostService: (pluginId: string) => ({ ok: true, pluginId }),
      // `Set.delete` answers whether the id was present, so a second revocation gives false.
      hostServiceCredentialGrant: ({ pluginId }: { pluginId: string }, revoke = false) =>
        revoke ? granted.delete(pluginId) : granted.has(pluginId),
    } as never,
  );
  return handlers as [isGranted: () => boolean, revoke: () => boolean];
}

test('the credential is in use until it is withdrawn, and nobody asks for it without a package that reads it', () => {
  const [isGranted, revoke] = register([{ provider: {}, identities: [{ coordinate: 'sample.http' }] }]);
  // The first revocation removes `quota` and gives true for it and false for `asks`, which makes
  // true overall. The second finds neither, so both later answers are false.
  expect([isGranted(), revoke(), isGranted(), revoke()]).toEqual([true, true, false, false]);
  expect(register([])[0]).toThrow('product_credential_unavailable');
});
