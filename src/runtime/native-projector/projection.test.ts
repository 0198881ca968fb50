/*
 * Runs the projectors of the table and small documents made here over sample tool output, and
 * checks the value, the protected sets, the entities and the truncation counts. Most tests go
 * through `project`, which throws a refusal's code, so that a test can match the code with
 * `toThrow`. The samples carry marker texts in the places that must stay hidden, and the tests
 * look for where those markers end up.
 */
import { expect, test } from 'vitest';
import type { PluginNativeProjector, ProjectorNode } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTORS as PROJECTORS } from '#core/shared/plugin-api/native/projectors/table.ts';
import { pluginNativeProjectorIssue } from './document-check.ts';
import { projectNativeOutput } from './projection.ts';

/**
 * A document that passes the check with a plain root, so a test varies only the part that it is
 * about.
 */
const own = (root: ProjectorNode): PluginNativeProjector => ({
  id: 'own.test@1',
  format: 'json',
  protected: {},
  truncations: [],
  root,
});
const bounds = { t: 'copy', maxNodes: 20, maxDepth: 4 } as const;

/**
 * A string is taken as the tool's raw output, which lets a test pass broken JSON or several lines.
 * Any other value is serialized first.
 */
function project(projector: string | PluginNativeProjector, value: unknown) {
  const document = typeof projector === 'string' ? PROJECTORS[projector]! : projector;
  const result = projectNativeOutput(document, typeof value === 'string' ? value : JSON.stringify(value));
  if (!result.ok) throw new Error(result.code);
  return result;
}

/**
 * Holds the awkward cases too: a record where `User` should be text, a variable without "=", a
 * value with a second "=", and a port bound to nothing.
 */
const CONTAINER = {
  Id: 'abc',
  Config: { User: { hidden: 'SECRET' }, Env: ['MODE=SECRET', 'DB_PASSWORD=a=SECRET', 'SECRET'] },
  NetworkSettings: {
    Ports: {
      '80/tcp': [
        { HostIp: '0.0.0.0', HostPort: '8080' },
        { HostIp: '::', HostPort: '8080' },
      ],
      '81/tcp': null,
    },
  },
  Mounts: [{ Type: 'bind', Source: '/SECRET', Destination: '/app', RW: false }],
};

// A document with an issue is refused before any output is read, so a bad row in the table would
// fail at each use.
test.each(Object.keys(PROJECTORS))('%s passes its check', (id) => {
  expect(pluginNativeProjectorIssue(PROJECTORS[id])).toBeNull();
});

// Each change replaces one member of a valid document, so the expected code can come only from
// that change.
test.each([
  [{ version: 1 }, 'projector_document'],
  [{ id: 'own' }, 'projector_id'],
  [{ protected: { a: { class: 'public', maxBytes: 1 } } }, 'projector_set'],
  [{ truncations: ['a', 'a'] }, 'projector_truncation'],
  [{ root: { t: 'object', fields: [['a', ['__proto__'], { t: 'number' }]] } }, 'projector_path'],
  [{ root: { t: 'first', node: { t: 'protected', set: 'undeclared', max: 1 } } }, 'projector_node'],
])('a document with %j is refused', (change, code) => {
  expect(pluginNativeProjectorIssue({ ...own({ t: 'number' }), ...change })?.code).toBe(code);
});

test("a container's details hold no environment value and no host path", () => {
  const { dto, sets } = project('docker.container-details@1', [CONTAINER]);
  // The record in `User` gives the empty text and not its content. A `leaf` is an index into a
  // protected set, and only the second variable is credential-shaped, by its name.
  expect(dto).toEqual({
    id: 'abc',
    user: '',
    workdir: '',
    ports: [
      { container: '80/tcp', host: '0.0.0.0:8080, :::8080' },
      { container: '81/tcp', host: '' },
    ],
    mounts: [{ type: 'bind', source: { leaf: 0 }, destination: '/app', mode: '', readOnly: true }],
    environment: ['MODE', 'DB_PASSWORD', ''].map((name, leaf) => ({
      name,
      value: { leaf, credentialShaped: leaf === 1 },
    })),
  });
  // The assignment is split at its first "=", so "DB_PASSWORD=a=SECRET" protects "a=SECRET". The
  // entry without "=" is protected whole.
  expect(sets.map(({ values }) => values)).toEqual([['SECRET', 'a=SECRET', 'SECRET'], ['/SECRET']]);
});

test('what is cut is counted; a full set or a broken output fails the whole', () => {
  // One above what the projector lists: 1001 mounts leave 1000 and a count of 1.
  const Mounts = Array.from({ length: 1001 }, () => ({ Source: '/' }));
  expect(project('docker.container-details@1', [{ Mounts }]).truncated).toEqual({
    ports: 0,
    mounts: 1,
    environment: 0,
  });
  // Nine values of 4096 characters ask one set for 36,864 bytes. The projection must fail as a
  // whole, since a shortened set would look complete.
  const Env = Array.from({ length: 9 }, () => `A=${'x'.repeat(4096)}`);
  expect(() => project('docker.container-details@1', [{ Config: { Env } }])).toThrow('projection_set_capacity');
  expect(() => project('docker.container-details@1', '[{')).toThrow('projection_malformed');
  // Five nested arrays and a number are only six nodes of the twenty allowed, so it is the depth
  // limit of 4 that refuses them.
  expect(() => project(own(bounds), [[[[[1]]]]])).toThrow('projection_too_large');
});

test('a copy protects or redacts behind the name', () => {
  expect(project('docker.inspect@1', [CONTAINER]).dto).toMatchObject({
    Config: { Env: [{ sensitive: 'environment', leaf: 0, prefix: 'MODE=' }, { prefix: 'DB_PASSWORD=' }, { leaf: 2 }] },
  });
  expect(project('docker.inspect-redacted@1', [CONTAINER]).dto).toMatchObject({
    Config: { Env: ['MODE=[redacted]', 'DB_PASSWORD=[redacted]', '[redacted]'] },
  });
});

test('a copy keeps and lifts only what it names', () => {
  // "*" stands for any member or item. The `leaf` form keeps a scalar but not a record, so
  // `scalar` stays and `record` goes.
  const keep = [['a', '*', 'b'], { leaf: ['scalar'] }, { leaf: ['record'] }];
  const lift = [
    { from: ['list', '*', 'n'], to: ['all'] },
    { from: ['record'], to: ['none'] },
  ];
  const value = {
    a: { x: { b: [1], c: 2 }, y: 3 },
    scalar: 4,
    record: { z: 5 },
    list: [{ n: 6 }, { n: [7, { z: 8 }] }],
  };
  // Lifting gathers 6 and the 7 from inside an array into one list, and skips the record beside
  // the 7. A lift that finds no scalar leaves no member, so `none` is absent.
  expect(project(own({ ...bounds, keep, lift }), value).dto).toEqual({ a: { x: { b: [1] } }, scalar: 4, all: [6, 7] });
});

test.each(Object.keys(PROJECTORS).filter((id) => id.startsWith('kubernetes.')))('%s shows no secret value', (id) => {
  const annotations = { 'kubectl.kubernetes.io/last-applied-configuration': 'U0VDUkVU' };
  const spec = { containers: [{ name: 'app', env: [{ name: 'A', value: 'U0VDUkVU' }] }] };
  const resource = { kind: 'Secret', metadata: { name: 'db', annotations }, data: { key: 'U0VDUkVU' }, spec };
  const isWatch = PROJECTORS[id]!.format === 'json-lines';
  // A watch prints one event per line with the resource under `object`. The others get the
  // resource both at the top and in `items`, so one sample serves projectors of a single resource
  // and of a list.
  const { dto } = project(id, isWatch ? { object: resource } : { ...resource, items: [resource] });
  // Only the dto is searched: a protected set may well hold the value.
  expect(JSON.stringify(dto)).not.toMatch(/U0VDUkVU|SECRET/);
});

test('lines that do not parse are skipped, entities are gathered, and bad base64 is marked', () => {
  const { entities } = project('docker.contexts@1', '{"Name":"a"}\nwarning\n{"Name":"b"}\n\n');
  expect(entities).toEqual(['a', 'b'].map((name) => ({ kind: 'context', displayName: name, hidden: { name } })));
  const { dto, sets } = project('kubernetes.secret-reveal-decoded@1', { data: { a: 'aGk=', b: 'aGkxa' } });
  // "aGkxa" has five characters, and no base64 text leaves a remainder of 1 when divided by 4. Its
  // leaf still takes a place in the set, as an empty text, so the indexes stay in step.
  expect([dto, sets[0]!.values]).toEqual([
    {
      keys: [
        { key: 'a', value: { leaf: 0 } },
        { key: 'b', value: { leaf: 1, decodeFailed: true } },
      ],
    },
    ['hi', ''],
  ]);
});
