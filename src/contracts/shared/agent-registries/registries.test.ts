/*
 * Checks which registry entries for MCP servers and skills are accepted. Both tables start from a
 * valid sample and change a little of it, so a refusal points to the rule that the change breaks.
 * Paths are also tried by themselves, without a skill around them.
 */
import { expect, test } from 'vitest';
import { isMcpRegistryServer } from './mcp-servers.ts';
import { isSkillsRegistryPath, isSkillsRegistrySkill } from './skills.ts';
import { SAMPLE_MCP_SERVER, SAMPLE_SKILL } from './testing.ts';

/**
 * Changing the transport alone would not do: an http server has an address, but no command or
 * arguments.
 */
const http = { ...SAMPLE_MCP_SERVER, transport: 'http', command: null, args: [], url: 'https://a.example/mcp' };

test.each<[boolean, object]>([
  [true, SAMPLE_MCP_SERVER],
  [true, http],
  [true, { ...http, credentialNames: [] }],
  [false, { ...SAMPLE_MCP_SERVER, command: '' }],
  [false, { ...SAMPLE_MCP_SERVER, url: 'https://a.example' }],
  [false, { ...http, args: ['a'] }],
  [false, { ...http, credentialNames: ['A', 'B'] }],
  ...['ftp://a', 'https://a?', 'https://a/#', 'https://me@a', 'a'].map((url): [boolean, object] => [
    false,
    { ...http, url },
  ]),
])('%s: an MCP server may be %j', (isFine, server) => {
  expect(isMcpRegistryServer(server)).toBe(isFine);
});

const withFiles = (...paths: string[]) => ({
  ...SAMPLE_SKILL,
  files: paths.map((path) => ({ path, text: '' })),
});

// 'docs-2' may lie beside the folder 'docs', as whole segments are compared and not the beginnings
// of texts.
test.each<[boolean, object]>([
  [true, SAMPLE_SKILL],
  [true, withFiles('SKILL.md', 'docs/a', 'docs/b', 'docs-2')],
  [false, withFiles('skill.md')],
  [false, withFiles('SKILL.md', 'docs', 'docs/guide')],
  [false, withFiles('SKILL.md', 'Docs/a', 'docs/a')],
  [false, { ...SAMPLE_SKILL, targets: ['claude', 'claude'] }],
  [false, { ...SAMPLE_SKILL, files: [{ path: 'SKILL.md', text: 'x'.repeat(256 * 1024 + 1) }] }],
])('%s: a skill may be %j', (isFine, skill) => {
  expect(isSkillsRegistrySkill(skill)).toBe(isFine);
});

test.each([
  ['_a/b..c', true],
  ['a'.repeat(64), true],
  ['a'.repeat(65), false],
  ...['', '/a', 'a/', 'a//b', '../a', '.git', 'a\\b', 'con', 'a/NUL.txt'].map((path): [string, boolean] => [
    path,
    false,
  ]),
])('the path %j may be in a skill: %s', (path, isFine) => {
  expect(isSkillsRegistryPath(path)).toBe(isFine);
});
