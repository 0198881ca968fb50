/*
 * Pins down how a resource scope ends and what its snapshot reports. The tests go through
 * ownership, the order of disposal, the wait for running operations, and the building and checking
 * of snapshots. Live scopes sit in a set shared by the whole module, so each test disposes what it
 * creates; a scope left over would change the counts of the snapshot test.
 */
import { expect, test } from 'vitest';
import { ResourceOwnershipError, ResourceScopeClosedError } from './resource-scope-errors.ts';
import { createResourceScope, liveResourceScopes } from './resource-scope.ts';
import { isResourceScopeDiagnosticsSnapshot, resourceScopeDiagnosticsSnapshot } from './resource-scope-snapshot.ts';
import { RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES } from './limits.ts';

test('disposal aborts, then cleans up in reverse one at a time, and reports every failure once', async () => {
  const scope = createResourceScope('main:test');
  const seen: string[] = [];
  // Abort listeners run synchronously inside `dispose`, which puts this entry ahead of every
  // clean-up.
  scope.signal.addEventListener('abort', () => seen.push(`abort ${scope.signal.reason}`));
  scope.own(() => seen.push('first'));
  scope.own({
    dispose: async () => {
      // The delay proves that clean-ups run one at a time: were they not awaited, 'first' would be
      // recorded before 'second'.
      await new Promise((resolve) => setTimeout(resolve, 5));
      seen.push('second');
      throw new Error('second failed');
    },
  });
  scope.own(() => seen.push('third'));

  const disposal = scope.dispose('closing');
  // The second call gets the very same promise, and its reason is dropped: the abort entry below
  // still says 'closing'.
  expect(scope.dispose('again')).toBe(disposal);
  await expect(disposal).rejects.toMatchObject({
    name: 'ResourceScopeCleanupError',
    ownerId: 'main:test',
    errors: [new Error('second failed')],
  });
  expect(seen).toEqual(['abort closing', 'third', 'second', 'first']);
  expect(scope.state).toBe('disposed');
  expect(liveResourceScopes()).not.toContain(scope);
});

test('a resource has one owner at a time', async () => {
  const first = createResourceScope('main:first');
  const second = createResourceScope('main:second');
  const resource = first.own(() => undefined);
  // Owning twice is refused even within one scope, so the error names the same owner on both
  // sides.
  expect(() => first.own(resource)).toThrow(new ResourceOwnershipError('main:first', 'main:first'));
  expect(() => second.own(resource)).toThrow("Resource requested by 'main:second' is already owned by 'main:first'");
  expect(() => second.own({} as never)).toThrow('ResourceScope owns a dispose() object or cleanup function');
  // Disposal also ends the ownership, which is what lets the second scope take the same resource.
  await first.dispose();
  second.own(resource);
  second.release(resource);
  expect(second.diagnostics().resourceCount).toBe(0);
  await second.dispose();
});

test('a scope waits for its operations, also for those that ignore the abort', async () => {
  const scope = createResourceScope('main:test');
  const finish = Promise.withResolvers<void>();
  let started = false;
  const operation = scope.run(async (signal) => {
    started = true;
    await finish.promise;
    throw new Error(`aborted: ${signal.aborted}`);
  });
  // `run` awaits a resolved promise before it calls the operation, so nothing has started yet in
  // this same turn.
  expect(started).toBe(false);
  // The expectation is attached before the operation can fail; otherwise its rejection would have
  // no handler for a while.
  const failure = expect(operation).rejects.toThrow('aborted: true');
  // A failed expectation in here would count as a failed clean-up and make `await disposal`
  // reject.
  scope.own(() => {
    expect(() => scope.own(() => undefined)).toThrow(ResourceScopeClosedError);
  });
  const disposal = scope.dispose();
  // By now the clean-up has run, and only the unfinished operation keeps the scope in 'disposing'.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(scope.state).toBe('disposing');
  // `run` is async, so a closed scope answers with a rejection, where `own` throws at once.
  const refused = scope.run(() => expect.unreachable());
  await expect(refused).rejects.toThrow(ResourceScopeClosedError);
  finish.resolve();
  await failure;
  await disposal;
  expect(scope.state).toBe('disposed');
});

test('a snapshot counts scopes that it leaves out, and the validator refuses one that was altered', async () => {
  // Padding with zeros makes the order by name equal the order of creation: 0002 sorts before
  // 0010.
  const scopes = Array.from({ length: RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES + 2 }, (_, index) =>
    createResourceScope(`main:test:${String(index).padStart(4, '0')}`),
  );
  // The last scope is among the two left out, so its resource can show up only in the totals.
  scopes.at(-1)?.own(() => undefined);
  const snapshot = resourceScopeDiagnosticsSnapshot(() => 42);
  expect(snapshot).toMatchObject({
    capturedAt: 42,
    totals: { scopeCount: scopes.length, resourceCount: 1, operationCount: 0, truncatedScopes: 2 },
  });
  expect(snapshot.scopes[0]?.ownerId).toBe('main:test:0000');
  expect(isResourceScopeDiagnosticsSnapshot(structuredClone(snapshot))).toBe(true);

  const [scope, ...others] = snapshot.scopes;
  // Each copy breaks one rule. A `resourceCount` of 2 exceeds the total of 1, and with
  // `truncatedScopes` at 1 the listed and left-out scopes add up to one less than `scopeCount`.
  for (const altered of [
    { ...snapshot, extra: 1 },
    { ...snapshot, capturedAt: -1 },
    { ...snapshot, scopes: [{ ...scope, state: 'open' }, ...others] },
    { ...snapshot, scopes: [{ ...scope, ownerId: 'nobody' }, ...others] },
    { ...snapshot, scopes: [{ ...scope, resourceCount: 2 }, ...others] },
    { ...snapshot, totals: { ...snapshot.totals, truncatedScopes: 1 } },
  ]) {
    expect(isResourceScopeDiagnosticsSnapshot(altered)).toBe(false);
  }
  await Promise.all(scopes.map((each) => each.dispose()));
});
