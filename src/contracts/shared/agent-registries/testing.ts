/*
 * Gives tests one valid MCP server and one valid skill, which they spread and change member by
 * member.
 */
import type { McpRegistryServer } from './mcp-servers.ts';
import type { SkillsRegistrySkill } from './skills.ts';

/**
 * A stdio server needs a command and a null address.
 */
export const SAMPLE_MCP_SERVER: McpRegistryServer = {
  id: 'files',
  name: 'files',
  transport: 'stdio',
  command: 'files-server',
  args: ['--quiet'],
  url: null,
  agents: ['claude', 'vorn'],
  credentialNames: ['TOKEN'],
};

/**
 * Without the file 'SKILL.md' the skill would be refused.
 */
export const SAMPLE_SKILL: SkillsRegistrySkill = {
  id: 'review',
  name: 'review',
  targets: ['claude'],
  files: [
    { path: 'SKILL.md', text: '---\ndescription: Reads a change.\n---\n# Review\n' },
    { path: 'docs/how.md', text: 'Slowly.\n' },
  ],
};
