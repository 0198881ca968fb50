import { type AgentChangePolicy, AGENT_CHANGE_POLICY_FORMAT } from '#contracts/shared/ai-tasks/changes/policy.ts';

/** For tests: allows every change of every path. */
export const OPEN_POLICY: AgentChangePolicy = {
  format: AGENT_CHANGE_POLICY_FORMAT,
  rules: [
    {
      id: 'all',
      include: ['**'],
      exclude: [],
      operations: ['create', 'delete', 'rename', 'replace'],
      content: 'opaque-bytes',
      executable: 'allow-toggle',
    },
  ],
};
