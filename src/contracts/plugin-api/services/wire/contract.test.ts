/*
 * Exercises contract compilation through its public entry points, starting from two valid sample
 * assets. SPELL is a plain read operation with a file ref and an event; TUNNEL opens a handle on
 * behalf of a delegated effect. Most refusal cases take one of the two, change a single member by
 * its path and expect one exact code, so both samples have to stay valid for a failure to mean
 * what the row says. Later cases compile value schemas directly, and the last group passes an
 * asset with a manifest row through admission, where the digest, the name and the effect bindings
 * must agree.
 */
import { describe, expect, it } from 'vitest';
import { admitPluginServiceWireAssets } from '../asset-admission.ts';
import { serviceSchemaRefUse } from '../schema-refs.ts';
import { compileServiceWireContract, parseServiceWireContractAsset } from './contract.ts';
import { serviceSchemaValueHeight } from './policy.ts';
import { compileServiceValueSchema } from './schema.ts';

/**
 * Marks every member as required, so a test that needs an optional member has to override
 * `required` itself.
 */
const record = (properties: object) => ({ type: 'object', properties, required: Object.keys(properties) });
/**
 * The defaults suit a request or a response, as both legs accept the lifetime "call"; an event
 * does not. Members in `more` win over the defaults.
 */
const ref = (kind: string, more = {}) => ({ type: 'ref', kind, delegation: 'read', lifetime: 'call', ...more });
/**
 * "file-snapshot" is among the kinds that allSafeSchema accepts, which keeps SPELL eligible for
 * all providers.
 */
const snapshot = ref('ResourceRef', { resourceKinds: ['file-snapshot'] });
/**
 * A handle ref passes refPolicy only with the delegation "identity-only", so the default "read"
 * has to be replaced.
 */
const handle = ref('ServiceHandleRef', { delegation: 'identity-only', handleKind: 'tunnel' });
const bounds = { limits: { requestBytes: 1024, responseBytes: 1024 }, timeoutMs: 1000 };

/**
 * `limits` comes after the spread and replaces the one from `bounds`, so it repeats the byte
 * limits. The capacity of 1 for ResourceRef equals the worst case of the request, which holds one
 * file.
 */
const check = {
  ...bounds,
  effect: 'read',
  request: record({ file: snapshot }),
  response: { type: 'integer', minimum: 0 },
  events: [{ name: 'progress', schema: { type: 'number', maximum: 1 }, maxBytes: 64 }],
  limits: { ...bounds.limits, requestRefs: { ResourceRef: 1 } },
};
const SPELL = { schemaVersion: 1, name: 'Acme.Spell', consumerVersion: 1, operations: { check } };
const TUNNEL = {
  ...SPELL,
  operations: {
    open: {
      ...bounds,
      effect: 'external',
      delegatedEffect: 'network-tunnel',
      request: record({
        connectionId: { type: 'string' },
        remoteHost: { type: 'string' },
        remotePort: { type: 'number' },
      }),
      response: handle,
      limits: { ...bounds.limits, responseRefs: { ServiceHandleRef: 1 } },
    },
  },
  handles: [
    {
      kind: 'tunnel',
      factoryOperation: 'open',
      operations: [],
      maxPerConsumer: 2,
      maxPerProvider: 4,
      idleMs: 9,
      absoluteMs: 9,
    },
  ],
};

/**
 * Sets one member in a deep copy, so the shared samples stay as they are. A step may be an array
 * index, as in "operations.check.events.0.schema". The parents must exist already, but the last
 * step may add a new member. The second trip through JSON detaches the copy from `value`.
 */
function changed(asset: object, path: string, value: unknown): unknown {
  const copy = JSON.parse(JSON.stringify(asset));
  const steps = path.split('.');
  steps.slice(0, -1).reduce((member, step) => member[step], copy)[steps.at(-1)!] = value;
  return JSON.parse(JSON.stringify(copy));
}

describe('a wire contract', () => {
  it('checks each leg, and may go to all providers only while it changes nothing', () => {
    const { operations, allEligible, normalized } = parseServiceWireContractAsset(JSON.stringify(SPELL));
    const { validateRequest, validateResponse, validateEvent } = operations['check']!;
    const file = { handle: 'a'.repeat(43), revision: 'b'.repeat(43) };
    // An unnamed member, a bare path in place of a ref and a missing member each fail. The
    // validators take one parameter, so the index that `map` also passes does no harm.
    expect([{ file }, { file, more: 1 }, { file: '/etc' }, {}].map(validateRequest)).toEqual([
      true,
      false,
      false,
      false,
    ]);
    // The schema is an integer with minimum 0: -1 is below the bound and 0.5 is no integer.
    expect([0, -1, 0.5].map(validateResponse)).toEqual([true, false, false]);
    // 2 is above the maximum of 1, and a name that the contract does not declare matches no event
    // at all.
    expect([validateEvent('progress', 1), validateEvent('progress', 2), validateEvent('other', 1)]).toEqual([
      true,
      false,
      false,
    ]);
    expect([normalized.name, allEligible]).toEqual(['acme.spell', true]);
    expect(compileServiceWireContract(changed(SPELL, 'operations.check.effect', 'mutating')).allEligible).toBe(false);
    // "generated" is a valid kind for a resource, so the contract still compiles. It is missing
    // from the kinds safe to share, so only the eligibility is lost.
    const generated = changed(SPELL, 'operations.check.request.properties.file.resourceKinds', ['generated']);
    expect(compileServiceWireContract(generated).allEligible).toBe(false);
  });

  it('keeps its digest under a default that is written out, and under nothing else', () => {
    const digestWith = (path: string, value: unknown) => compileServiceWireContract(changed(SPELL, path, value)).digest;
    const { digest } = compileServiceWireContract(SPELL);
    // SPELL leaves `cancellation` out and the normal form fills in "none", so both files give the
    // same canonical text.
    expect(digestWith('operations.check.cancellation', 'none')).toBe(digest);
    expect(digestWith('operations.check.response.minimum', 1)).not.toBe(digest);
  });

  // Each row makes one change that breaks one rule. For instance, empty `requestRefs` leave the
  // one file of the request without a capacity, while 1025 for RootRef exceeds the ceiling of 1024
  // although no schema uses that kind. The tunnel response with "read" fails on the ref policy
  // because that check runs before the one on the tunnel's shape.
  it.each([
    [SPELL, 'operations', {}, 'contract_invalid'],
    [SPELL, 'operations.check.timeoutMs', 0, 'operation_invalid'],
    [SPELL, 'operations.check.errors', ['service_scope_refused'], 'operation_invalid'],
    [SPELL, 'operations.check.response', { type: 'string', pattern: '(a+)+' }, 'schema_invalid'],
    [SPELL, 'operations.check.response', { type: 'constructor' }, 'schema_invalid'],
    [SPELL, 'operations.check.response', { type: 'array', items: { type: 'null' } }, 'schema_invalid'],
    [SPELL, 'operations.check.request.properties.file.lifetime', 'receiver-scope', 'ref_policy'],
    [SPELL, 'operations.check.request.properties.file.delegation', 'write', 'ref_policy'],
    [SPELL, 'operations.check.events.0.schema', snapshot, 'ref_policy'],
    [SPELL, 'operations.check.limits.requestRefs', {}, 'ref_capacity'],
    [SPELL, 'operations.check.limits.requestRefs.RootRef', 1025, 'ref_capacity'],
    [SPELL, 'operations.check.limits.requestRefs.SecretRef', 1, 'ref_capacity'],
    [TUNNEL, 'operations.open.response.delegation', 'read', 'ref_policy'],
    [TUNNEL, 'operations.open.request.required', ['connectionId'], 'effect_policy'],
    [TUNNEL, 'handles', [], 'handle_policy'],
    [TUNNEL, 'handles.0.operations', ['open'], 'handle_policy'],
  ])('refuses fault %#', (asset, path, value, code) => {
    // An error object makes vitest compare the whole message, where a string would also match a
    // part of it.
    expect(() => compileServiceWireContract(changed(asset, path, value))).toThrow(
      new TypeError(`service_wire_${code}`),
    );
  });

  it.each([
    [7, 'bytes_exceeded'],
    ['{', 'json_syntax'],
    ['{"a":1,"a":2}', 'duplicate_key'],
    ['['.repeat(100_000), 'depth_exceeded'],
  ])('refuses text %#', (text, code) => {
    // The number 7 is refused before any parsing. The 100,000 brackets stay below the byte limit
    // of 262,144, so it is the depth that stops them.
    expect(() => parseServiceWireContractAsset(text)).toThrow(`service_wire_${code}`);
  });

  it('counts the worst arm of a union for each kind, and nothing in an empty list', () => {
    const [root, stream] = [ref('RootRef'), ref('TextStreamRef')];
    const variants = { two: record({ a: root, b: root }), one: record({ a: root, s: stream }) };
    const union = { type: 'taggedUnion', tag: 'kind', variants };
    const { schema } = compileServiceValueSchema(
      record({
        list: { type: 'array', maxItems: 8, items: union },
        none: { type: 'array', maxItems: 0, items: snapshot },
      }),
    );
    // One arm holds two roots, the other a root and a stream. The worst for each kind is 2 roots
    // and 1 stream, and 8 elements make 16 and 8. The list with `maxItems` 0 adds no ResourceRef.
    expect(serviceSchemaRefUse(schema)).toEqual({ RootRef: 16, TextStreamRef: 8 });
    // A ref counts 1, the record of the arm makes 2, the list 3 and the outer record 4; the union
    // itself adds no level.
    expect(serviceSchemaValueHeight(schema)).toBe(4);
  });

  it('selects the arm of a union by its own tag', () => {
    const { validate } = compileServiceValueSchema({
      type: 'taggedUnion',
      tag: 'kind',
      variants: { a: record({ n: { type: 'null' } }) },
    });
    // The arm "a" never declares `kind`, yet a value with it passes, because compiling adds the
    // tag to the arm. "toString" finds no arm since only own members of `variants` are looked up.
    expect([{ kind: 'a', n: null }, { kind: 'a' }, { kind: 'toString' }, null].map(validate)).toEqual([
      true,
      false,
      false,
      false,
    ]);
  });
});

describe("admitting a package's contract files", () => {
  // Builds a manifest row that fits the asset, with the digest taken from a real compilation, and
  // lets `row` override single members to break the match.
  function admit(asset: object, row: object = {}, options = {}) {
    const { digest } = compileServiceWireContract(asset);
    const service = {
      name: 'ACME.spell',
      version: 3,
      contracts: [{ consumerVersion: 1, contract: 'a.json', digest }],
      ...row,
    };
    const bytes = new TextEncoder().encode(JSON.stringify(asset));
    // The reader gives the same bytes whatever it is asked for, so the path "a.json" has no
    // influence on the result.
    return admitPluginServiceWireAssets({ services: { provides: [service] } }, () => bytes, options);
  }

  it('keys them by canonical name and both versions', () => {
    // The manifest writes "ACME.spell" and the asset "Acme.Spell"; both become "acme.spell". The 3
    // is the service's version from the manifest and the 1 is the consumer version.
    expect([...admit(SPELL).keys()]).toEqual(['acme.spell@3:1']);
  });

  it('holds them to the manifest', () => {
    const contracts = [{ consumerVersion: 1, contract: 'a.json', digest: `sha256:${'0'.repeat(64)}` }];
    expect(() => admit(SPELL, { contracts })).toThrow('service_wire_digest_mismatch');
    expect(() => admit(SPELL, { name: 'other' })).toThrow('service_wire_identity_mismatch');
    expect(() => admit(SPELL, {}, { legacyServiceAliases: ['acme.spell'] })).toThrow('service_wire_name_reserved');
    expect(() => admit(TUNNEL)).toThrow('service_wire_effect_policy');
    const contractDigest = compileServiceWireContract(TUNNEL).digest;
    // The binding names the contract by its digest and the operation by its name. With it the same
    // asset is admitted that was refused just above.
    const binding = {
      contractDigest,
      effect: 'network-tunnel',
      operationId: 'open',
      localToolId: 'ssh',
      catalogOperationId: 'forward',
    };
    expect(admit(TUNNEL, { effectBindings: [binding] }).size).toBe(1);
  });
});
