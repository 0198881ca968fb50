import { expect, test } from 'vitest';
import { canonicalPluginHttpOrigin, pluginHttpOriginGrant, pluginHttpUrlOrigin } from './origins.ts';
import { pluginSecretPointerIssue } from './placements.ts';
import {
  isPluginHttpResourcePartList,
  PLUGIN_HTTP_RESOURCE_PLACEHOLDER_PREFIX,
  substitutePluginHttpResourceParts,
} from './resource-parts.ts';

test.each([
  ['https://a.io', 'https://a.io', true],
  ['http://10.0.0.1:8080', 'http://10.0.0.1:8080', true],
  ['https://a.io/', 'https://a.io', false],
  ['https://A.io:443/x?y', 'https://a.io', false],
  ['https://a.io.', 'https://a.io.', false],
  ['https://я.рф', 'https://xn--41a.xn--p1ai', false],
  ['https://a.io@evil.io', null, false],
  ['https://a.\tio', null, false],
  ['blob:https://a.io/1', null, false],
])('%j has the origin %s, and is one: %s', (url, origin, isCanonical) => {
  expect(pluginHttpUrlOrigin(url)).toBe(origin);
  expect(canonicalPluginHttpOrigin(url)).toBe(isCanonical ? url : null);
});

// A confirmed origin counts only while user origins are allowed, as the second and the last row
// show together.
test.each([
  [true, 'fixed', 'product', 'fixed'],
  [true, 'confirmed', 'standard', 'granted'],
  [true, 'other', 'standard', null],
  [true, 'other', 'product', 'product-ambient'],
  [false, 'confirmed', 'product', null],
])('user origins %s: a %s origin of a %s plugin gets secrets as %s', (allowUserOrigins, origin, tier, grant) => {
  expect(pluginHttpOriginGrant({ fixed: ['fixed'], allowUserOrigins }, origin, tier, ['confirmed'])).toBe(grant);
});

// Seventeen slashes make seventeen empty segments, yet the depth is reported, because it is tested
// before the segments are. The last row has 513 characters but 1025 bytes.
test.each([
  ['/a1/~0~1', null],
  ['/', 'a pointer has no empty segment'],
  ['/a~2', 'a pointer escapes only ~0 and ~1'],
  ['/'.repeat(17), 'a pointer is at most 16 segments deep'],
  [`/${'ж'.repeat(512)}`, 'a pointer is at most 1 KiB'],
])('a pointer (%#)', (pointer, issue) => expect(pluginSecretPointerIssue(pointer)).toBe(issue));

const fill = (body: string) =>
  substitutePluginHttpResourceParts(body.replaceAll('@', PLUGIN_HTTP_RESOURCE_PLACEHOLDER_PREFIX), ['A', 'B']);

test('parts go into a body without any number changing', () => {
  // A double cannot hold 9007199254740993 and would turn it into 9007199254740992, and plain
  // parsing would shorten 1.10 to 1.1. The `__proto__` key has to survive as an ordinary member.
  expect(fill('{"id": 9007199254740993, "__proto__": ["@1", 1.10, {"a": "@0"}]}')).toEqual({
    ok: true,
    body: '{"id":9007199254740993,"__proto__":["B",1.10,{"a":"A"}]}',
  });
});

test.each([
  ['["@0","@0"]', 'resource_placeholder_mismatch'],
  ['{"@0":"@1"}', 'resource_placeholder_mismatch'],
  ['["@0","@01"]', 'resource_placeholder_unknown'],
  ['["@0","@1","@2"]', 'resource_placeholder_unknown'],
  ['', 'resource_body_not_json'],
  ['['.repeat(100_000) + ']'.repeat(100_000), 'resource_body_not_json'],
])('a body must name each part once (%#)', (body, code) => expect(fill(body)).toEqual({ ok: false, code }));

test('no resource is sent twice, and no media type can change its data URL', () => {
  const part = { ref: { handle: 'a' }, mime: 'image/png' };
  // The lists are a good one, one that repeats a handle, one whose comma would end the media type
  // inside a data URL, and an empty one.
  const lists = [[part], [part, part], [{ ...part, mime: 'image/png,x' }], []];
  expect(lists.map((list) => isPluginHttpResourcePartList(list, () => true))).toEqual([true, false, false, false]);
});
