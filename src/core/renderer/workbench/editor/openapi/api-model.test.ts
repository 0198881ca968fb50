/*
 * Checks the sniffing and the parsing of API descriptions against published examples and small
 * hand-written sources. The small ones pin down the rules that are easy to break: which reader
 * accepts a text, how tags group operations, how parameters are inherited and how aliases are
 * treated.
 */
import { globSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { looksLikeApiSpec } from './api-file.ts';
import { parseApiSpec } from './api-model.ts';

/**
 * Puts a Swagger 2 version before the given YAML. The quotes matter, since an unquoted 2.0 is a
 * number and gives no dialect.
 */
const model = (rest: string) => parseApiSpec(`swagger: '2.0'\n${rest}`, 'api.yaml')!;

test('published examples give the same model as JSON and as YAML', () => {
  const files = globSync('node_modules/@readme/oas-examples/{2.0,3.1}/json/{petstore,train-travel}*.json');
  // Without this, a pattern that matches nothing would let the test pass with no file read.
  expect(files.length).toBeGreaterThan(5);
  for (const file of files) {
    // Replaces both the folder and the extension, so `json/petstore.json` becomes
    // `yaml/petstore.yaml`.
    const [json, yaml] = [file, file.replaceAll('json', 'yaml')].map((name) => {
      const source = readFileSync(name, 'utf8');
      expect(looksLikeApiSpec(name, source)).toBe(true);
      return parseApiSpec(source, name)!;
    });
    expect(json!.operationCount).toBeGreaterThan(0);
    expect(yaml!.groups.map(({ tag, operations }) => [tag, operations.length])).toEqual(
      json!.groups.map(({ tag, operations }) => [tag, operations.length]),
    );
  }
});

// The first two rows have a name that doesn't fit the content, so the second reader or YAML's
// reading of JSON must help. The others fail by a numeric version, an unclosed mapping and a list
// at the top.
test.each([
  ['api.yaml', '{ "openapi": "3.1.0" }', 'OpenAPI 3.1.0'],
  ['api.json', 'openapi: 3.1.0', 'OpenAPI 3.1.0'],
  ['api.yaml', 'swagger: 2.0', undefined],
  ['api.json', '{ "openapi": "3.1.0", ', undefined],
  ['api.yaml', '- openapi: 3.1.0', undefined],
])('%s holding %s is %s', (name, source, dialect) => {
  expect(parseApiSpec(source, name)?.dialect).toBe(dialect);
});

test('an operation stands under each of its tags and counts once; those without one come last', () => {
  // `get: null` still counts as an operation, and the repeated `pets` must not list `post` twice.
  const { groups, operationCount } = model('paths: { /a: { get: null, post: { tags: [pets, store, pets] } } }');
  expect(groups.map(({ tag, operations }) => `${tag}:${operations.map(({ method }) => method).join()}`)).toEqual([
    'pets:post',
    'store:post',
    ':get',
  ]);
  expect(operationCount).toBe(2);
});

test('a path’s parameters are inherited by name, its body parameter as the body', () => {
  // The operation's `id` replaces the path's although their locations differ, the nameless `$ref`
  // is dropped, and the server without a URL makes way for `host`.
  const { groups, servers } = model(`
host: example.org
basePath: /v1
servers: [{}]
paths:
  /a:
    parameters: [{ name: id, in: path }, { name: pet, in: body, required: true }, { $ref: x }, { name: kept }]
    put:
      parameters: [{ name: id, schema: { $ref: '#/definitions/Key' } }]
      responses: { default: {}, 404: {}, 200: { description: fine } }`);
  expect(groups[0]!.operations[0]).toMatchObject({
    parameters: [{ name: 'kept' }, { name: 'id', location: 'query', type: 'Key' }],
    bodyTypes: ['application/json'],
    bodyRequired: true,
    responses: [{ status: '200', description: 'fine' }, { status: '404' }, { status: 'default' }],
  });
  expect(servers).toEqual(['https://example.org/v1']);
});

test('one anchor may be used any number of times', () => {
  // 300 aliases go beyond the limit of 100 that the `yaml` library sets by default.
  const paths = Array.from({ length: 300 }, (_, index) => `  /p${index}: { get: *shared }`).join('\n');
  expect(model(`x-shared: &shared { summary: same }\npaths:\n${paths}`).operationCount).toBe(300);
});
