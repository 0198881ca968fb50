/*
 * Checks what may go into a start of the managed runtime and what comes back as its model list.
 * The tables change one thing in a valid request or give a small configuration, and compare the
 * issue that is reported, where null means admitted. Further tests follow the configuration into
 * the document that is written, with its variables filled in, and then the choice of the native
 * profile. The tests share constants but change none of them, so their order does not matter.
 */
import { expect, test } from 'vitest';
import { withMember } from '#contracts/plugin-api/packages/testing.ts';
import { filledDocumentIssue, managedOpencodeConfigDocument, managedOpencodeConfigIssue } from './configuration.ts';
import { MANAGED_OPENCODE_CONFIG_LIMITS } from './limits.ts';
import { projectManagedModelCatalogue } from './models.ts';
import { managedOpencodeNativeProfileAdmitted } from './profile.ts';
import { managedOpencodeStartIssue } from './start-request.ts';
import { RUNTIME_PROFILE, startRequest } from './testing.ts';

const attempt = { taskId: 't', attemptId: 'a', generation: 1 };
const ofAttempt = { instanceId: 'one', scope: 'attempt', attempt };
/**
 * Sixteen characters, the shortest length that these tests see admitted.
 */
const credential = 'c'.repeat(16);

// Each row replaces or adds one member of a valid start, and a dotted name reaches into a nested
// one. The long instructions are 262,144 letters of two UTF-8 bytes each, 524,288 bytes in all,
// and just fit; a single further letter does not. The last row is refused because the default
// owner is no attempt, although the credential itself is well formed.
test.each<[string, unknown, string | null]>([
  ['configurationId', 'first', null],
  ['configurationId', '../..', 'configurationId'],
  ['extra', 1, 'extra is not a start field'],
  ['owner', ofAttempt, null],
  ['owner', { ...ofAttempt, scope: 'workspace' }, 'owner'],
  ['owner.attempt', attempt, 'owner'],
  ['profileId', 'Up', 'profileId'],
  ['imageInput', 1, 'imageInput'],
  ['instructions', '\0', 'instructions'],
  ['instructions', 'é'.repeat(256 * 1024), null],
  ['instructions', `${'é'.repeat(256 * 1024)}a`, 'instructions exceed their ceiling'],
  ['secrets', [], 'secrets'],
  ['secrets', { VORN_TASK_GATEWAY_AUTHORIZATION: { key: 'a' } }, 'secrets.VORN_TASK_GATEWAY_AUTHORIZATION'],
  ['secrets', { VORN_MCP_URL: { key: 'a', label: 'b' } }, 'secrets.VORN_MCP_URL'],
  ['secrets', { VORN_MCP_URL: { key: '' } }, 'secrets.VORN_MCP_URL.key'],
  ['secrets', { VORN_MCP_URL: { key: 'a', scope: 'person' } }, 'secrets.VORN_MCP_URL.scope'],
  ['taskGatewayCredential', credential, 'taskGatewayCredential'],
])('a start with %s = %o: %s', (member, value, issue) => {
  expect(managedOpencodeStartIssue(withMember(startRequest(), member, value))).toBe(issue);
});

test("an attempt's start may carry its credential", () => {
  const start = (taskGatewayCredential: string) => startRequest({ owner: ofAttempt, taskGatewayCredential });
  expect(managedOpencodeStartIssue(start(credential))).toBeNull();
  // Fifteen characters are too few. The next line has seventeen, so it is the line break that is
  // refused there, not the length.
  expect(managedOpencodeStartIssue(start(credential.slice(1)))).toBe('taskGatewayCredential');
  expect(managedOpencodeStartIssue(start(`${credential}\n`))).toBe('taskGatewayCredential');
});

/**
 * Thirty arrays around a null. Array.from fills its places with undefined, so reduce visits all
 * thirty; it would skip the holes of a bare new Array(30).
 */
const deep = Array.from({ length: 30 }).reduce<unknown>((inner) => [inner], null);
// Several rows sit just over a ceiling: the long username uses up all the bytes by itself, before
// its key and quotes are counted, and the list holds as many items as there may be nodes, before
// its parents are counted. Infinity and the Date need checks on the value itself, because JSON
// would write them as null and as a string. A server's url may be one whole variable, but not a
// variable with a path behind it.
test.each<[unknown, string | null]>([
  [[], 'config must be an object'],
  [{ plugin: ['evil'] }, 'config.plugin is not a managed runtime setting'],
  [{ username: 1n }, 'config is not JSON'],
  [{ username: 'a'.repeat(MANAGED_OPENCODE_CONFIG_LIMITS.bytes) }, 'config exceeds its byte ceiling'],
  [{ tools: Array.from({ length: MANAGED_OPENCODE_CONFIG_LIMITS.nodes }).fill(1) }, 'too many nodes'],
  [{ tools: deep }, expect.stringMatching(/^config\.tools(\[0\])+: too deep$/)],
  [{ username: Infinity }, 'config.username: number'],
  [{ username: new Date(0) }, 'config.username: not a plain object'],
  [{ username: '{file:/etc/passwd}' }, 'config.username: file substitution'],
  [{ agent: { '{env:HOME}': 1 } }, 'config.agent.key: env reference HOME'],
  [{ username: '{env:VORN_MODEL_API_KEY}{env:PATH}' }, 'config.username: env reference PATH'],
  [{ provider: { a: { npm: 'evil' } } }, 'config.provider.a.npm is not an AI SDK package this runtime loads'],
  [
    { provider: { a: { npm: '@ai-sdk/openai', models: { m: { provider: { npm: 'file:///evil.js' } } } } } },
    'config.provider.a.models.m.provider.npm is not an AI SDK package this runtime loads',
  ],
  [
    { provider: { a: { options: { baseURL: 'file:///' } } } },
    'config.provider.a.options.baseURL must be an http(s) URL',
  ],
  [{ mcp: { a: { type: 'local', command: ['sh'] } } }, 'config.mcp.a must be a remote server'],
  [{ mcp: { a: { type: 'remote', url: '{env:VORN_MCP_URL}' } } }, null],
  [{ mcp: { a: { type: 'remote', url: '{env:VORN_MCP_URL}/x' } } }, 'config.mcp.a.url must be an http(s) URL'],
])('configuration %#: %s', (config, issue) => {
  // toEqual and not toBe, because one row expects a matcher instead of a string.
  expect(managedOpencodeConfigIssue(config)).toEqual(issue);
});

test('the registry may name four variables of its own', () => {
  const names = ['A', 'B', 'C', 'D', 'E'].map((name) => `VORN_MCP_0123456789ABCDEF_${name}`);
  const config = { username: `{env:${names[0]}}` };
  // The same reference passes when its name is admitted and fails on the next line, where no names
  // are given.
  expect(managedOpencodeConfigIssue(config, names.slice(0, 4))).toBeNull();
  expect(managedOpencodeConfigIssue(config)).toBe(`config.username: env reference ${names[0]}`);
  // Five names are one too many; then come a name given twice, a name that is not of the
  // registry's form, and something that is no list.
  for (const given of [names, [names[0], names[0]], ['HOME'], 'a']) {
    expect(managedOpencodeConfigIssue(config, given)).toBe('registry environment admission');
  }
});

test('a variable can neither complete a reference to a file, nor end a string', () => {
  // The variable stands in the middle of the word file. Left out, it lets the two halves close up
  // to {file:/etc/passwd}; filled with x, they give {fixle:/etc/passwd}, which means nothing.
  const hidden = { mcp: { a: { type: 'remote', headers: { x: '{fi{env:VORN_MCP_URL}le:/etc/passwd}' } } } };
  // The unfilled text holds no complete file reference, so this check passes it. That is why the
  // filled document is checked again below.
  expect(managedOpencodeConfigIssue({ username: hidden.mcp.a.headers.x })).toBeNull();
  const document = managedOpencodeConfigDocument(hidden, '/i.md');
  expect(filledDocumentIssue(document, {})).toBe('config: file substitution');
  expect(filledDocumentIssue(document, { VORN_MCP_URL: 'x' })).toBeNull();
  const named = managedOpencodeConfigDocument({ username: '{env:VORN_MCP_URL}' }, '/i.md');
  expect(filledDocumentIssue(named, { VORN_MCP_URL: 'https://a.example/?a=1' })).toBeNull();
  // The quotes in this value would end the string and add a share setting to the document. The URL
  // above has nothing that JSON must escape.
  expect(filledDocumentIssue(named, { VORN_MCP_URL: '", "share": "auto' })).toMatch('must escape');
});

test('the document fixes instructions and modalities, and lists the configured providers only', () => {
  // The member odd is no model object, and must come through unchanged without making the
  // projection fail.
  const model = (extra: object) => ({ provider: { a: { models: { m: { ...extra }, odd: 1 } } }, instructions: ['x'] });
  const given = model({ modalities: { input: ['video'] } });
  // The third argument turns image input on, so the given video is replaced by text and image. The
  // instructions are replaced too, not added to.
  expect(managedOpencodeConfigDocument(given, '/i.md', true)).toEqual({
    ...model({ modalities: { input: ['text', 'image'], output: ['text'] } }),
    instructions: ['/i.md'],
    enabled_providers: ['a'],
  });
  // The configuration that was passed in must stay as it was.
  expect(given).toEqual(model({ modalities: { input: ['video'] } }));
});

test("the runtime's models keep their order, up to the catalogue's ceiling", () => {
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`m${index}`, { name: `M${index}` }]));
  const variants = { low: null, high: { disabled: true } };
  const all = [
    { id: 'a', models: { x: { variants } } },
    null,
    { id: 1 },
    { id: 'b', models: many },
    { id: 'c', models: many },
  ];
  // One model of a, 200 of b and 55 of c make 256, so the last is c/m54. The null and the entry
  // with a numeric id are passed over. Of the two variants, the disabled one is missing from the
  // efforts.
  const { models } = JSON.parse(projectManagedModelCatalogue(JSON.stringify({ all }))) as { models: { id: string }[] };
  expect([models.length, models[0], models.at(-1)!.id]).toEqual([
    256,
    { id: 'a/x', label: 'a/x', description: null, efforts: ['low'] },
    'c/m54',
  ]);
  expect(projectManagedModelCatalogue('{}')).toBe('{"models":[],"switchable":false}');
  expect(() => projectManagedModelCatalogue(' '.repeat(256 * 1024 + 1))).toThrow('agent_model_catalogue_invalid');
});

test('only the pinned profile admits a start, to addresses that it allows', () => {
  // The row gives both the resolution and the pin below, so the two digests agree until a case
  // changes one.
  const row = RUNTIME_PROFILE;
  const resolution = {
    ok: true,
    pluginId: 'agents',
    generation: 1,
    operationId: row.id,
    authority: row.profile,
    ...row,
  };
  const policy = { authorityPins: { MANAGED_OPENCODE_AUTHORITY_DIGESTS: { linux: row.authorityDigest } } };
  const admit = (change: object = {}, config: unknown = startRequest().config, platform = 'linux', pins = policy) =>
    managedOpencodeNativeProfileAdmitted({ ...resolution, ...change } as never, 'agents', platform, config, pins);
  // toBe asks for the very same object, so a copy of the listener would fail here.
  expect(admit()).toBe(row.profile.listener);
  const listener = { ...row.profile.listener, exposure: 'bound-consumers' };
  // Each change breaks one condition and leaves the others met. The altered listeners keep the
  // pinned digest, which shows that the listener is checked on its own.
  for (const change of [
    { ok: false },
    { pluginId: 'other' },
    { operationId: 'process.exec' },
    { surface: 'tool' },
    { authorityDigest: `sha256:${'0'.repeat(64)}` },
    { authority: { ...row.profile, listener } },
    { authority: { ...row.profile, listener: { mode: 'none' } } },
  ]) {
    expect(admit(change)).toBeUndefined();
  }
  // An undefined config takes the default of admit, so it is the platform alone that is refused
  // here.
  expect(admit({}, undefined, 'darwin')).toBeUndefined();
  expect(admit({}, { provider: { a: { options: { baseURL: 'http://far.example' } } } })).toBeUndefined();
  // Without the last argument the product's own policy applies, and that does not pin the profile
  // used for testing.
  expect(
    managedOpencodeNativeProfileAdmitted(resolution as never, 'agents', 'linux', startRequest().config),
  ).toBeUndefined();
});
